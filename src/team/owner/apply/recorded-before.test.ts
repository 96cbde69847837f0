/*
 * Checks how a request from a crew is compared with what the books hold. workSent or purchaseSent
 * turns it into the entry it would become, then recordedBefore or boughtBefore looks for a match,
 * leaving out rows under the request's own ids. Two small helpers chain these steps and pass on
 * the null of a request that would book nothing. The last test hands the same kind of entry to the
 * price check instead.
 */
import {expect, test} from 'vitest';
import {pricesPaid, slipDoubts} from '#/assistant/audit/audited-purchases';
import type {Database} from '#/db/database';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {updateOutput} from '#/ledger/output/output-edits';
import {createOutput, listOutputs} from '#/ledger/output/outputs';
import {listMaterials} from '#/ledger/stock/materials';
import {uuid} from '../../../../tests/server/team-replies';
import {itemLine, openOwnerBooks} from '../../../../tests/team/owner-books';
import {idsOf} from './id-budget';
import {boughtBefore, purchaseSent, recordedBefore, workSent} from './recorded-before';

const KITCHEN = {note: 'кухня'};
const PAINTERS = {brigade: 'Маляры', member_id: uuid(77)};
/**
 * Null has two causes: workSent gives it for whatever is not a work, as for the write-off below,
 * and recordedBefore gives it where nothing matches.
 */
const recorded = (db: Database, request: OwnerRequest) => {
  const sent = workSent(db, request);
  return sent && recordedBefore(db, request, sent);
};

test.each<[string, Partial<OwnerRequest>, Partial<OwnerRequest>, boolean]>([
  ['a day that comes again from an old phone', KITCHEN, KITCHEN, true],
  ['the room may be named only once', {}, KITCHEN, true],
  ['another room', KITCHEN, {note: 'спальня'}, false],
  ['another day', {}, {date: '2026-03-10'}, false],
  ['another crew', {}, PAINTERS, false],
  ['another crew in the same room', KITCHEN, {...KITCHEN, ...PAINTERS}, true],
  ['a write-off', {}, {kind: 'writeoff', lines: []}, false],
])('asks about what is accepted already: %s', async (_, first, second, isAsked) => {
  const {db, work, apply} = openOwnerBooks();
  await apply(work(first));
  // The second request needs an id of its own: under the id of the first, the record would be left
  // out and nothing found.
  const found = recorded(db, work({status: 'pending', ...second}));
  expect(found !== null).toBe(isAsked);
  // The \s also matches a no-break space between a number and its unit.
  if (found)
    expect(found.text).toMatch(/^9 марта · Бригада «Электрики».* · 900\s₽\nШтроба: 10\sм$/);
});

test('asks about what the owner has entered himself, and never about the record of the request', () => {
  const {db, deps, house, work} = openOwnerBooks();
  const request = work(KITCHEN);
  const items = work().lines.map(({ref, qty}) => ({object_work_id: ref!, qty}));
  const day = {object_id: house, work_date: '2026-03-09', items, writeoffs: [], note: 'Кухня'};
  const own = createOutput(db, day, deps);
  // The request was never applied, so the match can only be the owner's output. 10 m for 900_00
  // kopecks is 90_00 a metre, and the room matches though one side writes it with a capital.
  expect(recorded(db, request)).toMatchObject({records: [own], total: 900_00});

  const {db: books, deps: clock, house: site, work: sent} = openOwnerBooks();
  const arrived = sent();
  const lines = arrived.lines.map(({ref, qty}) => ({object_work_id: ref!, qty}));
  // Keeps the day and the room from above. The request names no room, which would still match, so
  // only the ids can keep this output out.
  const made = {...day, object_id: site, items: lines};
  const ids = idsOf({id: arrived.id, gen: 0});
  // As another device of the owner's books it.
  createOutput(books, made, {...clock, newId: () => ids.shift()!});
  expect(recorded(books, arrived)).toBeNull();
  const [output] = listOutputs(books);
  // The edit runs with the plain deps, not with the request's list of ids, and the output must
  // still count as the request's own.
  updateOutput(books, output!.id, {...made, note: 'зал'}, clock);
  expect(recorded(books, arrived)).toBeNull();
});

const PAPER = {photo_uris: ['a']};
const before = (db: Database, request: OwnerRequest) => {
  const sent = purchaseSent(db, request);
  return sent && boughtBefore(db, request, sent);
};
const SENT_PAPER = {files: [{id: uuid(7), mime: 'image/jpeg', size: 1}]};

test.each<[string, Partial<PurchaseInput>, Partial<OwnerRequest>, string | undefined]>([
  ['whose paper he has photographed', PAPER, SENT_PAPER, 'receipt'],
  ['which he has told roughly', {doc_date: '2026-03-08'}, SENT_PAPER, 'told'],
  ['whose paper he has photographed, without one', PAPER, {}, 'similar'],
  ['whose shop only he has named', {supplier: 'Леруа Мерлен'}, {}, 'similar'],
  ['from another shop', {supplier: 'Леруа Мерлен'}, {note: 'Петрович'}, undefined],
  ['of another day', {...PAPER, doc_date: '2026-03-08'}, SENT_PAPER, undefined],
  ['that stays out of his books', PAPER, {...SENT_PAPER, material_terms: 'member'}, undefined],
])('the owner is asked about a crew’s purchase %s', (_, own, sent, what) => {
  const {db, purchase, buy, cable, house} = openOwnerBooks();
  // 10 at 60_00 make 600_00. `own` is spread last, so that a row of the table can move the day.
  buy(cable, 10, 60_00, house, {doc_date: '2026-03-09', ...own});
  const request = purchase({material_terms: 'compensate', ...sent});
  // No match is null, which `?.` turns into the table's undefined. The terms 'member' end there as
  // well, because purchaseSent builds no entry for a purchase that stays out of the books.
  expect(before(db, request)?.what).toBe(what);
});

test('a crew’s purchase is not asked about for its own record', async () => {
  const {db, purchase, apply} = openOwnerBooks();
  const request = purchase(SENT_PAPER);
  await apply(request);
  expect(before(db, request)).toBeNull();
  // The same paper under another request id does match, so the null above is due to the ids that
  // were left out.
  expect(before(db, purchase(SENT_PAPER))?.what).toBe('receipt');
});

test('a price that the crew has mistyped stands out against what the owner paid', () => {
  const {db, purchase, material, buy} = openOwnerBooks();
  const putty = {name: 'Шпаклёвка', unit: 'кг'};
  buy(material(putty), 39, 40_00, null);
  const typed = (price: number) => {
    const {items} = purchaseSent(db, purchase({lines: [itemLine({...putty, price})]}))!;
    return slipDoubts(items, listMaterials(db), null, pricesPaid(db));
  };
  // 42_00 is 5% above the 40_00 that was paid; 420_00 is 10.5 times as much.
  expect(typed(42_00)).toEqual([]);
  expect(typed(420_00)).toHaveLength(1);
});
