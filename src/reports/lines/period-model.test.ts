/*
 * Checks what a customer report reads from the books for a span of days: parties, work rows,
 * photos, supplied material and zones. Each test opens books of its own, records work or
 * write-offs through the ledger, and then asks getReportModel or periodZoneCount for March.
 * Records just outside the month, deleted ones and ones entered out of order stand beside the
 * wanted ones, so a filter or sort that slips shows up in a quantity or a list. The clock in deps
 * matters wherever order follows the moment of recording.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {teamInbox} from '#/db/schema/team';
import {setSetting} from '#/db/settings';
import {addToJournal} from '#/ledger/crews/origins';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {expectRefused} from '../../../tests/books/books';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {getReportModel, periodZoneCount} from './period-model';

const AT = '2026-04-05T09:00:00.000Z';

describe('the report of a month', () => {
  it('names the parties and needs no work', () => {
    const {db, deps, object} = openReportBooks();
    const site = object('Баня', {
      address: 'Лесная, 12',
      customer_name: 'Анна',
      foreman_phone: '+7 900',
    });
    setSetting(db, 'profile_name', 'ИП Смирнов', deps);
    // An intro of nothing but whitespace becomes null, while a real one loses its outer spaces and
    // keeps its inner line break.
    expect(getReportModel(db, site, MARCH, AT, ' \n ')).toEqual({
      performer: {name: 'ИП Смирнов', phone: null},
      customer: {name: 'Анна', phone: null},
      foreman: {name: '', phone: '+7 900'},
      object: {name: 'Баня', address: 'Лесная, 12'},
      period: MARCH,
      rows: [],
      total: 0,
      photos: [],
      intro: null,
      generated_at: AT,
      customer_materials: [],
    });
    expect(getReportModel(db, site, MARCH, AT, ' Итог:\nготово ').intro).toBe('Итог:\nготово');
    expectRefused(db, () => getReportModel(db, 'gone', MARCH, AT), 'Объект не найден');
  });

  it('lists work and photos by day, deleted works by name', () => {
    const {db, deps, site, priced, work} = openReportBooks();
    const [socket, lamp] = [priced('Розетка', 100), priced('Светильник', 200)];
    // One record may hold the same work twice: socket, lamp, socket gives two sockets in one row.
    const of = (...ids: string[]) => ({items: ids.map(id => ({object_work_id: id, qty: 1}))});
    // The latest day is recorded first, so the expected photo order can come only from sorting by
    // work date.
    work(lamp, 1, '2026-03-31', {photo_uris: ['last.jpg']});
    work(socket, 1, '2026-03-01', {...of(socket, lamp, socket), photo_uris: ['a.jpg', 'b.jpg']});
    work(socket, 8, '2026-02-28');
    work(socket, 8, '2026-04-01');
    deleteOutput(db, work(socket, 8, '2026-03-02', {photo_uris: ['deleted.jpg']}), deps);
    // The record stays but its items are deleted: it adds no quantity, yet its photo is still
    // listed.
    const bare = work(socket, 8, '2026-03-03', {photo_uris: ['bare.jpg']});
    db.run(sql`update output_items set deleted_at = created_at where output_id = ${bare}`);
    // Names must survive this, because the query joins work types without looking at their
    // deleted_at.
    db.run(sql`update work_types set deleted_at = created_at`);
    const {rows, photos, total} = getReportModel(db, site, MARCH, AT);
    expect(rows.map(({name, qty}) => [name, qty])).toEqual([
      ['Розетка', 2],
      ['Светильник', 2],
    ]);
    expect(photos).toEqual(['a.jpg', 'b.jpg', 'bare.jpg', 'last.jpg']);
    // Two sockets at 100 and two lamps at 200 make 600; any of the records of 8 would show here at
    // once.
    expect(total).toBe(600);
  });

  it('lists the rooms of a day as the crew sent them, in whichever order they were accepted', () => {
    const {db, deps, site, priced, work} = openReportBooks();
    const wall = priced('Шпаклёвка', 100);
    const accept = (room: string, sent: string) => {
      const id = work(wall, 1, '2026-03-04', {note: `Бригада «Юг»: ${room}`});
      const request = {request_id: deps.newId(), created_at: deps.now()};
      // The journal ties the output to the request of the crew, and the inbox row below holds in
      // its view when that was sent.
      addToJournal(db, request, [{entity: 'outputs', id}]);
      const view = JSON.stringify({created_at: `2026-03-04T${sent}:00.000Z`});
      const row = {...request, space: 's', member_id: 'm', kind: 'work', status: 'applied', view};
      db.insert(teamInbox)
        .values({...row, fetched_at: deps.now()})
        .run();
    };
    // Accepted as 3, 1, 2 but sent at 15:00, 09:00 and 12:00, so the sending time has to win over
    // the order of recording.
    accept('3 этаж', '15:00');
    accept('1 этаж', '09:00');
    accept('2 этаж', '12:00');
    const {rows} = getReportModel(db, site, MARCH, AT);
    expect(rows.map(({zone}) => zone)).toEqual(['1 этаж', '2 этаж', '3 этаж']);
  });

  it('names the material that the customer supplied, on its day', () => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks();
    const cable = material();
    buy(cable, 20, 0, site, {is_customer_supplied: true});
    // The quantities 1, 2, 4 and 8 add up differently in every combination, so a sum tells which
    // write-offs were counted.
    const use = (qty: number, for_date: string | null) =>
      createManualWriteoff(db, {material_id: cable, qty, object_id: site, for_date}, deps);
    const writeoffs = [{material_id: cable, qty: 1}];
    work(priced('Прокладка', 1), 1, '2026-03-31', {writeoffs});
    use(2, '2026-03-01');
    use(4, '2026-04-01');
    // With no for_date the day comes from the clock, and 22:30 UTC on 31 March is already 1 April
    // in local time: April gets 4 + 8 = 12, March 1 + 2 = 3.
    deps.at('2026-03-31T22:30:00.000Z');
    use(8, null);
    const supplied = (from: string, to: string) =>
      getReportModel(db, site, {from, to}, AT).customer_materials;
    expect(supplied('2026-03-01', '2026-03-31')).toEqual([{name: 'Кабель', unit: 'м', qty: 3}]);
    expect(supplied('2026-04-01', '2026-04-30')).toEqual([{name: 'Кабель', unit: 'м', qty: 12}]);
  });
});

test('zones are counted as the customer would, and split unless that is off', () => {
  const {db, site, priced, work} = openReportBooks();
  const socket = priced('Розетка', 100);
  // Case, a final dot and the crew's name don't make another zone. A bare crew name and an empty
  // note are no zone, so two are counted, though the rows also get one for work without a zone.
  const notes = ['Кухня', 'кухня.', 'Бригада «Север»: Кухня', 'Бригада', '', 'Зал'];
  for (const note of notes) work(socket, 1, '2026-03-10', {note});
  expect(periodZoneCount(db, site, MARCH)).toBe(2);
  expect(periodZoneCount(db, site, {from: '2026-04-01', to: '2026-04-05'})).toBe(0);
  const zones = (options?: {zones: boolean}) =>
    getReportModel(db, site, MARCH, AT, null, options).rows.map(row => row.zone);
  expect(zones()).toEqual(['Кухня', 'Зал', 'Без зоны']);
  expect(zones({zones: false})).toEqual([undefined]);
});

test('a corrected record keeps its place in the bill', () => {
  const {db, deps, site, priced, work} = openReportBooks();
  const socket = priced('Розетка', 100);
  const [bedroom] = ['Спальня', 'Зал'].map((note, hour) => {
    // Recorded at 10:00 and 11:00, which puts the bedroom first.
    deps.at(`2026-03-10T1${hour}:00:00.000Z`);
    return work(socket, 2, '2026-03-10', {note});
  });
  deps.at('2026-03-11T09:00:00.000Z');
  const {output, items} = getOutputForEdit(db, bedroom!)!;
  const corrected = items.map(item => ({...item, qty: 3}));
  // The correction comes a day later, but the order follows the first recording, so the bedroom
  // stays ahead of the hall with its new quantity.
  updateOutput(db, bedroom!, {...output, items: corrected, writeoffs: []}, deps);
  const {rows} = getReportModel(db, site, MARCH, AT);
  expect(rows.map(({zone, qty}) => [zone, qty])).toEqual([
    ['Спальня', 3],
    ['Зал', 2],
  ]);
});
