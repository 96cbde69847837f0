import type {Database} from '#/db/database';
import {teamInbox} from '#/db/schema/team';
import type {Money} from '#/domain';
import {sumKopecks} from '#/domain';
import type {RequestChip} from './chips';

/** A crew's request as the owner's screens show it. */
export interface InboxRow {
  request: {
    id: string;
    object_id: string | null;
    date: string | null;
    brigade: string | null;
    member_id: string;
    kind: string;
    unaccept_reason?: string | null;
  };
  title: string;
  lines: string[];
  /** What the owner owes for it. */
  amount: Money;
  chip: RequestChip;
  /** Whether the owner has to act. */
  attention: boolean;
}

export function hasInbox(db: Database): boolean {
  return db.select({id: teamInbox.request_id}).from(teamInbox).limit(1).all().length > 0;
}

/** Requests that wait for the owner, of one object or of all. No crew can send any to this phone yet. */
export function pendingInbox(_db: Database, _objectId?: string | null): InboxRow[] {
  return [];
}

export function pendingTotal(db: Database, objectId: string): Money {
  return sumKopecks(pendingInbox(db, objectId).map(row => row.amount));
}

/** Requests whose crew asks to undo the acceptance, by the id of each record made from them. */
export function unacceptAsks(_db: Database): Map<string, InboxRow> {
  return new Map();
}
