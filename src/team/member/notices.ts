/*
 * Lists and dismisses what a member has yet to read about payouts, handovers and returns. A notice
 * is a text on the record's own row: it counts as unread while the text is there, and dismissing
 * sets it to null without deleting the record. All lists come from one query, which differs only
 * by table.
 */
import {and, desc, eq, isNotNull} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {brigadeHandovers, brigadePayouts, brigadeReturns} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';

/** What the owner of a crew's object has done and its member has not read yet. */
export interface PayoutNotice {
  id: string;
  text: string;
}

export interface HandoverNotice extends PayoutNotice {
  kind: 'handover' | 'return';
}

type NoticeTable = typeof brigadePayouts | typeof brigadeHandovers | typeof brigadeReturns;

/** The latest first. */
function unread(db: Database, table: NoticeTable, objectId?: string | null): PayoutNotice[] {
  // Without an object id the notices of all objects come. An empty text is dropped like a null
  // one.
  return db
    .select({id: table.id, text: table.notice})
    .from(table)
    .where(and(objectId ? eq(table.object_id, objectId) : undefined, isNotNull(table.notice)))
    .orderBy(desc(table.updated_at), storageOrder(table))
    .all()
    .flatMap(({id, text}) => (text ? {id, text} : []));
}

export function payoutNotices(db: Database, objectId?: string): PayoutNotice[] {
  return unread(db, brigadePayouts, objectId);
}

export function dismissPayoutNotice(db: Database, id: string, seenAt: string): void {
  changeRow(db, brigadePayouts, id, {notice: null, seen_at: seenAt});
}

export function handoverNotices(db: Database, objectId?: string | null): HandoverNotice[] {
  // Handovers come before returns, and the latest first holds only within each kind.
  return [
    ...unread(db, brigadeHandovers, objectId).map(row => ({...row, kind: 'handover' as const})),
    ...unread(db, brigadeReturns, objectId).map(row => ({...row, kind: 'return' as const})),
  ];
}

export function dismissHandoverNotice(
  db: Database,
  id: string,
  kind: HandoverNotice['kind'],
  seenAt: string,
): void {
  // The kind picks the table, so it has to be the one that came with the id in the list. A return
  // keeps no time of reading here.
  if (kind === 'return') {
    changeRow(db, brigadeReturns, id, {notice: null});
  } else {
    changeRow(db, brigadeHandovers, id, {notice: null, seen_at: seenAt});
  }
}
