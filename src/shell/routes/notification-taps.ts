import {isRecord} from '#/db/json-members';
import {BUY_ID} from '#/notify/buy-reminder';
import {EVENING_ID} from '#/notify/evening-reminder';
import type {RouteTarget} from './targets';
import {HOME, resolveRoute} from './targets';

/** What a tapped notification opens; null for one that leads nowhere. */
export function targetForNotification(
  identifier: string,
  data: unknown,
  nowMs: number,
): RouteTarget | null {
  // A changing `at` moves a warehouse tab that is open already.
  const buyList: RouteTarget = {
    pathname: '/(tabs)/warehouse',
    params: {view: 'buy', at: String(nowMs)},
  };
  if (identifier === EVENING_ID) return {pathname: '/receipt', params: {later: '1'}};
  if (identifier === BUY_ID) return buyList;
  if (!isRecord(data)) return null;
  if (data.open === 'buy') return buyList;
  if ('route' in data) return resolveRoute(data.route) ?? HOME;
  return 'group' in data ? HOME : null;
}

interface NotificationTap {
  /** Tells this tap from every other one. */
  key: string;
  /** The notification's identifier. */
  identifier: string;
  data: unknown;
}

interface TapOpenerOptions {
  /** Raises while the router is not ready. */
  navigate: (target: RouteTarget) => void;
  schedule: (action: () => void, delayMs: number) => void;
  /** Called after a tap has opened its screen. */
  done?: () => void;
  now: () => number;
  tries?: number;
  retryMs?: number;
}

/** Opens the screen of each tap once, however often the phone reports it. */
export function createTapOpener({
  navigate,
  schedule,
  done,
  now,
  tries = 5,
  retryMs = 400,
}: TapOpenerOptions): {open: (tap: NotificationTap) => void} {
  let opened: string | null = null;
  let waiting: string | null = null;

  const attempt = (tap: NotificationTap, triesLeft: number): void => {
    if (tap.key === opened) return;
    const target = targetForNotification(tap.identifier, tap.data, now());
    if (!target) return;
    try {
      navigate(target);
    } catch {
      if (triesLeft > 1) {
        waiting = tap.key;
        schedule(() => attempt(tap, triesLeft - 1), retryMs);
      } else if (waiting === tap.key) {
        waiting = null;
      }
      return;
    }
    opened = tap.key;
    if (waiting === tap.key) waiting = null;
    done?.();
  };

  return {
    open: tap => {
      if (tap.key !== opened && tap.key !== waiting) attempt(tap, tries);
    },
  };
}
