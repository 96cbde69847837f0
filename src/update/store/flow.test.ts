/*
 * Runs the real flow, wrapper and watch against a scripted native module, under fake timers. Each
 * table row scripts the store's answers and names the calls and the result expected. The other
 * tests cover shared presses, the download timeout, a missing or broken module and the interval
 * between checks.
 */
import {afterEach, beforeEach, expect, it, test, vi} from 'vitest';
import {promised} from '#/platform/open-files';
import type {InstallState, RuStoreUpdateModule} from '#/platform/rustore-update';
import {storeCheck} from '../../../tests/update/builds';
import {wrapRuStore} from './api';
import type {FlowResult} from './flow';
import {
  ACTIVITY_NOT_FOUND,
  checkRuStore,
  DEVELOPER_TRIGGERED_UPDATE_IN_PROGRESS,
  DOWNLOAD_WAIT_MS,
  resetRuStoreState,
  RESULT_CANCELED,
  RESULT_OK,
  STATUS_DOWNLOAD_INTERRUPTED,
  STATUS_DOWNLOADED,
  STATUS_DOWNLOADING,
  STATUS_FAILED,
  STATUS_INSTALLING,
  STATUS_PENDING,
  updateViaRuStore,
} from './flow';
import {StoreWatch} from './store-watch';

beforeEach(() => {
  vi.useFakeTimers();
  // The running flow is module state, so one left unfinished by a test would be joined by the
  // next.
  resetRuStoreState();
});
afterEach(() => void vi.useRealTimers());

interface Script {
  check?: object;
  resultCode?: number;
  /** The status that is told before the start has answered. */
  atStart?: number;
  /**
   * Names the call that throws; it is still recorded in calls before it does.
   */
  fails?: 'check' | 'flexible' | 'complete';
}

/**
 * Builds the fake around wrapRuStore, so a scripted throw reaches the flow as a refusal, just as a
 * native failure would. The returned tell plays the store's install events to whoever is listening
 * at that moment.
 */
function store({check, resultCode = RESULT_OK, atStart, fails}: Script = {}) {
  const calls: string[] = [];
  const listeners = new Set<(state: InstallState) => void>();
  const tell = (status: number, bytesDownloaded = 0, totalBytes = 0) =>
    listeners.forEach(listener => listener({status, bytesDownloaded, totalBytes}));
  const answer = <T>(call: string, record: T) =>
    promised(() => {
      calls.push(call);
      if (call === fails) throw new Error(call);
      return record;
    });
  const {ruStoreApi: api} = wrapRuStore({
    channel: () => 'rustore',
    checkUpdate: () => answer('check', storeCheck(check)),
    startUpdate(immediate) {
      // Told before startUpdate returns, so the flow hears it only if its listener was added
      // before the start.
      if (atStart) tell(atStart);
      return answer(immediate ? 'immediate' : 'flexible', {ok: true as const, resultCode});
    },
    completeUpdate: () => answer('complete', {ok: true as const}),
    addListener(_, listener) {
      listeners.add(listener);
      return {remove: () => listeners.delete(listener)};
    },
  });
  return {api, calls, listeners, tell};
}

const underWay = {availability: DEVELOPER_TRIGGERED_UPDATE_IN_PROGRESS};
const downloaded = {installStatus: STATUS_DOWNLOADED};

