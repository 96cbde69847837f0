/*
 * Takes an update from the check to the install and sums it up in one FlowResult. A check is first
 * read into an Availability; then the flow installs a finished download, starts the immediate
 * update, or starts or joins a background download and waits for its end. One SharedRun holds the
 * current flow, so simultaneous presses share it. Refusals and failures become 'store', which
 * sends the user to the store itself.
 */
import {SharedRun} from '#/domain/waiting/shared-run';
import type {CheckRecord} from '#/platform/rustore-update';
import type {RuStoreApi} from './api';

// The store's own numbers: for an availability, an install status and the result of a start.
export const UPDATE_AVAILABLE = 2;
export const DEVELOPER_TRIGGERED_UPDATE_IN_PROGRESS = 3;

export const STATUS_DOWNLOADED = 1;
export const STATUS_DOWNLOADING = 2;
export const STATUS_FAILED = 3;
export const STATUS_INSTALLING = 4;
export const STATUS_PENDING = 5;
export const STATUS_DOWNLOAD_INTERRUPTED = 6;

export const RESULT_OK = -1;
export const RESULT_CANCELED = 0;
export const ACTIVITY_NOT_FOUND = 2;

/**
 * Counted from the start of the wait; progress does not extend it.
 */
export const DOWNLOAD_WAIT_MS = 15 * 60_000;

export type Availability =
  | {kind: 'unavailable'; error: string}
  | {kind: 'none'}
  | {
      kind: 'available';
      versionName: string;
      versionCode: number;
      downloaded: boolean;
      downloading: boolean;
      immediateAllowed: boolean;
    };

/** "store": it can't be done from here, the user must go to the store. */
export type FlowResult = 'store' | 'none' | 'installing' | 'started' | 'cancelled';

interface FlowOptions {
  /** Asks for the store's own full-screen flow in place of a download in the background. */
  immediate?: boolean;
  onProgress?: (fraction: number | null) => void;
  waitMs?: number;
}

export function readAvailability(check: CheckRecord): Availability {
  if (!check.ok) return {kind: 'unavailable', error: check.error};
  const {availability, installStatus, versionName, versionCode, immediateAllowed} = check;
  // An update already begun counts as available and as downloading, so runFlow waits for it
  // without calling startUpdate again.
  const underWay = availability === DEVELOPER_TRIGGERED_UPDATE_IN_PROGRESS;
  if (availability !== UPDATE_AVAILABLE && !underWay) return {kind: 'none'};
  return {
    kind: 'available',
    versionName,
    versionCode,
    immediateAllowed,
    downloaded: installStatus === STATUS_DOWNLOADED,
    downloading: underWay || [STATUS_DOWNLOADING, STATUS_PENDING].includes(installStatus),
  };
}

export async function checkRuStore(api: RuStoreApi): Promise<Availability> {
  try {
    return readAvailability(await api.checkUpdate());
  } catch {
    return {kind: 'unavailable', error: 'error'};
  }
}

let flow = new SharedRun<FlowResult>();

/** Never fails. A call during a flow gets that flow's result, and its own options are not used. */
export function updateViaRuStore(api: RuStoreApi, options: FlowOptions = {}): Promise<FlowResult> {
  // The catch sits inside the shared run, so joined callers get 'store' as well.
  return flow.join(() => runFlow(api, options).catch(() => 'store'));
}

export function resetRuStoreState(): void {
  flow = new SharedRun();
}

async function runFlow(api: RuStoreApi, options: FlowOptions): Promise<FlowResult> {
  const update = await checkRuStore(api);
  if (update.kind === 'unavailable') return 'store';
  if (update.kind === 'none') return 'none';
  // Comes before the immediate branch: a finished download is installed even when immediate was
  // asked for.
  if (update.downloaded) return install(api);
  // Returns as soon as the start is answered, with no wait for a download and no completeUpdate.
  if (options.immediate && update.immediateAllowed) return start(api, true);

  // Before the start, so that no install state is missed.
  const wait = waitDownloaded(api, options);
  try {
    const begun = update.downloading ? 'started' : await start(api, false);
    if (begun !== 'started') return begun;
    return (await wait.ended) === 'downloaded' ? await install(api) : 'store';
  } finally {
    // Needed when the start is refused or cancelled: otherwise the listener and the timer would
    // live on for up to 15 minutes. After a normal end it changes nothing.
    wait.cancel();
  }
}

async function start(api: RuStoreApi, immediate: boolean): Promise<FlowResult> {
  const answer = await api.startUpdate(immediate);
  if (!answer.ok || answer.resultCode === ACTIVITY_NOT_FOUND) return 'store';
  // Any code but RESULT_OK and ACTIVITY_NOT_FOUND ends here as 'cancelled'.
  return answer.resultCode === RESULT_OK ? 'started' : 'cancelled';
}

async function install(api: RuStoreApi): Promise<FlowResult> {
  return (await api.completeUpdate()).ok ? 'installing' : 'store';
}

type WaitEnd = 'downloaded' | 'failed';

export function waitDownloaded(
  api: RuStoreApi,
  {onProgress, waitMs = DOWNLOAD_WAIT_MS}: FlowOptions,
): {ended: Promise<WaitEnd>; cancel: () => void} {
  let end: (how: WaitEnd) => void = () => {};
  // The executor runs at once, so end is the real resolver before the listener is added. Only the
  // first call counts; a late status can't change the outcome.
  const ending = new Promise<WaitEnd>(resolve => (end = resolve));
  const subscription = api.addInstallStateListener(({status, bytesDownloaded, totalBytes}) => {
    if (status === STATUS_DOWNLOADED) end('downloaded');
    if (status === STATUS_FAILED || status === STATUS_DOWNLOAD_INTERRUPTED) end('failed');
    if (status === STATUS_DOWNLOADING) {
      // Null stands for an unknown total, which also avoids dividing by zero.
      onProgress?.(totalBytes > 0 ? Math.min(1, bytesDownloaded / totalBytes) : null);
    }
  });
  const cancel = () => end('failed');
  const timer = setTimeout(cancel, waitMs);
  // Download, failure, timeout and cancel all pass through here, so the cleanup is in one place.
  const ended = ending.finally(() => {
    clearTimeout(timer);
    subscription.remove();
  });
  return {ended, cancel};
}
