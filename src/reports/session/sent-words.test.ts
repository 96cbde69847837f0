/*
 * Sends bills from test books, changes the books behind them, and checks which names, units, rooms
 * and quantities the bills then show. `openBill` sets up one device with works and materials,
 * `openRooms` a phone and a desk that exchange their data in `meet`. Bills are mostly read through
 * a newly opened desk, so what is compared comes from the database and not from a session left
 * open. The order matters throughout: a bill is sent first, then the books change, then both
 * devices meet before they are compared.
 */
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {setSetting} from '#/db/settings';
import {updateObject} from '#/ledger/objects/objects';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {renameWorkType} from '#/ledger/prices/work-types';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {renderReportHtml} from '#/reports/documents/report-page';
import {leaveOut} from '#/reports/editor/line-changes';
import {startLines} from '#/reports/lines/draft-lines';
import {storedForm} from '#/reports/lines/edited-lines';
import {changedReports} from '#/reports/lines/report-changes';
import {createReport} from '#/reports/records/records';
import {
  sendAndAccept,
  sendReport,
  unacceptReport,
  withdrawReport,
} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import {openSyncingBooks} from '../../../tests/sync/syncing-books';
import {openReportDesk} from './task-runner';
import {billedModel, reportPeriod} from './transitions';

const ADDRESS = {name: 'Дом', address: 'Лесная, 5', customer_name: 'Олег', customer_phone: null};

/** A bill of two rooms, with material of the contractor's and of the customer's own. */
function openBill() {
  const books = openReportBooks();
  const {db, deps, site, material, buy, priced, work} = books;
  updateObject(db, site, ADDRESS, deps);
  setSetting(db, 'profile_name', 'Иван', deps);
  const [socket, outlet] = ['Розетка', 'Розетка в стену'].map(name => priced(name, 350_00));
  // The id of this record is kept, since one of the changes below respells its room.
  const kitchen = work(socket!, 5, '2026-03-10', {note: 'Кухня'});
  work(socket!, 3, '2026-03-11', {note: 'Зал'});
  work(outlet!, 2, '2026-03-11', {note: 'Зал'});
  const writeOff = (material_id: string, qty: number) =>
    createManualWriteoff(db, {material_id, qty, object_id: site, for_date: '2026-03-10'}, deps);
  const [clip, clips, tile] = ['Клипса', 'Клипсы', 'Плитка'].map(name =>
    material({name, unit: 'шт'}),
  );
  for (const id of [clip!, clips!]) buy(id, 10, 20_00);
  // The tile costs nothing and is the customer's own, so it is written off like the clips but
  // makes no row among those billed.
  buy(tile!, 8, 0, site, {is_customer_supplied: true});
  writeOff(clip!, 4);
  writeOff(clips!, 3);
  writeOff(tile!, 8);
  // `priced` gives the id of a price line of the object, while renaming and joining works need the
  // id of the work type; the object's price list leads from one to the other.
  const workType = (priceLine: string) =>
    listObjectPrice(db, site).find(({object_work_id: id}) => id === priceLine)!.work_type_id;

  const id = createReport(db, site, period => startLines(db, site, period), deps);
  // Each call opens a new desk on the database, so `model` shows the books as they are at that
  // moment.
  const open = () => openReportDesk(db, {objectId: site, id}, deps, quietScreen()).session();
  const model = () => billedModel(open())!;
  const send = () => {
    const session = open();
    const period = reportPeriod(session, '2026-04-05')!;
    // The bill is accepted in the same step, so a test that wants it back as a draft has to take
    // the acceptance off first.
    sendAndAccept(db, id, {period, lines: storedForm(session), format: 'pdf'}, deps);
  };
  return {
    ...books,
    ...{id, kitchen, model, send},
    ...{socket: workType(socket!), outlet: workType(outlet!)},
    ...{clip: clip!, clips: clips!, tile: tile!},
  };
}

type Bill = ReturnType<typeof openBill>;

/**
 * Writes the whole card back with only the given values replaced, so a new name leaves the unit
 * alone and the other way round.
 */
