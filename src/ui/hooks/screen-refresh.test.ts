/*
 * Checks `ScreenRefresh` against stubbed operations: how its two steps overlap, when it skips
 * them, and what becomes of failures and of a second pull. `console.warn` is muted before each
 * test, and its recorded calls then show which step failed.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {ScreenRefresh} from './screen-refresh';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

it('syncs and asks the server side by side', async () => {
  const steps: string[] = [];
  const step = (name: string) => async () => {
    steps.push(`${name} begins`);
    await Promise.resolve();
    steps.push(`${name} ends`);
  };
  await new ScreenRefresh({signedIn: () => true, sync: step('sync')}).run(step('server'));
  // Run one after the other, the steps would put 'sync ends' before 'server begins'.
  expect(steps).toEqual(['sync begins', 'server begins', 'sync ends', 'server ends']);
});

it('asks nobody while nobody is signed in', async () => {
  const sync = vi.fn();
  const server = vi.fn();
  await new ScreenRefresh({signedIn: () => false, sync}).run(server);
  expect(sync).not.toHaveBeenCalled();
  expect(server).not.toHaveBeenCalled();
});

it('ends well even when the sync and the server step fail', async () => {
  const refresh = new ScreenRefresh({
    signedIn: () => true,
    // Throws before there is a promise; it is still caught because `caught` calls the step inside
    // its own `try`.
    sync: () => {
      throw new Error('нет связи');
    },
  });
  await refresh.run(() => Promise.reject(new Error('503')));
  expect(vi.mocked(console.warn).mock.calls).toEqual([
    ['screen refresh sync', 'нет связи'],
    ['screen refresh server', '503'],
  ]);
});

it('lets a second pull join the first, and starts anew after a failed one', async () => {
  const refresh = new ScreenRefresh({signedIn: () => true, sync: () => Promise.resolve()});
  const joined = vi.fn(() => Promise.resolve());
  const first = refresh.run(() => Promise.reject(new Error('503')));
  // The very same promise comes back, so the second step is dropped and not queued.
  expect(refresh.run(joined)).toBe(first);
  await first;
  expect(joined).not.toHaveBeenCalled();

  await refresh.run(joined);
  expect(joined).toHaveBeenCalledOnce();
});
