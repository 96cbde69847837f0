/*
 * Checks where a notification leads and that a tap opens its screen once. The opener gets a
 * navigation that fails a set number of times and a hand-driven queue instead of a timer, so each
 * `retry` runs one waiting attempt.
 */
import {describe, expect, it, test, vi} from 'vitest';
import {createTapOpener, targetForNotification} from './notification-taps';
import type {RouteTarget} from './targets';

const buyList = {pathname: '/(tabs)/warehouse', params: {view: 'buy', at: '17'}};

// Known identifiers decide without looking at the data. A route that isn't allowed still leads
// home, while data that names nothing, or isn't a record, leads nowhere.
test.each([
  ['evening-receipts', null, {pathname: '/receipt', params: {later: '1'}}],
  ['buy-tomorrow', {}, buyList],
  ['x', {open: 'buy'}, buyList],
  ['x', {route: '/object/a1'}, {pathname: '/object/[id]', params: {id: 'a1'}}],
  ['x', {route: '/jobs'}, {pathname: '/'}],
  ['x', {group: 'pc_login'}, {pathname: '/'}],
  ['x', {}, null],
  ['x', 'route', null],
  ['x', undefined, null],
])('notification %s with %o leads to %o', (identifier, data, target) => {
  expect(targetForNotification(identifier, data, 17)).toEqual(target);
});

describe('a tap', () => {
  const tap = {key: 'x:1', identifier: 'x', data: {route: '/brigade'}};

  function opener(failures: number) {
    const opened: RouteTarget[] = [];
    const waiting: (() => void)[] = [];
    const done = vi.fn();
    const {open} = createTapOpener({
      navigate(target) {
        if (failures-- > 0) throw new Error('not ready');
        opened.push(target);
      },
      schedule: (action, delayMs) => {
        expect(delayMs).toBe(400);
        waiting.push(action);
      },
      done,
      now: () => 17,
    });
    return {open, opened, done, retry: () => waiting.shift()?.()};
  }

  // The first try and two retries fail, and the third retry opens the screen. The second report is
  // dropped because the tap is waiting, the later one because it has been opened.
  it('opens its screen once, though reported twice and before the router is ready', () => {
    const {open, opened, done, retry} = opener(3);
    open(tap);
    open(tap);
    retry();
    retry();
    expect(opened).toEqual([]);
    retry();
    open(tap);
    retry();
    expect(opened).toEqual([{pathname: '/brigade'}]);
    expect(done).toHaveBeenCalledOnce();

    open({...tap, key: 'x:2'});
    expect(opened).toHaveLength(2);
  });

  // Five failures use up the first try and four retries, so the other calls of `retry` find an
  // empty queue.
  it('is given up after five tries and may then be reported anew', () => {
    const {open, opened, done, retry} = opener(5);
    open(tap);
    for (let i = 0; i < 10; i++) retry();
    expect(opened).toEqual([]);
    expect(done).not.toHaveBeenCalled();
    open(tap);
    expect(opened).toHaveLength(1);
  });
});
