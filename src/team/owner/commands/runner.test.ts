import {sql} from 'drizzle-orm';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {kopecks} from '#/domain';
import {createObject, getObject, renameObject} from '#/ledger/objects/objects';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {placeQty} from '#/ledger/stock/places';
import {cabinetFailures, cabinetSummary} from '#/team/owner/cabinet';
import {TOO_MUCH, everything, livePurchases} from '../../../../tests/books/books';
import {crewOwner, OWNER} from '../../../../tests/server/crew';
import type {Faults} from '../../../../tests/server/faults';
import {hosted} from '../../../../tests/server/hosted-phone';
import {testPhone} from '../../../../tests/server/phone';
import {JPEG} from '../../../../tests/server/pictures';
import {testStandIn} from '../../../../tests/server/stand-in';
import {column} from '../../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {commandDepsInMemory} from '../../../../tests/team/applying';
import {DAY, NOWHERE, openCabinetBooks} from '../../../../tests/team/cabinet-books';
import {commandRow, unreportedCommands} from './command-journal';
import {objectOf} from './object-of';
import {applyCabinetCommands, FK_MISSING, permanentReason} from './runner';

// Without void the hook would return the spy, which is a function, and vitest calls a function
// returned from beforeEach as its cleanup.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/**
 * Spread under the counts that a test expects, so that the others are checked to be zero as well.
 */
const NOTHING = {applied: 0, failed: 0, retry: 0};
const FILES = /files\//;
/**
 * Ends right after the 36 characters of the id, so neither the list nor the reports of an outcome
 * match it.
 */
const STATUS = /^GET .*commands\/[\da-f-]{36}$/;

/**
 * One owner with a phone and a computer at the same server. The house starts with 100 of the
 * cable, which the sums in the tests below rest on.
 */
async function withComputer() {
  const standIn = testStandIn();
  const owner = await crewOwner(standIn);
  const {db, deps, files, client, space} = owner;
  const house = owner.house.id;
  const material_id = owner.materials.cable;
  const computer = standIn.cabinet.letIn(OWNER);
  const commandDeps = commandDepsInMemory(deps, files, client.razu, space);
  return {
    ...{db, house, garage: owner.garage.id, computer, push: owner.push, faults: standIn.faults},
    /** Another device of the owner, with the same books. */
    secondPhone: async () => {
      // Synced before it is returned, so that both phones start from the same rows.
      const phone = await syncingPhone(standIn);
      await phone.sync();
      const {db: books, client: clients} = phone;
      const ownDeps = commandDepsInMemory(phone.deps, phone.files, clients.razu, space);
      return {...phone, run: () => applyCabinetCommands(books, clients.team, space, ownDeps)};
    },
    run: () => applyCabinetCommands(db, client.team, space, commandDeps),
    // Moves the clock relative to the present reading; a negative number takes it back.
    wait: (ms: number) => deps.at(new Date(commandDeps.nowMs() + ms).toISOString()),
    cable: () => placeQty(db, material_id, house).own,
    records: () => standIn.spaceRecords(space),
    useCable: (qty: number) => computer.leave('writeoff', {material_id, object_id: house, qty}),
    // Comes with an uploaded picture, so applying it needs a download. Tests use this to stop one
    // command while others go on.
    buyCable: (qty: number) =>
      computer.leave('purchase_create', {
        ...{object_id: house, doc_date: DAY, items: [{material_id, qty, price: 47_00}]},
        file_id: computer.upload(JPEG),
      }),
  };
}

test('each command gets its outcome at the server and its count on the card', async () => {
  const {db, house, computer, run, push, records, buyCable} = await withComputer();
  // The kind is an inherited name, yet the payload names the house, so the failure can be counted
  // on its card.
  const unknown = computer.leave('toString', {object_id: house});
  // A payload that is no object names no house. That is why the run counts two failures and the
  // card below only one.
  const malformed = computer.leave('writeoff', 7);
  const bought = buyCable(10);

  expect(await run()).toEqual({applied: 1, failed: 2, retry: 0});

  const reasons = [
    'Неизвестная команда кабинета: toString - обновите приложение на телефоне',
    'Команда кабинета не по формату',
  ];
  expect([unknown, malformed].map(id => computer.outcome(id))).toEqual(
    reasons.map(error => ({status: 'failed', error})),
  );
  const purchase = {entity: 'purchases', id: livePurchases(db)[0]!.id};
  expect(computer.outcome(bought)).toHaveProperty('records.0', purchase);
  expect(cabinetSummary(db, house)).toEqual({applied: 1, failed: 1});
  expect(cabinetFailures(db, house)).toMatchObject([{name: 'Изменение', reason: reasons[0]}]);
  await push();
  expect(records()).toContainEqual(expect.objectContaining(purchase));

  // Settled commands are neither applied nor noted again: the second run leaves the books exactly
  // the same.
  const settled = everything(db);
  expect(await run()).toEqual(NOTHING);
  expect(everything(db)).toEqual(settled);
});

