/*
 * Stores the lines that the server has accepted in the member's own drafts, under
 * `srv.accepted_lines`. The query picks accepted drafts that have an error or a later revision of
 * the same record, and the loop writes only where the kept lines differ. A second call with the
 * same requests therefore changes nothing and gives 0.
 */
import {and, eq, exists, gt, inArray, isNotNull, or} from 'drizzle-orm';
import {alias} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamDrafts} from '#/db/schema/team';
import type {AcceptedItem} from '#/ledger/crews/potential';
import {ACCEPTED_STATUSES} from '#/ledger/crews/revisions';
import type {MemberRequest} from '#/server/formats/team/requests';
import {readDraft} from '#/team/member/drafts/draft-format';
import {changeDraft} from '#/team/member/drafts/draft-rows';

/**
 * Keeps what the server says was accepted, where the member's record says something else. Neither the
 * record nor what he once sent can tell: the owner may have corrected it, and rates change. Gives the
 * number of changes.
 */
export function keepAcceptedLines(
  db: Database,
  requests: ReadonlyMap<string, MemberRequest>,
  now: string,
): number {
  const {record_entity, local_id, rev, request_id, status, error} = teamDrafts;
  // The table is joined to itself: a row with a higher `rev` for the same record means that the
  // member changed it afterwards.
  const later = alias(teamDrafts, 'later');
  const ofSameRecord = and(eq(later.record_entity, record_entity), eq(later.local_id, local_id));
  const change = db
    .select({id: later.id})
    .from(later)
    .where(and(ofSameRecord, gt(later.rev, rev)));
  const isAcceptedHere = and(
    isOneOf(request_id, [...requests.keys()]),
    inArray(status, ACCEPTED_STATUSES),
  );
  const differing = db
    .select()
    .from(teamDrafts)
    .where(and(isAcceptedHere, or(isNotNull(error), exists(change))))
    .all();
  let changes = 0;
  for (const row of differing) {
    const body = readDraft(row)?.body;
    const accepted_lines = requests.get(row.request_id)!.lines.map(itemOf);
    // The texts are compared, so the order of the keys in `itemOf` counts: changing it would make
    // every kept line look new once.
    const isKept = JSON.stringify(body?.srv?.accepted_lines) === JSON.stringify(accepted_lines);
    if (!body?.srv || isKept) continue;
    changeDraft(db, row.id, {body: {...body, srv: {...body.srv, accepted_lines}}}, now);
    changes++;
  }
  return changes;
}

function itemOf({name, unit, qty, price}: MemberRequest['lines'][number]): AcceptedItem {
  return {name: name ?? '', unit: unit ?? '', qty: Number(qty), price: price ?? 0};
}