const card = ({db, deps}: Bill, id: string, values: {name?: string; unit?: string}) =>
  updateMaterial(db, id, {...getMaterialOrThrow(db, id), ...values}, deps);

function inRoom(db: Database, outputId: string, note: string, deps: ServiceDeps): string {
  const {output, items, writeoffs} = getOutputForEdit(db, outputId)!;
  // Only the note, which is the room, differs from what was read; items and write-offs go back
  // unchanged. The id returned is the one to use for another correction of the same record.
  return updateOutput(db, outputId, {...output, note, items, writeoffs}, deps);
}

/**
 * Each case changes words in the books after the bill is out: a name, a unit, the spelling of a
 * room, or two entries made one.
 */
const CHANGES: [string, (bill: Bill) => void][] = [
  ['a work is renamed', ({db, deps, socket}) => renameWorkType(db, socket, 'Точка', deps)],
  ['a material is renamed', bill => card(bill, bill.clip, {name: 'Держатель'})],
  ['a material is counted in packs', bill => card(bill, bill.clips, {unit: 'уп'})],
  [
    'two works are joined',
    ({db, deps, socket, outlet}) => mergeWorkTypes(db, socket, outlet, deps),
  ],
  ['two materials are joined', ({db, deps, clip, clips}) => mergeMaterials(db, clip, clips, deps)],
  ['a room is spelled otherwise', ({db, deps, kitchen}) => inRoom(db, kitchen, 'кухня.', deps)],
];

test.each(CHANGES)('a sent bill reads as it went out when %s, and a draft follows', (_, change) => {
  const bill = openBill();
  const {db, deps, id, send, model} = bill;
  const read = () => renderReportHtml(model());
  send();
  // Taken before the change, as the page to compare with.
  const sent = read();
  change(bill);
  expect(read()).toBe(sent);
  // The order is fixed by `send`, which also accepted the bill: first the acceptance goes, then
  // the bill becomes a draft. As a draft it follows the books again, so its page has to differ
  // from the one sent.
  unacceptReport(db, id, deps);
  withdrawReport(db, id, deps);
  expect(read()).not.toBe(sent);
});

test('a bill of a single room names it', () => {
  const {db, deps, site, priced, work} = openReportBooks();
  work(priced('Розетка', 350_00), 5, '2026-03-10', {note: 'Кухня'});
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {session} = openReportDesk(db, {objectId: site, id}, deps, quietScreen());
  expect(renderReportHtml(billedModel(session())!)).toContain('Кухня');
});

test('a new version of a sent bill goes on with its words beside what has come', () => {
  const bill = openBill();
  const {db, deps, socket, send, model, priced, work} = bill;
  send();
  renameWorkType(db, socket, 'Точка', deps);
  // Together with the renaming above, this gives the books other words than the sent bill has,
  // while the new work below is entered in a room spelled with a small letter.
  card(bill, bill.clip, {unit: 'уп'});
  work(priced('Щит', 1_000_00), 1, '2026-03-12', {note: 'кухня'});
  send();
  // The sent lines keep «Розетка» and «шт», not «Точка» and «уп», and the new «Щит» joins the room
  // as it was first spelled. Materials belong to no room, so their rows start with a space.
  expect(model().rows.map(({zone, name, unit}) => [zone, name, unit].join(' '))).toEqual([
    ...['Кухня Розетка шт', 'Кухня Щит шт', 'Зал Розетка шт', 'Зал Розетка в стену шт'],
    ...[' Клипса шт', ' Клипсы шт'],
  ]);
});