test('a refused command is told with the record that it was about', async () => {
  const {db, house, run, useCable} = await withComputer();
  // A quantity of zero is refused. The payload names no record but the material, so the failure
  // points to that.
  useCable(0);
  expect(await run()).toEqual({...NOTHING, failed: 1});
  const [id] = column(db, `SELECT id FROM materials WHERE name = 'Кабель'`);
  const record = {entity: 'materials', id};
  expect(cabinetFailures(db, house)).toMatchObject([{name: 'Списание материала', record}]);
});

test('a server without commands is no failure, a broken list is one', async () => {
  const {faults, run} = await withComputer();
  // The missing route gives a skipped run, while the broken list below makes the run reject.
  faults.answer(/to-apply$/, 404);
  expect(await run()).toEqual({...NOTHING, skipped: 'no-route'});
  faults.answer(/to-apply$/, 200, {commands: [{id: 'x'}]});
  await expect(run()).rejects.toThrow();
});

test('a command waits ever longer for its file, and later ones overtake it', async () => {
  const {db, faults, run, wait, cable, buyCable, useCable} = await withComputer();
  const waiting = buyCable(10);
  useCable(1);
  // Infinity keeps the fault for every request until the faults are cleared.
  faults.answer(FILES, 404, '', Infinity);
  expect(await run()).toEqual({...NOTHING, applied: 1, retry: 1});
  expect(commandRow(db, waiting)?.error).toMatch(/^Вложение с ПК не скачалось: ./);

  // The pause doubles from half a minute and stays at 30 minutes. The first run above was attempt
  // 1, so before each wait ends the count is still before + 1.
  for (const [before, minutes] of [0.5, 1, 2, 4, 8, 16, 30, 30].entries()) {
    // A millisecond short of the pause the command must not be tried, so the attempts don't grow.
    wait(minutes * 60_000 - 1);
    expect(await run()).toEqual({...NOTHING, retry: 1});
    expect(commandRow(db, waiting)?.attempts).toBe(before + 1);
    wait(1);
    // The faults go before the last try, which succeeds and leaves the attempts at 8.
    if (before === 7) faults.clear();
    await run();
  }
  expect(commandRow(db, waiting)).toMatchObject({status: 'applied', error: null, attempts: 8});
  // 100 + 10 bought - 1 used.
  expect(cable()).toBe(109);
});

test('a command that failed while the clock was years ahead is not put off for years', async () => {
  const {faults, run, wait, buyCable} = await withComputer();
  buyCable(10);
  const years = 4 * 365 * 86_400_000;
  // The failure is noted at a time four years ahead. Once the clock is back, that time lies in the
  // future and must not count as a pause still running.
  wait(years);
  faults.answer(FILES, 404);
  expect(await run()).toEqual({...NOTHING, retry: 1});
  wait(-years);
  expect(await run()).toEqual({...NOTHING, applied: 1});
});

test('a command that is withdrawn while an earlier one is applied stays out for good', async () => {
  const {db, computer, faults, run, cable, buyCable, useCable} = await withComputer();
  buyCable(10);
  const withdrawn = useCable(1);
  // Stops the run inside the first command, so the second is withdrawn after it was listed and
  // before its turn.
  const held = faults.hold(FILES);
  const counts = run();
  await held.arrived;
  computer.cancel(withdrawn);
  held.release();

  expect(await counts).toEqual({...NOTHING, applied: 1, cancelled: 1});
  expect(commandRow(db, withdrawn)).toMatchObject({status: 'skipped', error: 'cancelled'});
  // Even if the server lists the command again, its entry in the journal keeps it out.
  faults.answer(/to-apply$/, 200, {commands: [{id: withdrawn, kind: 'writeoff'}]});
  expect(await run()).toEqual(NOTHING);
  // Only the purchase counted: 100 + 10.
  expect(cable()).toBe(110);
});

