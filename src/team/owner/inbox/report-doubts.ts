import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamInbox} from '#/db/schema/team';
import type {MemberReportLine} from '#/server/formats/team/crew-reports';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {recordedBefore} from '#/team/owner/apply/recorded-before';
import {hasOpenUndo} from '#/team/owner/apply/request-terms';
import {correctedSince} from './corrected-since';
import {packedLines} from './packed-lines';
import {viewsWhere} from './stored-requests';

/** Why a record of a waiting report may be billed wrongly. */
export interface Doubt {
  /**
   * The crew wants it back, its acceptance was undone and nothing else, the owner's books differ or hold that work
   * already, or its material may be counted in sacks.
   */
  kind: 'asked' | 'undone' | 'corrected' | 'recorded' | 'packed';
  text: string;
  /** The crew's own words. */
  reason?: string | null;
}

/** By request. */
export type Doubts = ReadonlyMap<string, Doubt>;

export function reportDoubts(db: Database, lines: readonly MemberReportLine[]): Doubts {
  const doubts = new Map<string, Doubt>();
  for (const [id, text] of correctedSince(db, lines)) doubts.set(id, {kind: 'corrected', text});
  const billed = lines.flatMap(line => (line.counted ? line.request_id : []));
  for (const request of viewsWhere(db, isOneOf(teamInbox.request_id, billed))) {
    const doubt = undoDoubt(request) ?? recordedDoubt(db, request) ?? packedDoubt(db, request);
    if (!doubt) continue;
    const text = [doubt.text, doubts.get(request.id)?.text].filter(Boolean).join('. ');
    doubts.set(request.id, {...doubt, text});
  }
  return doubts;
}

function recordedDoubt(db: Database, request: OwnerRequest): Doubt | null {
  const recorded = request.status === 'pending' && recordedBefore(db, request);
  return recorded ? {kind: 'recorded', text: `Эта работа уже записана: ${recorded.text}`} : null;
}

function packedDoubt(db: Database, request: OwnerRequest): Doubt | null {
  const texts = Array.from(packedLines(db, request).values(), ({text}) => text);
  return texts.length > 0 ? {kind: 'packed', text: texts.join(' ')} : null;
}

/** A crew's edit makes a new request, so that an undone one is as wrong as before until the owner edits it. */
function undoDoubt(request: OwnerRequest): Doubt | null {
  const {status, unaccepted_at, owner_edited_at, unaccept_reason: reason} = request;
  const said = reason ? `: «${reason}»` : '';
  if (status === 'pending') {
    const isMended = Date.parse(owner_edited_at ?? '') >= Date.parse(unaccepted_at ?? '');
    return unaccepted_at && !isMended
      ? {kind: 'undone', text: `Приёмка отменена${said}`, reason}
      : null;
  }
  const isAsked = request.unaccept_requested_at && hasOpenUndo(request);
  return isAsked ? {kind: 'asked', text: `Бригада просит отменить приёмку${said}`, reason} : null;
}
