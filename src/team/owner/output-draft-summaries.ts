/*
 * Turns the pool of unfinished outputs into summaries that fit the server's limits, and sends them
 * when the list has changed or grown old. The sending function stores nothing: it takes the last
 * state and returns the next, which the caller has to hand to the following call.
 */
import type {Database} from '#/db/database';
import {startedWithin} from '#/domain/waiting/single-pass';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OutputDraftSummary} from '#/server/formats/team/spaces';

const MAX_DRAFTS = 200;
/** After this an unchanged list is sent again. */
const REFRESH_MS = 21_600_000;
/** After a failure nothing is sent for so long. */
export const RETRY_MS = 1_800_000;

// What the server takes.
const FURTHEST_AHEAD_MS = 43_200_000;
const MAX_WORKS = 1000;
const MAX_TOTAL = 10_000_000_000_000;

interface DraftSendState {
  /** The last list sent, as JSON. */
  digest: string;
  /**
   * The digest and both times hold for this space alone; a sync for another one starts afresh.
   */
  space: string;
  sentAt: number;
  /** 0 unless the last try failed. */
  failedAt: number;
}

export function freshSendState(): DraftSendState {
  return {digest: '', space: '', sentAt: 0, failedAt: 0};
}

type Draft = Pick<OutputDraftEntry, 'kind' | 'objectId' | 'at' | 'works' | 'total'> & {
  started?: boolean;
};

export function summaryOf(draft: Draft, nowMs: number): OutputDraftSummary | null {
  const {kind, objectId, works, total} = draft;
  const at = Date.parse(draft.at);
  // Without a readable time or a finite count the whole draft is dropped, while a bad total below
  // only becomes null.
  if (Number.isNaN(at) || at > nowMs + FURTHEST_AHEAD_MS || !Number.isFinite(works)) return null;
  const isSum = total !== null && Number.isSafeInteger(total) && total >= 0 && total <= MAX_TOTAL;
  return {
    kind,
    object_id: objectId,
    at: new Date(at).toISOString(),
    works: Math.min(MAX_WORKS, Math.max(0, Math.trunc(works))),
    total: isSum ? total : null,
    started: kind === 'voice' && draft.started === true,
  };
}

/** The newest first. */
export function outputDraftSummaries(db: Database, nowMs: number): OutputDraftSummary[] {
  // Unusable drafts go before the cut, so they take none of the 200 places. The order is the
  // pool's own.
  return outputDraftPool(db)
    .flatMap(draft => summaryOf(draft, nowMs) ?? [])
    .slice(0, MAX_DRAFTS);
}

/** Tells the web cabinet of unfinished outputs, if it needs telling. Never fails. */
export async function syncOutputDrafts(
  db: Database,
  api: Pick<TeamApi, 'putOutputDrafts'>,
  space: string,
  state: DraftSendState,
  nowMs: number,
): Promise<DraftSendState> {
  const known = state.space === space ? state : {...freshSendState(), space};
  // Checked before the drafts are read, so a change to them does not shorten the pause.
  if (known.failedAt > 0 && startedWithin(RETRY_MS, known.failedAt, nowMs)) return known;
  try {
    const drafts = outputDraftSummaries(db, nowMs);
    const digest = JSON.stringify(drafts);
    if (digest === known.digest && startedWithin(REFRESH_MS, known.sentAt, nowMs)) return known;
    await api.putOutputDrafts(space, drafts);
    return {digest, space, sentAt: nowMs, failedAt: 0};
  } catch {
    // The old digest and time of sending stay, so a list that did not get through still counts as
    // changed after the pause.
    return {...known, failedAt: nowMs};
  }
}
