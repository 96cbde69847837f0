import {expect, test, vi} from 'vitest';
import {seconds, stopTime, taking} from '../../../tests/fake-time';
import type {LiveReload, LiveSources} from './live-screen';
import {LiveScreen} from './live-screen';

stopTime();

/** Each tick takes five seconds. */
function liveScreen(reloadOn: LiveReload['reloadOn'] = 'change') {
  const app = {active: true, data: 'a'};
  const tick = vi.fn<LiveSources['tick']>(() => taking(5));
  const reload = vi.fn();
  const sources = {
    tick,
    refreshNow: () => taking(5),
    onOwnerStart: () => () => {},
    fingerprint: () => app.data,
    appActive: () => app.active,
  };
  const live = new LiveScreen(sources, 30_000, {reload, reloadOn});
  return {app, tick, reload, live, reasons: () => tick.mock.calls.map(([reason]) => reason)};
}

test('ticks follow the end of the one before, also of one that fails or hangs', async () => {
  const {live, tick, reasons} = liveScreen();
  live.focus();
  tick.mockRejectedValueOnce(new Error()).mockReturnValueOnce(new Promise(() => {}));
  await seconds(34);
  expect(reasons()).toEqual(['focus']);
  await seconds(1 + 30 + 180 + 29);
  expect(reasons()).toEqual(['focus', 'timer', 'timer']);
  await seconds(1);
  expect(reasons()).toHaveLength(4);
});

test('a screen out of sight rests, and ticks at once when it is back', async () => {
  const {app, live, reasons} = liveScreen();
  live.focus();
  live.blur();
  live.schedule.appState(true);
  await seconds(10);
  expect(live.schedule.armed).toBe(false);

  live.focus();
  await seconds(10);
  expect(live.schedule.armed).toBe(true);
  live.schedule.appState((app.active = false));
  expect(live.schedule.armed).toBe(false);
  live.schedule.appState((app.active = true));
  expect(reasons()).toEqual(['focus', 'focus', 'focus']);
});

test('a screen is reloaded once for a change, and always by a pull', async () => {
  const {app, live, reload} = liveScreen();
  live.focus();
  await seconds(50);
  expect(reload).not.toHaveBeenCalled();
  app.data = 'b';
  await seconds(100);
  expect(reload).toHaveBeenCalledTimes(1);
  await Promise.all([live.refresh(), seconds(5)]);
  expect(reload).toHaveBeenCalledTimes(2);
});

test('a screen that reloads by the timer does not at its focus', async () => {
  const {app, live, reload} = liveScreen('timer');
  live.focus();
  app.data = 'b';
  await seconds(10);
  expect(reload).not.toHaveBeenCalled();
  await seconds(70);
  expect(reload).toHaveBeenCalledTimes(2);
});