test('a sent bill reads alike on both devices when one of them renames its work', async () => {
  const {db, deps, site, priced, work, sync, secondPhone} = await openSyncingBooks();
  for (const name of ['Розетка', 'Щит']) work(priced(name, 350_00), 4);
  const id = createReport(db, site, days => startLines(db, site, days), deps);
  const period = {from: '2026-03-10', to: '2026-04-05'};
  sendReport(db, id, {period, lines: startLines(db, site, period), format: 'pdf'}, deps);
  const desk = await secondPhone();
  // The phone goes first, so that the desk finds the sent bill when it syncs after it.
  await sync();
  await desk.sync();
  renameWorkType(db, listObjectPrice(db, site)[0]!.work_type_id, 'Точка', deps);
  await sync();
  await desk.sync();
  // Makes sure that the new name has reached the desk; without it the old name in the rows below
  // would prove nothing.
  expect(listObjectPrice(desk.db, site).map(({name}) => name)).toContain('Точка');
  for (const device of [{db, deps}, desk]) {
    const bill = openReportDesk(device.db, {objectId: site, id}, device.deps, quietScreen());
    const {rows} = billedModel(bill.session())!;
    expect(rows.map(({name, qty}) => [name, qty])).toEqual([
      ['Розетка', 4],
      ['Щит', 4],
    ]);
  }
});

/** A bill by rooms, on the phone and at the desk. */
async function openRooms(works: [note: string, qty: number][]) {
  const {db, deps, site, priced, work, sync, secondPhone, later} = await openSyncingBooks();
  const floor = priced('Плитка', 900_00);
  // All records are of one work on one day, so only the room and the quantity tell them apart.
  const record = (note: string, qty: number) => work(floor, qty, '2026-03-10', {note});
  const records = works.map(([note, qty]) => record(note, qty));
  const id = createReport(db, site, days => startLines(db, site, days), deps);
  const desk = await secondPhone();
  const devices = [{db, deps}, desk];
  const open = ({db, deps}: (typeof devices)[number]) =>
    openReportDesk(db, {objectId: site, id}, deps, quietScreen());
  // Reads both devices in the same way: the rows as "room quantity", and the reports that the
  // device itself finds changed.
  const standing = () =>
    devices.map(device => ({
      rooms: billedModel(open(device).session())!.rows.map(({zone, qty}) => [zone, qty].join(' ')),
      changes: changedReports(device.db, site),
    }));
  return {
    ...{db, deps, desk, record, records, open},
    // Takes session, lines and database from the given device, so a test can send from either.
    // That device must already have the report.
    send: (device: (typeof devices)[number]) => {
      const session = open(device).session();
      const period = reportPeriod(session, '2026-04-05')!;
      sendReport(device.db, id, {period, lines: storedForm(session), format: 'pdf'}, device.deps);
    },
    meet: async () => {
      // One round is not enough: what the desk hands over in the first reaches the phone only when
      // it syncs in the second.
      for (let i = 0; i < 2; i += 1) {
        await sync();
        await desk.sync();
      }
      later(60);
      // The desk takes over the phone's time after the step forward, so changes made on either
      // device after a meeting start from the same clock.
      desk.deps.at(deps.now());
    },
    /** Both without waiting for a new version. */
    expectOnBoth: (rooms: string[]) =>
      expect(standing()).toEqual([
        {rooms, changes: []},
        {rooms, changes: []},
      ]),
  };
}

test('a room that was wrong on a sent bill is put right on both devices', async () => {
  const {db, deps, desk, records, send, meet, expectOnBoth} = await openRooms([
    ['Прихожая', 10],
    ['Кухня', 4],
  ]);
  send({db, deps});
  await meet();
  expectOnBoth(['Прихожая 10', 'Кухня 4']);
  // Another room is more than another spelling: the sent bill shows it on both devices at once,
  // and no new version is asked for. Sending from the desk afterwards leaves the same rows.
  inRoom(db, records[0]!, 'Гостиная', deps);
  await meet();
  expectOnBoth(['Гостиная 10', 'Кухня 4']);
  send(desk);
  await meet();
  expectOnBoth(['Гостиная 10', 'Кухня 4']);
});

test('a room that was taken off a bill and then deleted takes no other off at the desk', async () => {
  // Four rooms have the same quantity of the same work, so a line matched by quantity alone could
  // be mistaken for its neighbour.
  const {db, deps, records, open, send, meet, expectOnBoth} = await openRooms([
    ...['Зал', 'Кабинет', 'Спальня', 'Детская'].map((room): [string, number] => [room, 12]),
    ['Кухня', 4],
  ]);
  const {session, tell, close} = open({db, deps});
  const lines = session().lines.map(line =>
    line.zone === 'Кабинет' ? leaveOut([line], line)[0]! : line,
  );
  tell({type: 'linesEdited', lines});
  // `send` opens a desk of its own on the database, so the line left out has to be stored before
  // it runs.
  close();
  send({db, deps});
  await meet();
  const left = ['Зал 12', 'Спальня 12', 'Детская 12', 'Кухня 4'];
  expectOnBoth(left);
  // This is the record of «Кабинет», which is off the bill already. Its deletion must change
  // nothing: the other three rooms with 12 stay.
  deleteOutput(db, records[1]!, deps);
  await meet();
  expectOnBoth(left);
});

