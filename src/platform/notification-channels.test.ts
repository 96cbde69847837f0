/*
 * Runs `channelKeeper` over a fake `create` whose first call fails, and records which channels
 * repeated calls ask for.
 */
import {expect, test, vi} from 'vitest';
import {channelKeeper} from './notification-channels';

function brokenOnce() {
  const create = vi.fn((_: {id: string}) => Promise.resolve());
  create.mockRejectedValueOnce(new Error('busy'));
  return {...channelKeeper(create), created: () => create.mock.calls.map(([{id}]) => id)};
}

test('all channels are created until that has worked, and a failure is only logged', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const {ensureNotifyChannels, created} = brokenOnce();
  for (let call = 0; call < 3; call++) await ensureNotifyChannels();
  const all = ['brigade', 'pc_login', 'news', 'reminders'];
  // The first round still asks for all four, since `map` starts them before the rejection of
  // `brigade` is handled. The second succeeds and the third reuses its promise: eight calls, not
  // twelve.
  expect(created()).toEqual([...all, ...all]);
  expect(warn.mock.calls).toEqual([['каналы уведомлений:', 'busy']]);
});

test("so is the reminders' own, whose failure reaches the caller", async () => {
  const {ensureChannel, created} = brokenOnce();
  await expect(ensureChannel()).rejects.toThrow('busy');
  await ensureChannel();
  await ensureChannel();
  expect(created()).toEqual(['reminders', 'reminders']);
});
