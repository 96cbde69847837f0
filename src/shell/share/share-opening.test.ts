/*
 * Runs openShareScreen on fake timers against the real store of incoming files, which each test
 * starts with one receipt under the default workspace. The log is collected in an array, so both
 * the tries and the giving up can be counted.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {
  markShareScreenOpened,
  peekIncoming,
  setIncoming,
  shareScreenOpened,
  takeIncoming,
} from '#/recognition/shared-files';
import {openShareScreen} from './share-opening';

const receipt = {uri: 'file:///cache/1.pdf', name: 'Чек.pdf', mime: '', size: null};

let log: string[];
const open = (navigate: () => void, key = 'personal') =>
  openShareScreen(key, {navigate, log: text => log.push(text), delayMs: 300});

beforeEach(() => {
  vi.useFakeTimers();
  log = [];
  setIncoming([receipt]);
});
afterEach(() => {
  vi.useRealTimers();
});

it('asks for the screen once when it opens', () => {
  // Marking the screen as opened is what ends the round: the check 800 ms later sees it and sets
  // no further timer.
  const navigate = vi.fn(() => markShareScreenOpened());
  open(navigate);
  vi.advanceTimersByTime(299);
  expect(navigate).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(navigate).toHaveBeenCalledOnce();
  expect(log).toEqual([]);
});

it('gives up after six tries, and the files go on waiting', () => {
  const navigate = vi.fn(() => {
    throw new Error('router is not ready');
  });
  open(navigate);
  // With a delay of 300 and steps of 800 the tries fall at 300, 1100, 1900, 2700, 3500 and 4300
  // ms. The seventh check, at 5100, only logs that it gave up.
  vi.advanceTimersByTime(5099);
  expect(navigate).toHaveBeenCalledTimes(6);
  expect(log).toEqual(Array(6).fill('переход: router is not ready'));
  vi.advanceTimersByTime(60_000);
  expect(log).toHaveLength(7);
  expect(log.at(-1)).toBe('экран не открылся');
  expect(peekIncoming()).toEqual([receipt]);
});

it('stops when told to, or when the files are taken or another workspace’s', () => {
  const navigate = vi.fn();
  // Three rounds that must not navigate: one cancelled at once, one for a workspace without files,
  // and one whose files are taken before its timer fires.
  open(navigate)();
  open(navigate, 'team');
  open(navigate);
  expect(takeIncoming('team')).toEqual([]);
  expect(takeIncoming()).toEqual([receipt]);
  vi.advanceTimersByTime(60_000);
  expect(navigate).not.toHaveBeenCalled();
  expect(takeIncoming()).toEqual([]);
});

it('asks anew for each share', () => {
  markShareScreenOpened('team');
  expect(shareScreenOpened()).toBe(false);
  markShareScreenOpened();
  expect(shareScreenOpened()).toBe(true);
  setIncoming([receipt]);
  expect(shareScreenOpened()).toBe(false);
});
