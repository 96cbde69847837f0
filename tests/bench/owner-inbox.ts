/*
 * Measures what years of crews' requests cost an owner. Two sets of books are built alike, and
 * `addCrewWork` then gives one of them applied requests and a filled inbox. `timeReads` compares
 * the object card and the month's feed between the two. `timeAcceptance` stays within the books
 * with crews and compares an output entered by hand with one accepted from a request. It keeps
 * what it writes, so it has to come after the reads.
 */
import {desc} from 'drizzle-orm';
import {outputs} from '#/db/schema/ledger';
import {teamState} from '#/db/schema/team';
import {readObjectCard} from '#/entry/object/object-card-data';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {setCrewInbox} from '#/ledger/crews/inbox';
import {getObjectFeed} from '#/ledger/feeds/journal';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {openForTeam} from '#/sync/capture/opening';
import {sha1Sync} from '#/sync/name-ids';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {storedInbox} from '#/team/owner/inbox/waiting';
import {ownerRequest, uuid} from '../server/team-replies';
import {fixedDeps} from '../support';
import {CREW, SPACE, storeFeed} from '../team/owner-books';
import type {Books} from './ledger/ten-years';
import {contractorsBooks, MONTH, NOW, TODAY} from './ledger/ten-years';
import {quickest, timed, timedWait} from './ledger/timing';

const JOURNAL_ROWS = 20_000;
const INBOX_ROWS = 5000;
const WAITING = 50;
const ROUNDS = 5;
const SAVES = 60;

/**
 * `aim` is how many times slower the second figure may be before the line says so: 4 and 10 ms
 * with an aim of 2 print "× 2.50, over 2".
 */
function print(name: string, plain: number, withCrews: number, aim: number): void {
  const columns = [plain, withCrews].map(ms => ms.toFixed(2).padStart(10));
  const ratio = `× ${(withCrews / plain).toFixed(2)}${withCrews > aim * plain ? `, over ${aim}` : ''}`;
  console.log(name.padEnd(32), ...columns, ' ', ratio);
}

/** Three works and a metre of cable on the house. */
function workRequest({db, house, cable}: Books): OwnerRequest {
  // The amounts are written out, not computed: 2 × 54_00 = 108_00 and 2 × 90_00 = 180_00, so a
  // change of `qty` has to change them too.
  const lines = listObjectPrice(db, house)
    .slice(0, 3)
    .map(({object_work_id: ref, work_type_id, name, unit}) => ({
      ...{ref, work_type_id, name, unit, qty: 2},
      ...{brigade_price: 54_00, brigade_amount: 108_00, owner_price: 90_00, owner_amount: 180_00},
    }));
  const {name, unit} = getMaterialOrThrow(db, cable);
  const sent = {member_id: CREW, object_id: house, date: TODAY, lines};
  return {...(ownerRequest as OwnerRequest), ...sent, materials: [{name, unit, qty: 1}]};
}

/** The newest outputs came from a crew, and the newest of its requests are in the inbox. */
async function addCrewWork(books: Books): Promise<void> {
  const {db, connection} = books;
  // Each output's own id serves as its request id, and `records` lists the rows that the request
  // made: an output with three items and one write-off gets five entries.
  connection.execSync(`
    INSERT INTO _team_applied (request_id, records, reported_at, created_at, member_id, brigade)
    SELECT o.id,
      (SELECT json_group_array(json_object('entity', entity, 'id', id)) FROM (
        SELECT 'outputs' AS entity, o.id AS id
        UNION ALL SELECT 'output_items', id FROM output_items WHERE output_id = o.id
        UNION ALL SELECT 'writeoffs', id FROM writeoffs WHERE output_id = o.id)),
      o.created_at, o.created_at, '${CREW}', 'Электрики'
    FROM outputs o ORDER BY o.rowid DESC LIMIT ${JOURNAL_ROWS}`);
  const request = workRequest(books);
  const newest = db
    .select()
    .from(outputs)
    .orderBy(desc(outputs.created_at))
    .limit(INBOX_ROWS)
    .all();
  // The first 50 get ids of their own and wait. The other 4950 take the id of their output, the
  // same value that the insert above uses as `request_id`.
  await storeFeed(
    db,
    newest.map(({id, object_id, work_date: date}, n) => ({
      ...request,
      ...{object_id, date},
      ...(n < WAITING ? {id: uuid(n), status: 'pending'} : {id, status: 'applied'}),
    })),
  );
}

