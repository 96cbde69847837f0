import {expect, test} from 'vitest';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {updateOutput} from '#/ledger/output/output-edits';
import {createOutput, listOutputs} from '#/ledger/output/outputs';
import {uuid} from '../../../../tests/server/team-replies';
import {openOwnerBooks} from '../../../../tests/team/owner-books';
import {idsOf} from './id-budget';
import {recordedBefore} from './recorded-before';

const KITCHEN = {note: 'кухня'};

test.each<[string, Partial<OwnerRequest>, Partial<OwnerRequest>, boolean]>([
  ['a day that comes again from an old phone', KITCHEN, KITCHEN, true],
  ['the room may be named only once', {}, KITCHEN, true],
  ['another room', KITCHEN, {note: 'спальня'}, false],
  ['another day', {}, {date: '2026-03-10'}, false],
  ['another crew', {}, {brigade: 'Маляры', member_id: uuid(77)}, false],
  ['a write-off', {}, {kind: 'writeoff', lines: []}, false],
])('asks about what is accepted already: %s', async (_, first, second, isAsked) => {
  const {db, work, apply} = openOwnerBooks();
  await apply(work(first));
  const recorded = recordedBefore(db, work({status: 'pending', ...second}));
  expect(recorded !== null).toBe(isAsked);
  if (recorded)
    expect(recorded.text).toMatch(/^9 марта · Бригада «Электрики».* · 900\s₽\nШтроба: 10\sм$/);
});

test('asks about what the owner has entered himself, and never about the record of the request', () => {
  const {db, deps, house, work} = openOwnerBooks();
  const request = work(KITCHEN);
  const items = work().lines.map(({ref, qty}) => ({object_work_id: ref!, qty}));
  const day = {object_id: house, work_date: '2026-03-09', items, writeoffs: [], note: 'Кухня'};
  const own = createOutput(db, day, deps);
  expect(recordedBefore(db, request)).toMatchObject({records: [own], total: 900_00});

  const {db: books, deps: clock, house: site, work: sent} = openOwnerBooks();
  const arrived = sent();
  const lines = arrived.lines.map(({ref, qty}) => ({object_work_id: ref!, qty}));
  const made = {...day, object_id: site, items: lines};
  const ids = idsOf({id: arrived.id, gen: 0});
  // As another device of the owner's books it.
  createOutput(books, made, {...clock, newId: () => ids.shift()!});
  expect(recordedBefore(books, arrived)).toBeNull();
  const [output] = listOutputs(books);
  updateOutput(books, output!.id, {...made, note: 'зал'}, clock);
  expect(recordedBefore(books, arrived)).toBeNull();
});
