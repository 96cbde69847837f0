/*
 * Two devices change the same record apart from each other, then sync, and the tests read what
 * settledNote tells of it. An act takes a device, its deeds and the hour they are done at, so the
 * hours decide whose change is the later. The order of the syncs decides who learns of the clash:
 * a device can tell of it only after a sync that follows the other's sending. Most checks then
 * compare the text and the screen that the note opens.
 */
import {expect, test} from 'vitest';
import {updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {hideWorkType} from '#/ledger/trash/deletion';
import {putAwaySettled} from '#/sync/pass/rivals/settled-clashes';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Act} from '../../../../tests/sync/three-devices';
import {DAY, DONE, openDevices} from '../../../../tests/sync/three-devices';
import {settledNote} from './settled-note';

// The later change stands: 4 m over 2 m, and 400 over 350, told as 4 ₽ and 3,50 ₽ because money is
// kept in hundredths. The report is the exception, as its deletion gives way to the rewriting
// although it came an hour later.
test.each<[Act, Act, name: string, text: string, pathname: string | undefined]>([
  [
    'corrects the output to 2 m',
    'corrects the output to 4 m',
    'Выработка · 10.03.2026 · Дом',
    'Сумма: сейчас 12 ₽, отменено 6 ₽; количество: сейчас 4, отменено 2; материал: сейчас Труба 4 м, отменено Труба 2 м.',
    '/output/new',
  ],
  [
    'corrects the output to 2 m',
    'deletes the output',
    'Выработка · 10.03.2026 · Дом',
    'Запись удалена и лежит в корзине.',
    '/trash',
  ],
  [
    'asks 350',
    'asks 400',
    'Цена · Розетка · Дом',
    'Цена: сейчас 4 ₽, отменено 3,50 ₽.',
    '/object/[id]/price',
  ],
  [
    'rewrites the report',
    'deletes the report',
    'Отчёт · 01.03.2026 - 31.03.2026 · Дом',
    'Запись осталась, удаление отменено.',
    '/report/[objectId]/[id]',
  ],
])(
  'the phone %s, an hour later the desk %s: «%s»',
  async (onPhone, onDesk, name, text, pathname) => {
    const {devices, act} = await openDevices();
    act('phone', [onPhone], 0);
    act('desk', [onDesk], 1);
    // The phone goes first, so that its change is already on the server when the desk syncs and
    // meets it.
    for (const device of ['phone', 'desk']) await devices[device]!.sync();
    const {db, deps} = devices.desk!;
    const note = settledNote(db, deps)!;
    // The texts hold non-breaking spaces, which are turned into plain ones so that the rows can be
    // typed as usual.
    expect({name: note.name, text: note.text.replaceAll('\u00a0', ' ')}).toEqual({name, text});
    expect(note.opening?.pathname).toBe(pathname);
    // With its only clash put away, the desk has nothing more to tell.
    putAwaySettled(db, note.id);
    expect(settledNote(db, deps)).toBeNull();
  },
);

// The same clashes told on the device that had sent first. A payment deleted on the desk does not
// lie in the phone's trash, so that note opens nothing and its pathname is undefined, while the
// deleted output does lie there.
test.each<[Act, Act, text: string, pathname: string | undefined]>([
  [
    'corrects the output to 2 m',
    'deletes the output',
    'Запись удалена и лежит в корзине.',
    '/trash',
  ],
  ['corrects the payment to 2000', 'deletes the payment', 'Запись удалена.', undefined],
  [
    'deletes the payment',
    'corrects the payment to 2000',
    'Запись осталась, удаление отменено.',
    '/cash/new',
  ],
  [
    'corrects the payment to 2000',
    'corrects the payment to 3000',
    'Сумма: сейчас 30 ₽, отменено 20 ₽.',
    '/cash/new',
  ],
])(
  'the phone %s and sends it, and then hears that the desk %s without a network: «%s»',
  async (onPhone, onDesk, text, pathname) => {
    const {devices, act} = await openDevices();
    act('phone', [onPhone], 0);
    act('desk', [onDesk], 1);
    // The phone needs a second sync: its first one ends before the desk has sent anything.
    for (const device of ['phone', 'desk', 'phone']) await devices[device]!.sync();
    const {db, deps} = devices.phone!;
    const note = settledNote(db, deps)!;
    expect(note.text.replaceAll('\u00a0', ' ')).toBe(text);
    expect(note.opening?.pathname).toBe(pathname);
  },
);

// The note is worked out from the books when it is asked for, so a third act after the clash
// changes it. In the last row 400 had won, but the desk asks 350 again: 3,50 ₽ is told as what
// stands now, and 4 ₽ as what was cancelled.
test.each<[Act, Act, Act, text: string, pathname: string | undefined]>([
  [
    'corrects the payment to 2000',
    'corrects the payment to 3000',
    'deletes the payment',
    'Запись удалена и лежит в корзине.',
    '/trash',
  ],
  [
    'corrects the output to 2 m',
    'deletes the output',
    'brings back what it deleted last',
    'Запись осталась, удаление отменено.',
    '/output/new',
  ],
  ['asks 350', 'asks 400', 'asks 350', 'Цена: сейчас 3,50 ₽, отменено 4 ₽.', '/object/[id]/price'],
])(
  'the phone %s, the desk %s, and later %s: «%s»',
  async (onPhone, onDesk, after, text, pathname) => {
    const {devices, act} = await openDevices();
    act('phone', [onPhone], 0);
    act('desk', [onDesk], 1);
    for (const device of ['phone', 'desk']) await devices[device]!.sync();
    // No sync follows, so the note has to take this act from the desk's own books.
    act('desk', [after], 2);
    const {db, deps} = devices.desk!;
    const note = settledNote(db, deps)!;
    expect(note.text.replaceAll('\u00a0', ' ')).toBe(text);
    expect(note.opening?.pathname).toBe(pathname);
  },
);