test('without its status a command waits, unless the server has no such route', async () => {
  const {db, faults, run, useCable} = await withComputer();
  const id = useCable(1);
  // A failed status leaves no trace in the journal; a 404 below means that there is nothing to
  // ask, and the command is applied.
  faults.answer(STATUS, 500);
  expect(await run()).toEqual({...NOTHING, retry: 1});
  expect(commandRow(db, id)).toBeUndefined();
  faults.answer(STATUS, 404);
  expect(await run()).toEqual({...NOTHING, applied: 1});
});

/** Two prices for one work, the later one 110 ₽. */
async function withTwoPrices() {
  const books = await withComputer();
  const {db, house, computer} = books;
  const [work_type_id] = column(db, 'SELECT id FROM work_types ORDER BY name DESC');
  // Left in this order, so 110_00 has to be the price in the end.
  const ids = [100_00, 110_00].map(price =>
    computer.leave('work_type_price', {work_type_id, price}),
  );
  return {
    ...books,
    outcomes: () => ids.map(id => computer.outcome(id).status),
    price: () =>
      listObjectPrice(db, house).find(line => line.work_type_id === work_type_id)!.default_price,
  };
}

test.each<[string, (faults: Faults) => void]>([
  ['the line broke', faults => faults.dropRequest(STATUS)],
  ['the server was busy', faults => faults.answer(STATUS, 429)],
  ['the server failed', faults => faults.answer(STATUS, 500)],
  ['the answer made no sense', faults => faults.answer(STATUS, 200, {})],
])('of two prices the later one stands, though %s at the first', async (_, trouble) => {
  const {faults, run, price} = await withTwoPrices();
  trouble(faults);
  // Both wait, though only the first met trouble. Were the second applied now, the first would
  // overwrite it with 100_00 on the next run.
  expect(await run()).toEqual({...NOTHING, retry: 2});
  expect(await run()).toEqual({...NOTHING, applied: 2});
  expect(price()).toBe(110_00);
});

test('commands whose status never comes are applied in the end, in their order', async () => {
  const {faults, run, price} = await withTwoPrices();
  faults.answer(STATUS, 500, '', Infinity);
  // The limit is in tries and not in time: the clock stands still, six runs put both off, and the
  // seventh applies them without a status.
  for (let tries = 0; tries < 6; tries++) expect(await run()).toEqual({...NOTHING, retry: 2});
  expect(await run()).toEqual({...NOTHING, applied: 2});
  expect(price()).toBe(110_00);
});

test('a command that the phone can never write holds back the others for half an hour', async () => {
  const {db, run, wait, outcomes, price} = await withTwoPrices();
  // Fires on 10000 alone, which is the first price of 100_00, so the second could be written at
  // any time.
  db.run(sql`CREATE TEMP TRIGGER broken BEFORE UPDATE ON work_types WHEN NEW.default_price = 10000
    BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`);
  // The pauses add up to 31.5 minutes. Until they are over the first command holds back the
  // second; after that it is failed for good, and the second goes through.
  for (const minutes of [0.5, 1, 2, 4, 8, 16]) {
    expect(await run()).toEqual({...NOTHING, retry: 2});
    wait(minutes * 60_000 - 1);
    expect(await run()).toEqual({...NOTHING, retry: 2});
    wait(1);
  }
  expect(await run()).toEqual({...NOTHING, applied: 1, failed: 1});
  expect([outcomes(), price()]).toEqual([['failed', 'applied'], 110_00]);
});

test('what follows a command that another phone has just carried out waits for its books', async () => {
  const {computer, faults, run, useCable, cable} = await withComputer();
  const [taken, next] = [useCable(1), useCable(2)];
  // The status says that the first is done elsewhere, but this phone doesn't have its rows yet.
  // Judging the second against such books would be too early.
  faults.answer(STATUS, 200, {id: taken, status: 'applied'});
  expect(await run()).toEqual({...NOTHING, retry: 2});
  expect(computer.outcome(next).status).toBe('pending');
  expect(await run()).toEqual({...NOTHING, applied: 1});
  // 100 - 2: this phone never carried out the first command itself.
  expect(cable()).toBe(98);
});

test('an outcome is still reported when the server no longer lists the command', async () => {
  const {computer, faults, run, useCable} = await withComputer();
  const id = useCable(1);
  // The command is applied here, but the report of it fails.
  faults.answer(/applied$/, 500);
  await run();
  computer.cancel(id);
  // Sending the late report adds nothing to the counts.
  expect(await run()).toEqual(NOTHING);
  expect(computer.outcome(id).status).toBe('applied');
});

