import type {TeamApi} from '#/server/client/team/team-api';
import {KeloError} from '#/server/errors';
import type {PortalRequest} from '#/server/formats/team/cabinet';

export const POLL_MS = 20_000;
export const MIN_GAP_MS = 5000;
export const FORBIDDEN_PAUSE_MS = 1_800_000;
export const RATE_PAUSE_MS = 300_000;

/** A timer that fires a little early still polls. */
const TIMER_GAP_MS = POLL_MS - 500;

export type PollTrigger = 'start' | 'timer' | 'foreground';

interface Moment {
  account: number | null;
  active: boolean;
  onTab: boolean;
  trigger: PollTrigger;
}

export function shouldPoll({account, active, onTab, trigger}: Moment): boolean {
  return account !== null && active && (onTab || trigger !== 'timer');
}

export function gapFor(trigger: PollTrigger): number {
  return trigger === 'timer' ? TIMER_GAP_MS : MIN_GAP_MS;
}

export function pauseAfterError(error: unknown): number {
  const status = error instanceof KeloError ? error.status : undefined;
  if (status === 403 || status === 404) return FORBIDDEN_PAUSE_MS;
  return status === 429 ? RATE_PAUSE_MS : 0;
}

/** A time that can't be read has passed. */
export function msUntilExpiry(request: PortalRequest, now: number): number {
  return Math.max(0, (Date.parse(request.expires_at) || 0) - now);
}

export function pickRequest(
  requests: readonly PortalRequest[],
  shown: ReadonlySet<string>,
  now: number,
): PortalRequest | null {
  return requests.find(one => !shown.has(one.id) && msUntilExpiry(one, now) > 0) ?? null;
}

/** Asks whether a computer waits to be let in. It has no clock: every call is told the time. */
export function createPortalLoginPoller(api: () => Pick<TeamApi, 'portalRequests'>) {
  const shown = new Set<string>();
  let pausedUntil = 0;
  let lastPoll = -Infinity;
  let inFlight = false;
  let pending: PortalRequest | null = null;

  return {
    canPoll: (now: number, gap = MIN_GAP_MS) =>
      !inFlight && now >= pausedUntil && now - lastPoll >= gap,

    async poll(now: number): Promise<PortalRequest | null> {
      inFlight = true;
      lastPoll = now;
      try {
        pending = pickRequest(await api().portalRequests(), shown, now);
        return pending;
      } catch (error) {
        const pause = pauseAfterError(error);
        if (pause > 0) pausedUntil = now + pause;
        return null;
      } finally {
        inFlight = false;
      }
    },

    /** What the last poll found, while it can still be offered. */
    pending(now: number): PortalRequest | null {
      pending &&= pickRequest([pending], shown, now);
      return pending;
    },

    markShown: (id: string) => void shown.add(id),
    wasShown: (id: string) => shown.has(id),
    pausedUntil: () => pausedUntil,

    /** For another account. What was shown stays shown. */
    reset(): void {
      pausedUntil = 0;
      lastPoll = -Infinity;
      pending = null;
    },
  };
}