function timeReads(plain: Books, withCrews: Books): void {
  const reads = {
    'object card': ({db, house}: Books) => readObjectCard(db, house, new Date(NOW)),
    'feed of a month': ({db, house}: Books) => getObjectFeed(db, house, MONTH.from, MONTH.to),
  };
  for (const [name, read] of Object.entries(reads)) {
    let [without, within] = [Infinity, Infinity];
    // The two books take turns, so a slow spell of the machine is less likely to burden just one
    // of them.
    for (let round = 0; round < ROUNDS; round++) {
      without = Math.min(
        without,
        quickest(() => timed(() => read(plain))),
      );
      within = Math.min(
        within,
        quickest(() => timed(() => read(withCrews))),
      );
    }
    print(name, without, within, 2);
  }
}

async function timeAcceptance(books: Books): Promise<void> {
  const {db, house: object_id, cable: material_id} = books;
  const clock = fixedDeps(NOW);
  // The changed group keeps these ids apart from ids already in the books that have `-8000-`
  // there.
  const deps = {...clock, newId: () => clock.newId().replace('-8000-', '-9000-')};
  // A state row that is already there stays as it is.
  db.insert(teamState).values({id: 1}).onConflictDoNothing().run();
  openForTeam(db, object_id, deps);
  // Enough for all the rounds: 60 by hand and 60 accepted use one unit each, 120 in all.
  const items = [{material_id, qty: 100_000, price: 50_00}];
  createManualPurchase(db, {doc_date: TODAY, object_id, items}, deps);

  const request = workRequest(books);
  // The same works and material as in the request, so that both ways of saving enter equal work.
  const output = {
    object_id,
    work_date: TODAY,
    items: request.lines.map(({ref, qty}) => ({object_work_id: ref!, qty})),
    writeoffs: [{material_id, qty: 1}],
  };
  // Plays the server's part and answers at once. It spreads the common `request`, so the id asked
  // for has to be put in.
  const answer = (_: string, id: string) =>
    Promise.resolve<OwnerRequest>({...request, id, status: 'approved'});
  const context = {
    now: () => NOW,
    // Drawn from the same source as the ids of the outputs by hand, so the two don't clash.
    newId: () => deps.newId(),
    sha1: (bytes: Uint8Array) => Promise.resolve(sha1Sync(bytes)),
    saveFile: () => Promise.resolve(''),
  };

  let [byHand, accepted] = [Infinity, Infinity];
  // Nothing is undone between rounds, since acceptance is asynchronous and `saveTime` undoes only
  // synchronous work. Both sides meet the same growing books.
  for (let round = 0; round < SAVES; round++) {
    byHand = Math.min(
      byHand,
      timed(() => createOutput(db, output, deps)),
    );
    // A new id makes each round a new request, not a repeat of one already accepted.
    const sent = {...request, id: deps.newId()};
    const accept = () =>
      acceptRequest(db, {approve: answer, applied: answer}, SPACE, sent, context);
    accepted = Math.min(accepted, await timedWait(accept));
  }
  print('output: by hand, accepted', byHand, accepted, 3);
}

/** Times the owner's card, feed and acceptance after years of crews' requests. */
export async function ownerInbox(): Promise<void> {
  // Set before anything is read; it takes no database, so one call serves both books.
  setCrewInbox(storedInbox);
  const plain = contractorsBooks({yearsBefore: true});
  const withCrews = contractorsBooks({yearsBefore: true});
  await addCrewWork(withCrews);
  console.log('ms'.padEnd(32), '  no crews', 'with crews');
  timeReads(plain, withCrews);
  await timeAcceptance(withCrews);
}