// The names follow the order of the requests in a run, and the index says how many of them pass
// before the cut.
test.each(
  ['the list', 'a status', 'the file', 'applied', 'another status', 'failed'].map(
    (name, call) => [name, call] as const,
  ),
)('a run that is cut at %s loses no command and applies none twice', async (_, call) => {
  const {db, house, computer, faults, run, wait, cable, buyCable} = await withComputer();
  const cuts = [
    () => faults.dropRequest(/^/, Infinity),
    () => faults.answer(/^/, 500),
    () => faults.loseAnswer(/^/),
  ];
  for (const [before, cut] of cuts.entries()) {
    // A purchase with a file, which is applied, and a rename without a name, which is refused.
    // Together they make the run go through all six requests.
    const ids = [buyCable(10), computer.leave('object_rename', {object_id: house})];
    // Lets the first requests through, so that the fault set by cut meets the one under test.
    faults.add(/^/, (request, pass) => pass(request), call);
    cut();
    // A cut at the list may reject the whole run, while later ones are counted, so either end is
    // accepted here.
    await run().catch(() => {});

    faults.clear();
    // Half a minute is the pause after a first failure, so the next run may try again.
    wait(30_000);
    await run();

    expect(ids.map(id => computer.outcome(id).status)).toEqual(['applied', 'failed']);
    // Each round adds one purchase of 10: 110, 120, 130. A lost command would give less, a
    // repeated one more.
    expect(cable()).toBe(110 + 10 * before);
    expect(unreportedCommands(db)).toEqual([]);
  }
});

/**
 * The name of a table can't be a bound parameter, hence raw SQL. The trigger refuses only inserts.
 */
const refuseWrites = (table: string) =>
  sql.raw(`CREATE TEMP TRIGGER broken BEFORE INSERT ON ${table}
    BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`);
const MEND = sql`DROP TRIGGER broken`;

// The last item holds the stock and the status at the end: 99 if the command was carried out after
// all, 100 if it was withdrawn.
test.each([
  ['waits', false, [99, 'applied']],
  ['is withdrawn', true, [100, 'cancelled']],
])(
  'an app that dies at the journal agrees with the server on a command that %s',
  async (_, isWithdrawn, end) => {
    const {db, computer, run, cable, useCable} = await withComputer();
    const id = useCable(1);
    db.run(refuseWrites('_team_commands'));
    // The run rejects instead of counting a retry, as the journal itself can't be written.
    await expect(run()).rejects.toThrow();
    if (isWithdrawn) computer.cancel(id);

    db.run(MEND);
    await run();
    expect([cable(), computer.outcome(id).status]).toEqual(end);
  },
);

test('a command whose outcome never reached the server moves stock once, though two phones carry it out', async () => {
  const {db, house, garage, computer, faults, run, push, secondPhone} = await withComputer();
  const second = await secondPhone();
  const [material_id] = column(db, `SELECT id FROM materials WHERE name = 'Кабель'`);
  const moved = {material_id, from_object_id: house, to_object_id: garage, move_date: DAY};
  computer.leave('stock_move', {...moved, qty: 4});
  // The first phone's report is lost, so the server still offers the command to the second phone.
  faults.dropRequest(/applied$/);
  for (const carryOut of [run, () => second.run()]) {
    expect(await carryOut()).toEqual({...NOTHING, applied: 1});
  }
  // The first phone sends its rows, the second takes them in and sends its own, and the last push
  // lets the first see those. Only then do both books hold both versions.
  await push();
  await second.sync(true);
  await push();
  for (const books of [db, second.db]) {
    // Had the two moves been added up, the places would hold 92 and 8.
    expect([house, garage].map(place => placeQty(books, material_id!, place).own)).toEqual([96, 4]);
  }
});

test('what one phone has refused and another carried out is no failure on either', async () => {
  const {db, house, computer, faults, run, secondPhone} = await withComputer();
  const second = await secondPhone();
  const fields = {name: 'Дача'};
  computer.leave('object_edit', {object_id: house, fields, expected: {name: 'Дом'}});
  // The new name is in the first phone's books only. There the expected "Дом" no longer matches,
  // while on the second phone it still does.
  renameObject(db, house, 'Коттедж', second.deps);
  faults.dropRequest(/failed$/);
  expect(await run()).toEqual({...NOTHING, failed: 1});
  expect(cabinetFailures(db, house)).toHaveLength(1);
  expect(await second.run()).toEqual({...NOTHING, applied: 1});
  // On this run the first phone learns that the command was carried out elsewhere, and takes back
  // its failure.
  await run();
  expect(cabinetFailures(db, house)).toEqual([]);
});