test('a room that was taken off a bill stays off when both devices correct the names of rooms', async () => {
  const {db, deps, desk, records, open, send, meet, expectOnBoth} = await openRooms([
    ['Кухня', 20],
    ['Комната', 20],
  ]);
  const {session, tell, close} = open({db, deps});
  const lines = session().lines.map(line =>
    line.zone === 'Комната' ? leaveOut([line], line)[0]! : line,
  );
  tell({type: 'linesEdited', lines});
  close();
  send({db, deps});
  await meet();
  inRoom(db, records[1]!, 'Спальня', deps);
  // Both corrections are made before the devices meet, each on its own database and at its own
  // time. The room left out is now called «Спальня» and must stay off, while the other, with the
  // same 20, stays on under its new name.
  desk.deps.at('2026-04-05T11:00:00.000Z');
  inRoom(desk.db, records[0]!, 'Коридор', desk.deps);
  await meet();
  expectOnBoth(['Коридор 20']);
});

test('what is changed on an open bill stays with its room while that is corrected', async () => {
  const {db, deps, records, open, send} = await openRooms([
    ['Кухня', 20],
    ['Комната', 20],
  ]);
  send({db, deps});
  const {session, tell, reload} = open({db, deps});
  const lines = session().lines.map(line =>
    line.zone === 'Комната' ? leaveOut([line], line)[0]! : line,
  );
  // The bill is sent, so this edit stays unsaved in the open session while the records change
  // under it.
  tell({type: 'linesEdited', lines});
  const billed = () => session().lines.map(({zone, qty_billed: qty}) => [zone, qty].join(' '));
  const correct = (record: number, note: string, minute: number) => {
    deps.at(`2026-04-05T10:0${minute}:00.000Z`);
    // The next correction of this record has to start from the id that this one returned.
    records[record] = inRoom(db, records[record]!, note, deps);
  };
  correct(1, 'Спальня', 1);
  correct(0, 'Коридор', 2);
  reload();
  expect(billed()).toEqual(['Коридор 20', 'Спальня 0']);
  // The rooms now swap their names. The zero belongs to the second record, so it moves from
  // «Спальня» to «Коридор» with it; kept by name, it would land on the wrong room. The reload
  // comes after both corrections, when the two names differ again.
  correct(1, 'Коридор', 3);
  correct(0, 'Спальня', 4);
  reload();
  expect(billed()).toEqual(['Коридор 0', 'Спальня 20']);
});

test.each([
  ['by rooms', ['Спальня', 'Санузел'], ['Спальня 10', 'Санузел 10']],
  ['without rooms', [''], [' 10']],
])(
  'a bill %s reads as it went out once what came late is taken out, also on the other device',
  async (_, rooms, read) => {
    for (const isOther of [false, true]) {
      const {db, deps, desk, record, open, send, meet, expectOnBoth} = await openRooms(
        rooms.map(room => [room, 10]),
      );
      // The desk needs the report before it can send it in the second pass.
      await meet();
      send(isOther ? desk : {db, deps});
      await meet();
      record('Коридор', 6);
      // Opened after the late work was recorded, so the session already has a line for it that can
      // be left out.
      const {session, tell} = open({db, deps});
      const lines = session().lines.map(line =>
        line.zone === 'Коридор' ? leaveOut([line], line)[0]! : line,
      );
      tell({type: 'linesEdited', lines});
      // A sent report is not saved by itself, so the line left out reaches the other device only
      // after this.
      tell({type: 'editsKept'});
      await meet();
      expectOnBoth(read);
    }
  },
);