test('a record that can be brought back no more is not said to lie in the trash', async () => {
  const {devices, act} = await openDevices();
  act('phone', ['corrects the output to 2 m'], 0);
  act('desk', ['deletes the output'], 1);
  for (const device of ['phone', 'desk']) await devices[device]!.sync();
  // No deed, only time: 31 * 24 = 744 hours, or 31 days. The note reads the clock from deps, and
  // by then the trash no longer offers the record.
  act('desk', [], 31 * 24);
  const {db, deps} = devices.desk!;
  expect(settledNote(db, deps)).toMatchObject({text: 'Запись удалена.', opening: null});
});

test('two equal versions of a bill are nothing to tell', async () => {
  const {devices, act} = await openDevices();
  act('phone', ['rewrites the report'], 0);
  act('desk', ['rewrites the report'], 1);
  // The phone comes twice so that it also receives the desk's equal version; neither side may find
  // a difference.
  for (const name of ['phone', 'desk', 'phone']) {
    expect(await devices[name]!.sync()).toMatchObject(DONE);
    const {db, deps} = devices[name]!;
    expect(settledNote(db, deps)).toBeNull();
  }
  // A deletion made after the sync is no clash, and must not call up a note for the versions that
  // agreed.
  act('desk', ['deletes the report'], 2);
  const {db, deps} = devices.desk!;
  expect(settledNote(db, deps)).toBeNull();
});

test('who has taken his deletion back himself is not told that it was cancelled', async () => {
  const {devices, act} = await openDevices();
  // Both deeds come before the phone's first sync, and the desk makes its correction without
  // having heard of either.
  act('phone', ['deletes the payment', 'brings back what it deleted last'], 0);
  await devices.phone!.sync();
  act('desk', ['corrects the payment to 3000'], 1);
  for (const name of ['desk', 'phone']) expect(await devices[name]!.sync()).toMatchObject(DONE);
  const {db, deps} = devices.phone!;
  expect(settledNote(db, deps)).toBeNull();
});

test('of several works those are named that were done otherwise, each at its price', async () => {
  const books = await openSyncingBooks();
  // Prices are in hundredths: 600_00 is 600 ₽ for a square metre.
  const [plaster, paint, tiles] = [
    books.priced('Штукатурка стен', 600_00, 'м²'),
    books.priced('Покраска стен', 380_00, 'м²'),
    books.priced('Укладка плитки', 1500_00, 'м²'),
  ];
  // Who takes a work out of his price list goes on with it where he has it.
  const [listed] = objectWorksByIds(books.db, [paint]);
  // The paint work is hidden from the price list before the output is written, yet the note must
  // still name it with its unit and price.
  hideWorkType(books.db, listed!.work_type_id, books.deps);
  // Only the painting varies in quantity and price; the plaster stays at 12 throughout, so it must
  // not turn up in the note.
  const items = (painted: number, price = 380_00) => [
    {object_work_id: plaster, qty: 12, price: 600_00},
    {object_work_id: paint, qty: painted, price},
  ];
  const {site: object_id} = books;
  const done = {object_id, work_date: DAY, items: items(14), writeoffs: []};
  const output = createOutput(books.db, done, books.deps);
  const desk = await books.secondPhone();
  for (const device of [books, desk]) await device.sync();
  desk.deps.at('2026-05-04T10:00:00.000Z');
  const tiled = {object_work_id: tiles, qty: 2, price: 1500_00};
  updateOutput(desk.db, output, {...done, items: [...items(16, 410_00), tiled]}, desk.deps);
  books.deps.at('2026-05-04T15:00:00.000Z');
  updateOutput(books.db, output, {...done, items: items(15)}, books.deps);
  // The desk sends first, the books meet its version, and the desk's second sync brings it the
  // outcome.
  for (const device of [desk, books, desk]) expect(await device.sync()).toMatchObject(DONE);
  for (const {db, deps} of [books, desk]) {
    // The later version stands: 12 * 600 + 15 * 380 = 12 900. The one that gave way came to 12 *
    // 600 + 16 * 410 + 2 * 1500 = 16 760. Tiles are in that one alone, so they are told as 0 now,
    // without a price.
    expect(settledNote(db, deps)?.text.replaceAll('\u00a0', ' ')).toBe(
      'Сумма: сейчас 12 900 ₽, отменено 16 760 ₽; ' +
        'работы: сейчас Покраска стен 15 м² по 380 ₽, Укладка плитки 0 м², ' +
        'отменено Покраска стен 16 м² по 410 ₽, Укладка плитки 2 м² по 1 500 ₽.',
    );
  }
});
