import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {ScreenRefresh} from './screen-refresh';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

it('syncs and asks the server side by side, then reloads', async () => {
  const steps: string[] = [];
  const step = (name: string) => async () => {
    steps.push(`${name} begins`);
    await Promise.resolve();
    steps.push(`${name} ends`);
  };
  const refresh = new ScreenRefresh({signedIn: () => true, sync: step('sync')});
  await refresh.run({server: step('server'), reload: () => steps.push('reload')});
  expect(steps).toEqual(['sync begins', 'server begins', 'sync ends', 'server ends', 'reload']);
});

it('only reloads while nobody is signed in', async () => {
  const sync = vi.fn();
  const server = vi.fn();
  const reload = vi.fn();
  await new ScreenRefresh({signedIn: () => false, sync}).run({server, reload});
  expect(sync).not.toHaveBeenCalled();
  expect(server).not.toHaveBeenCalled();
  expect(reload).toHaveBeenCalledOnce();
});

it('reloads even when the sync and the server step fail', async () => {
  const reload = vi.fn();
  const refresh = new ScreenRefresh({
    signedIn: () => true,
    sync: () => {
      throw new Error('нет связи');
    },
  });
  await refresh.run({server: () => Promise.reject(new Error('503')), reload});
  expect(reload).toHaveBeenCalledOnce();
  expect(vi.mocked(console.warn).mock.calls).toEqual([
    ['screen refresh sync', 'нет связи'],
    ['screen refresh server', '503'],
  ]);
});

it('lets a second pull join the first, and starts anew after a failed one', async () => {
  const refresh = new ScreenRefresh({signedIn: () => false, sync: vi.fn()});
  const failing = vi.fn(() => Promise.reject(new Error('no table')));
  const joined = vi.fn();
  const first = refresh.run({reload: failing});
  expect(refresh.run({reload: joined})).toBe(first);
  await expect(first).rejects.toThrow('no table');
  expect(joined).not.toHaveBeenCalled();

  await refresh.run({reload: joined});
  expect(joined).toHaveBeenCalledOnce();
});
