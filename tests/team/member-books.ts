/*
 * Prepares a member's books for tests in two ways: with offered objects materialized straight into
 * the database, or through a first pass against the test server. Both end in the same recording
 * helpers, bound to the mirrored house and one of its works, which create, edit, delete and
 * restore outputs and read the drafts. Ids on the member's side are derived from the space and the
 * owner's ids, so the helpers can name an object or a work without looking it up.
 */
import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {outputs} from '#/db/schema/ledger';
import {teamDrafts} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import type {OutputInput} from '#/ledger/output/outputs';
import {createOutput} from '#/ledger/output/outputs';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import type {SharedObjectView} from '#/server/formats/team/crews';
import {writeTeamState} from '#/sync/capture/state';
import {uuid5} from '#/sync/name-ids';
import type {DraftStatus} from '#/team/member/drafts/draft-format';
import type {OfferedObject} from '#/team/member/mirror/materialize';
import {brigadeObjectId, materializeBrigadeObjects} from '#/team/member/mirror/materialize';
import {passContext} from '#/team/member/pass/pass-context';
import {syncMember} from '#/team/member/pass/sync-member';
import {openBooks} from '../books/books';
import {withCrew} from '../server/crew';
import {JPEG} from '../server/pictures';

/**
 * Pads the number to twelve digits, so the same number gives the same id in each run: 2 ends in
 * 000000000002.
 */
export const ownerId = (n: number) => `0190bbbb-0000-7000-8000-${String(n).padStart(12, '0')}`;

export const SPACE = ownerId(1);
export const HOUSE = ownerId(2);

/**
 * The offsets keep works, work types and the small ids above apart: work 1 gets 101 and its type
 * 201. This holds while n stays below 100.
 */
export function offeredWork(n: number, name: string, price: number | null) {
  return {id: ownerId(100 + n), work_type_id: ownerId(200 + n), name, unit: 'м', price};
}

export const CHASING = offeredWork(1, 'Штроба', 54_00);
/**
 * A null price, so that the default object has both a priced and an unpriced work.
 */
export const WIRING = offeredWork(2, 'Кабель в гофре', null);

export function offered(
  works: SharedObjectView['works'] = [CHASING, WIRING],
  changes: Partial<OfferedObject> = {},
): OfferedObject {
  // The changes replace whole fields: a view given there drops the works argument too.
  return {
    ...{space: SPACE, space_name: 'Петров', brigade: 'Электрики', color: 3, member_id: null},
    ...{object_id: HOUSE, name: 'Дом', address: null},
    view: {id: HOUSE, name: 'Дом', works, materials: []},
    ...changes,
  };
}

/** What a member does with so many metres of one work, and what he then sees. */
function recording(db: Database, deps: ServiceDeps, site: string, object_work_id: string) {
  const input = (qty: number, changes?: Partial<OutputInput>): OutputInput => ({
    ...{object_id: site, work_date: '2026-03-10', items: [{object_work_id, qty}], writeoffs: []},
    ...changes,
  });
  return {
    site,
    work: (qty: number, changes?: Partial<OutputInput>) =>
      createOutput(db, input(qty, changes), deps),
    // An edit builds the whole input anew, so a date or writeoffs set when the output was created
    // must be passed again, or the defaults take their place.
    edit: (id: string, qty: number, changes?: Partial<OutputInput>, byOwner = false) =>
      updateOutput(db, id, input(qty, changes), {...deps, byOwner}),
    remove: (id: string) => deleteOutput(db, id, deps),
    // Takes the first entry of the trash list and throws if the trash is empty.
    restoreLast: () => restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps),
    total: (id: string) => db.select().from(outputs).where(eq(outputs.id, id)).get()!.total,
    rows: () => db.select().from(teamDrafts).orderBy(storageOrder(teamDrafts)).all(),
  };
}

/** A member's books with the owner's house in them, and no server. */
export function openMemberBooks() {
  const books = openBooks();
  const {db, deps} = books;
  // Can be called again with other entries, as if the owner had changed what he offers. The
  // default account matches the one written to the team state below.
  const mirror = (entries = [offered()], localObjects = true, account = 7) =>
    materializeBrigadeObjects(db, account, entries, localObjects, deps.now());
  writeTeamState(db, {member_account: 7});
  mirror();

  /** As if a pass had sent the revision and learned this. */
  function sent(rev: number, status: DraftStatus): void {
    // The json call makes the flag a JSON boolean; a bare 'true' would be stored as a string.
    const body = sql`json_set(${teamDrafts.body}, '$.attempted', json('true'))`;
    db.update(teamDrafts).set({status, body}).where(eq(teamDrafts.rev, rev)).run();
  }

  const site = brigadeObjectId(SPACE, HOUSE);
  return {...books, ...recording(db, deps, site, uuid5(SPACE, CHASING.id)), mirror, sent};
}

export type WorkingMember = Awaited<ReturnType<typeof workingMember>>;

/** The member of `withCrew` after his first pass: he records chasing in the house. */
export async function workingMember() {
  const crew = await withCrew();
  const {owner, member, space} = crew;
  const {db, deps, files, team} = member;
  // A file exists for the pass if its uri is in the member's map, which is why photo puts the
  // picture there before returning the uri.
  const context = passContext(deps, uri => files.has(uri));
  const pass = () => syncMember(db, team, context);
  // The ids computed below refer to rows that this pass brings in; recording before it would find
  // no house.
  await pass();

  function photo(name: string): string {
    const uri = `file:///documents/photos/${name}.jpg`;
    files.set(uri, JPEG);
    return uri;
  }

  const site = brigadeObjectId(space, owner.house.id);
  const records = recording(db, deps, site, uuid5(space, owner.house.chasing));
  // The db and deps here are the member's; the owner's stay under owner.
  return {...crew, ...records, db, deps, pass, photo};
}
