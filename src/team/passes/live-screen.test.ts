/*
 * Checks on a stopped clock when a live screen ticks and when it asks the server: after success,
 * failure or a hang, out of sight, and on a manual refresh.
 */
import {expect, test, vi} from 'vitest';
import {seconds, stopTime, taking} from '../../../tests/fake-time';
import type {LiveSources} from './live-screen';
import {LiveScreen} from './live-screen';

stopTime();

/** Each tick takes five seconds. */
function liveScreen() {
  // This is an object so that a test can switch the app's state after the screen is built.
  const app = {active: true};
  const tick = vi.fn<LiveSources['tick']>(() => taking(5));
  const askServer = vi.fn();
  const sources = {tick, refreshNow: () => taking(5), appActive: () => app.active};
  const live = new LiveScreen(sources, 30_000, askServer);
  return {app, tick, askServer, live, reasons: () => tick.mock.calls.map(([reason]) => reason)};
}

test('ticks follow the end of the one before, also of one that fails or hangs', async () => {
  const {live, tick, reasons} = liveScreen();
  live.schedule.focus();
  tick.mockRejectedValueOnce(new Error()).mockReturnValueOnce(new Promise(() => {}));
  await seconds(34);
  expect(reasons()).toEqual(['focus']);
  // The focus tick ends at 5 s, so the next starts at 35 and fails at once. The one at 65 hangs
  // until its deadline at 245, which puts the fourth at 275, one second after this wait.
  await seconds(1 + 30 + 180 + 29);
  expect(reasons()).toEqual(['focus', 'timer', 'timer']);
  await seconds(1);
  expect(reasons()).toHaveLength(4);
});

test('a screen out of sight rests, and ticks at once when it is back', async () => {
  const {app, live, reasons} = liveScreen();
  live.schedule.focus();
  live.schedule.blur();
  live.schedule.appState(true);
  await seconds(10);
  expect(live.schedule.armed).toBe(false);

  live.schedule.focus();
  await seconds(10);
  expect(live.schedule.armed).toBe(true);
  live.schedule.appState((app.active = false));
  expect(live.schedule.armed).toBe(false);
  live.schedule.appState((app.active = true));
  // The return of the app while the screen was blurred added no tick.
  expect(reasons()).toEqual(['focus', 'focus', 'focus']);
});

test('a screen asks the server with the timer and by a pull, and not at its focus', async () => {
  const {live, askServer} = liveScreen();
  live.schedule.focus();
  await seconds(10);
  expect(askServer).not.toHaveBeenCalled();
  // Timer ticks start at 35 s and 70 s and ask the server as they end, at 40 and 75, so there are
  // two questions by 80.
  await seconds(70);
  expect(askServer).toHaveBeenCalledTimes(2);
  await Promise.all([live.refresh(), seconds(5)]);
  expect(askServer).toHaveBeenCalledTimes(3);
});
