/*
 * Opens one screen after another and proves that each redraws by itself when the database changes
 * underneath it. The table gives each case an address, a write made past the screen, and a text to
 * look for; the shared body opens the address, finds the text absent, writes, settles and finds it
 * present. The cases share one set of filled books and nothing is undone between them, so
 * quantities and sums pile up. The last test checks the opposite for a form: its choices hold
 * still until the user returns to it.
 */
import {beforeAll, expect, it} from '@jest/globals';
import {screen} from '@testing-library/react-native';
import {appDb as db, seedDeps as deps} from '#/db/app-db';
import {setSetting} from '#/db/settings';
import {localDay} from '#/domain';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {enqueueJob} from '#/ledger/jobs/jobs';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {addObjectWork, listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMaterial} from '#/ledger/stock/materials';
import {writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {saveTemplate} from '#/reports/blanks/templates';
import {deleteDraft} from '#/reports/records/records';
import {shareObject} from '../team/shared-object';
import {ACT_MAPPING} from '../workbooks/act';
import {goBack, open, settle, startApp} from './app';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';

/**
 * Assigned only in beforeAll, while the table below is built as the module loads. That is why
 * addresses and writes are functions there: reading books.object directly in a row would fail on
 * undefined.
 */
let books: FilledBooks;

beforeAll(() => {
  books = fillBooks();
});

/**
 * A function, so the day is read at the moment of each write and not once at load.
 */
const today = () => localDay(deps.now());

/**
 * Takes whole roubles and stores hundredths: pay(1717) books 171700, which the money screen shows
 * as 1 717. The returned id lets the trash case delete the very payment it has just made.
 */
function pay(rubles: number): string {
  // The const assertion keeps kind and category as literal types, so the spread below still fits
  // what createCashOp accepts.
  const payment = {kind: 'in', category: 'customer_payment', op_date: today()} as const;
  return createCashOp(db, {...payment, object_id: books.object, amount: rubles * 100}, deps);
}

function buy(qty: number): void {
  const items = [{material_id: books.material, qty, price: 1300}];
  createManualPurchase(db, {doc_date: today(), items}, deps);
}

function work(qty: number): void {
  // The object must already have a line in its price list; with an empty list, line is undefined
  // and the next statement throws.
  const [line] = listObjectPrice(db, books.object);
  const items = [{object_work_id: line!.object_work_id, qty}];
  createOutput(db, {object_id: books.object, work_date: today(), items, writeoffs: []}, deps);
}

const newWork = (name: string) => createWorkType(db, {name, unit: 'м', default_price: 100}, deps);

function addNorm(): void {
  // The work type has to exist before the norm, which refers to it by id. Its name is also the
  // text that the norms case waits for.
  const norm = {work_type_id: newWork('Укладка'), material_id: books.material, qty_per_unit: 2};
  upsertNorm(db, norm, deps);
}

/**
 * Serves as the address of the object itself when called without a part, and with '/price' or
 * '/material' as that of its inner screens.
 */
const house = (part = '') => `/object/${books.object}${part}`;

/** Each write stands for the sync, the recognition or another screen. */
it.each<[string, () => string, () => unknown, string | RegExp]>([
  ['home', () => '/', () => createObject(db, {name: 'Беседка'}, deps), 'Беседка'],
  ['the objects', () => '/objects', () => createObject(db, {name: 'Баня'}, deps), 'Баня'],
  ['the output', () => '/output', () => work(1313), /: 1\s313 м/],
  [
    'the warehouse',
    () => '/warehouse',
    () => createMaterial(db, {name: 'Лоток', unit: 'м', is_consumable: false}, deps),
    'Лоток',
  ],
  [
    'the buy list',
    () => '/warehouse?view=buy',
    () => addBuyItem(db, {name: 'Перчатки', who: 'self'}, deps),
    /^Перчатки/,
  ],
  ['the menu', () => '/more', () => setSetting(db, 'profile_name', 'Фёдор', deps), 'Фёдор'],
  ['the margin', () => '/margin', () => work(1414), /выручка 821\s700\s₽/],
  ['the money', () => '/cash', () => pay(1717), /1\s717/],
  ['the history of the stock', () => '/stock-history', () => buy(1818), /1\s818 м/],
  ['the trash', () => '/trash', () => deleteCashOp(db, pay(1919), deps), /1\s919/],
  [
    'the queue',
    () => '/jobs',
    () => {
      // The job is only put in the queue, which is the state the case expects to read on the
      // screen.
      const context = {kind: 'voice_output', object_id: books.object, ctx: {}} as const;
      enqueueJob(db, {payload_uri: null, context}, deps);
    },
    'В очереди',
  ],
  ['the price list', () => '/settings/prices', () => newWork('Разметка'), 'Разметка'],
  ['the norms', () => '/settings/norms', addNorm, 'Укладка'],
  [
    'the blanks',
    () => '/settings/templates',
    () => {
      saveTemplate(db, {name: 'КС-2', source_file_uri: 'act.xlsx', mapping: ACT_MAPPING}, deps);
    },
    'КС-2',
  ],
  ['a material', () => `/material/${books.material}`, () => buy(2222), /2\s222 м/],
  ['an object', house, () => work(2323), /: 2\s323 м/],
  [
    'its prices',
    () => house('/price'),
    () => addObjectWork(db, books.object, {name: 'Сверление', unit: 'шт', price: 100}, deps),
    'Сверление',
  ],
  [
    'its material',
    () => house('/material'),
    () => {
      // The expected 2 439 is a total: 2424 written off here and 15 that the object's material
      // shows beyond it. A change to the filled books or to an earlier write-off moves this
      // number.
      const {object: object_id, material: material_id} = books;
      writeoffMaterial(db, {object_id, material_id, qty: 2424}, deps);
    },
    /2\s439 м/,
  ],
  [
    'its bills',
    () => `/report/${books.object}`,
    () => deleteDraft(db, books.report, deps),
    /^Отчётов пока нет/,
  ],
  [
    'an object of another owner',
    () => `/team/${books.space}/${books.sharedObject}`,
    () => shareObject(db, {name: 'Дом 2-й'}),
    'Дом 2-й',
  ],
])('%s shows what is written while it is open', async (_, address, write, text) => {
  // The order matters: the screen must be open before the write, or the test would prove only that
  // a fresh screen reads the database.
  await startApp();
  await open(address());
  // Guards against a false pass, since a text already on the screen would say nothing about the
  // write. For the same reason the cases use different quantities, such as 1313, 1414 and 2323.
  // The patterns use \s between digit groups because it also matches a no-break space.
  expect(screen.queryAllByText(text)).toEqual([]);
  write();
  await settle();
  // More than one match is fine, as a screen may show the same name or sum in several places.
  expect(screen.queryAllByText(text).length).toBeGreaterThan(0);
});

// The new object is not offered while the form stays open (0 radios). Going to the trash and back
// brings the form into view again, and then it is offered exactly once.
it('a form offers what it did, until the user comes back to it', async () => {
  const offered = () => screen.queryAllByRole('radio', {name: 'Гараж'}).length;
  await startApp();
  await open('/cash/new');
  createObject(db, {name: 'Гараж'}, deps);
  await settle();
  expect(offered()).toBe(0);
  await open('/trash');
  await goBack();
  expect(offered()).toBe(1);
});
