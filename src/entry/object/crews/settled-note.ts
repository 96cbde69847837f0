import type {Database} from '#/db/database';
import {inLine} from '#/domain';
import {getObject} from '#/ledger/objects/objects';
import {recordNow} from '#/ledger/trash/versions';
import {KINDS} from '#/sync/pass/rivals/rival-versions';
import {settledClashes} from '#/sync/pass/rivals/settled-clashes';
import type {Entity} from '#/server/formats/team-records';
import {toldDifferences} from './clash-differences';
import type {SyncedRecord} from './synced-record';
import {syncedRecord} from './synced-record';

export interface SettledNote {
  /** For putting it away. */
  id: string;
  /** With its object. */
  name: string;
  text: string;
  opening: SyncedRecord['opening'];
}

/** The next record of which the user is to know that two of his devices had changed it. */
export function settledNote(db: Database): SettledNote | null {
  for (const {entity, id, differs} of settledClashes(db)) {
    const differences = toldDifferences(differs);
    const kind = KINDS[entity as Entity];
    const record = syncedRecord(db, {entity, id: kind ? recordNow(db, kind, id) : id});
    if (!differences || !record) continue;
    const {name, objectId, opening} = record;
    const object = entity !== 'objects' && objectId && getObject(db, objectId)?.name;
    return {
      id,
      name: inLine(name, object),
      text: `${differences} Осталась последняя правка.`,
      opening,
    };
  }
  return null;
}
