import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {inLine} from '#/domain';
import {getObject} from '#/ledger/objects/objects';
import type {TrashKind} from '#/ledger/trash/trash';
import {liesInTrash} from '#/ledger/trash/trash';
import type {Version} from '#/ledger/trash/versions';
import {descendants, live, rivalsOf} from '#/ledger/trash/versions';
import type {Entity} from '#/server/formats/team-records';
import {sayingNow} from '#/sync/pass/rivals/agreement';
import {KINDS} from '#/sync/pass/rivals/rival-versions';
import type {SettledClash} from '#/sync/pass/rivals/settled-clashes';
import {settledClashes} from '#/sync/pass/rivals/settled-clashes';
import {isTyped, toldDifferences} from './clash-differences';
import type {SyncedRecord} from './synced-record';
import {syncedRecord} from './synced-record';

interface SettledNote {
  /** For putting it away. */
  id: string;
  /** With its object. */
  name: string;
  text: string;
  /** Leads to the trash once the record lies there. */
  opening: SyncedRecord['opening'];
}

/** The next record of which the user is to know that two of his devices had changed it. */
export function settledNote(db: Database, deps: Pick<ServiceDeps, 'now'>): SettledNote | null {
  for (const clash of settledClashes(db)) {
    const note = noteOf(db, clash, deps);
    if (note) return note;
  }
  return null;
}

function noteOf(
  db: Database,
  {entity, id, differs}: SettledClash,
  deps: Pick<ServiceDeps, 'now'>,
): SettledNote | null {
  if (!isTyped(differs)) return null;
  const kind = KINDS[entity as Entity];
  const versions = kind ? bothVersions(db, kind, id) : [];
  const now = {entity, id: live(versions)[0] ?? id};
  const record = syncedRecord(db, now);
  if (!record) return null;
  const {name, objectId, opening} = record;
  const object = entity !== 'objects' && objectId && getObject(db, objectId)?.name;
  const note = {id, name: inLine(name, object), opening};
  if (opening) {
    const text = toldDifferences(differs, sayingNow(db, now, differs));
    return text === null ? null : {...note, text};
  }
  const gone = [id, ...versions.map(version => version.id)];
  if (!liesInTrash(db, gone, deps)) {
    // What both had corrected has gone by what he did since: an undone acceptance may stand anew.
    const isDeletion = differs.some(([field]) => field === 'deleted');
    return isDeletion ? {...note, text: 'Запись удалена.'} : null;
  }
  const trash = {pathname: '/trash' as const, params: {}};
  return {...note, text: 'Запись удалена и лежит в корзине.', opening: trash};
}

/** What has come of the record, and then of the version that gave way: it may be back from the trash. */
function bothVersions(db: Database, kind: TrashKind, id: string): Version[] {
  const own = descendants(db, kind, [id]);
  return [...own, ...descendants(db, kind, rivalsOf(db, kind, own))];
}