// Columns: the script, the calls after the check, the result. With underWay and a later
// STATUS_DOWNLOADED the calls are just 'complete', because a download already running is waited
// for and not started again. Result code 7 is neither OK nor "not found", so it counts as
// cancelled.
test.each<[Script & {immediate?: boolean; later?: number}, string, FlowResult]>([
  [{fails: 'check'}, '', 'store'],
  [{check: {availability: 1}}, '', 'none'],
  [{check: downloaded, immediate: true}, 'complete', 'installing'],
  [{check: downloaded, fails: 'complete'}, 'complete', 'store'],
  [{immediate: true}, 'immediate', 'started'],
  [{immediate: true, check: underWay}, 'immediate', 'started'],
  [{immediate: true, resultCode: 7}, 'immediate', 'cancelled'],
  [{immediate: true, check: {immediateAllowed: false}, later: STATUS_FAILED}, 'flexible', 'store'],
  [{later: STATUS_DOWNLOADED}, 'flexible complete', 'installing'],
  [{atStart: STATUS_DOWNLOADED}, 'flexible complete', 'installing'],
  [{later: STATUS_DOWNLOAD_INTERRUPTED}, 'flexible', 'store'],
  [{check: underWay, later: STATUS_DOWNLOADED}, 'complete', 'installing'],
  [{check: {installStatus: STATUS_PENDING}, later: STATUS_FAILED}, '', 'store'],
  [{resultCode: RESULT_CANCELED}, 'flexible', 'cancelled'],
  [{resultCode: ACTIVITY_NOT_FOUND}, 'flexible', 'store'],
  [{fails: 'flexible'}, 'flexible', 'store'],
])('with %j the flow calls "%s" and gives %s', async (script, called, result) => {
  const {api, calls, listeners, tell} = store(script);
  const flow = updateViaRuStore(api, {immediate: script.immediate});
  // Lets the check and the start settle first, so that a later status finds the flow waiting; one
  // second is far below the download timeout.
  await vi.advanceTimersByTimeAsync(1000);
  if (script.later) tell(script.later);
  expect(await flow).toBe(result);
  // The first call is the check in every row, so it is cut off before comparing.
  expect(calls.slice(1).join(' ')).toBe(called);
  // However the flow ends, it must leave neither a listener nor its timeout behind.
  expect([listeners.size, vi.getTimerCount()]).toEqual([0, 0]);
});

it('tells the first of two presses the progress, and gives up on a silent download', async () => {
  const {api, calls, listeners, tell} = store();
  const [first, second] = [vi.fn(), vi.fn()];
  const flows = [first, second].map(onProgress => updateViaRuStore(api, {onProgress}));
  // Stops at 899,999 ms, one short of the timeout, so the flow is still waiting when the statuses
  // come.
  await vi.advanceTimersByTimeAsync(DOWNLOAD_WAIT_MS - 1);
  tell(STATUS_DOWNLOADING, 5, 0);
  tell(STATUS_DOWNLOADING, 5, 10);
  tell(STATUS_DOWNLOADING, 11, 10);
  tell(STATUS_INSTALLING);
  await vi.advanceTimersByTimeAsync(1);
  expect(await Promise.all(flows)).toEqual(['store', 'store']);
  // 5 of 0 bytes has no known total and gives null, 5 of 10 gives 0.5, and 11 of 10 is capped at
  // 1. STATUS_INSTALLING reports nothing.
  expect(first.mock.calls.flat()).toEqual([null, 0.5, 1]);
  expect(second).not.toHaveBeenCalled();
  expect(calls).toEqual(['check', 'flexible']);
  expect(listeners.size).toBe(0);
});

it("is the site's build without the module, or with one that fails", async () => {
  const absent = wrapRuStore(null);
  expect(absent.nativeChannel()).toBe('site');
  expect(await checkRuStore(absent.ruStoreApi)).toEqual({kind: 'unavailable', error: 'no_module'});
  // An empty object has none of the methods, so each call throws a TypeError inside the wrapper.
  const broken = wrapRuStore({} as RuStoreUpdateModule);
  expect(broken.nativeChannel()).toBe('site');
  expect(await checkRuStore(broken.ruStoreApi)).toEqual({kind: 'unavailable', error: 'error'});
});

it('lets the banners ask the store once in half an hour', async () => {
  const {api, calls} = store();
  const watch = new StoreWatch(api);
  const ask = (minutes: number) => watch.askIfDue(Date.now() + minutes * 60_000);
  // The second call is refused while the first is still waiting, since askedAt is set before the
  // store is asked.
  await Promise.all([ask(0), ask(29)]);
  expect(watch.lastAnswer()).toMatchObject({kind: 'available', versionCode: 45});
  expect(calls).toHaveLength(1);
  // The fake clock stands still, so this is exactly 30 minutes after the first request, and the
  // limit itself counts as due.
  await ask(30);
  expect(calls).toHaveLength(2);
});