test('trouble of the database undoes the command, and is noted without its SQL', async () => {
  const {db, house, computer, run} = await withComputer();
  const id = computer.leave('object_rename', {object_id: house, name: 'Дача'});
  // The trouble comes at a write that goes with the command, so the rename must be undone together
  // with it. It counts as a retry and not as a refusal.
  db.run(refuseWrites('_team_applied'));
  expect(await run()).toEqual({...NOTHING, retry: 1});
  expect(commandRow(db, id)?.error).toMatch(/^не удалось записать данные/);
  expect(getObject(db, house)?.name).toBe('Дом');
});

test('a missing row and a sum beyond all measure will not pass', () => {
  const {db} = openCabinetBooks();
  // If nothing is thrown, the result of the action comes back, and it matches neither reason.
  function reasonOf(action: () => unknown) {
    try {
      return action();
    } catch (error) {
      return permanentReason(error);
    }
  }
  expect(reasonOf(() => db.run(sql`UPDATE outputs SET object_id = ${NOWHERE}`))).toBe(FK_MISSING);
  // 1e16 is above the largest integer that a number holds exactly, about 9.007e15.
  expect(reasonOf(() => kopecks(1e16))).toBe(TOO_MUCH);
});

test('a command counts for the object that it names, or that its record lies on', () => {
  const {db, house, line, ids} = openCabinetBooks();
  // The third item is the object expected. A null object_id falls through to the expected values;
  // a row in the books outweighs them, as in cash_op_delete. An edited move counts for where it
  // was, and for its new place only when the expected values name none.
  const cases: [string, unknown, string | null][] = [
    ['writeoff_edit', {object_id: 'new', expected: {object_id: 'old'}}, 'new'],
    ['writeoff_edit', {object_id: null, expected: {object_id: 'old'}}, 'old'],
    ['object_work_price', {object_work_id: line}, house],
    ['object_work_price', {object_work_id: NOWHERE}, null],
    ['cash_op_delete', {cash_op_id: ids.cashOp, expected: {object_id: 'old'}}, house],
    ['output_edit', {output_id: ids.output}, house],
    ['stock_move', {from_object_id: 'from', to_object_id: 'to'}, 'to'],
    ['stock_move', {from_object_id: 'from', to_object_id: null}, 'from'],
    ['stock_move_edit', {to_object_id: 'to', expected: {from_object_id: 'old'}}, 'old'],
    ['stock_move_edit', {to_object_id: 'to', expected: 1}, 'to'],
    ['constructor', [], null],
    ['stock_move', null, null],
  ];
  // Rebuilds the whole triples, so that a mismatch shows the kind and payload it belongs to.
  const counted = cases.map(([kind, payload]) => [kind, payload, objectOf(db, {kind, payload})]);
  expect(counted).toEqual(cases);
});

test("a new phone judges no command before it has the server's rows", async () => {
  const standIn = testStandIn();
  const {house} = await crewOwner(standIn);
  const computer = standIn.cabinet.letIn(OWNER);
  const command = computer.leave('object_status', {object_id: house.id, status: 'done'});
  const phone = await testPhone(standIn);
  createObject(phone.db, {name: 'Баня'}, phone.deps);
  await phone.signIn(OWNER);
  // The phone is signed in but can't get the server's rows, so the house is still unknown to it.
  standIn.faults.dropRequest(/changes$/, Infinity);
  const {passes, identity} = hosted(phone);
  await vi.waitUntil(identity.getSnapshot);

  await passes.refreshTeamNow();
  // Still pending: judged now, the command would be refused for good over an object that merely
  // hasn't arrived.
  expect(computer.outcome(command)).toEqual({status: 'pending'});

  standIn.faults.clear();
  // Asks for another try now that the rows can come; the same command is then applied to the
  // house.
  passes.requestTeamRetry();
  await passes.refreshTeamNow();
  expect(computer.outcome(command).status).toBe('applied');
  expect(getObject(phone.db, house.id)?.status).toBe('done');
});
