/*
 * Checks the two opposite searches of the audit: workWithoutMaterial finds work whose norms ask
 * for material that nobody wrote off, and daysWithoutWork finds write-offs by hand on days that no
 * work explains. Each test opens its own books, enters norms, work and write-offs through the
 * ledger's functions, and then asks one or both searches. Dates carry most of the meaning, since
 * both look at neighbouring days before they report anything.
 */
import {expect, test} from 'vitest';
import type {MaterialTerms} from '#/ledger/crews/terms';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {upsertNorm} from '#/ledger/prices/norms';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {setVersions} from '#/sync/pass/versions';
import {openWorkBooks} from '../../../tests/books/work-books';
import {openOwnerBooks, storeFeed} from '../../../tests/team/owner-books';
import {daysWithoutWork, workWithoutMaterial} from './missing-material';

// On the terms "member" the crew brings its own material, so withCrewsMaterial takes the work out
// at the very end of the search. The other two leave the cable to the owner, and the work is
// reported.
test.each<[MaterialTerms, missing: number]>([
  ['compensate', 1],
  ['given_only', 1],
  ['member', 0],
])('misses the owner’s material in a crew’s work on the terms "%s": %i', async (terms, missing) => {
  const {db, deps, cable, work, apply} = openOwnerBooks();
  const work_type_id = listWorkTypes(db)[0]!.id;
  // The norm has to be in the books before the work is applied: a norm created later than the
  // output asks nothing of it.
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1}, deps);
  const request = work({material_terms: terms});
  await storeFeed(db, [request]);
  await apply(request);
  expect(workWithoutMaterial(db)).toHaveLength(missing);

  // Saving the record again as it was read, still with no write-offs, must not change the answer
  // on any of the terms.
  const {id} = listOutputs(db)[0]!;
  const {output, items} = getOutputForEdit(db, id)!;
  updateOutput(db, id, {...output, items, writeoffs: []}, deps);
  expect(workWithoutMaterial(db)).toHaveLength(missing);
});

test('asks for no forgotten work where a crew wrote its material off alone', async () => {
  const {db, deps, house, cable, writeoff, apply} = openOwnerBooks();
  await apply(writeoff());
  expect(daysWithoutWork(db)).toEqual([]);
  // Nothing but its origin should matter here: this write-off has no crew member behind it, so its
  // day is asked about, while the crew's own stays out of the list.
  const byHand = {material_id: cable, object_id: house, qty: 1, for_date: '2026-03-02'};
  createManualWriteoff(db, byHand, deps);
  expect(daysWithoutWork(db)).toEqual([{object_id: house, date: '2026-03-02'}]);
});

// The search looks for work one day after a write-off and up to seven days before it. From 14
// March it reaches the work of the 10th, four days back; from the 24th it gets no further than the
// 17th. In the last row the glue of the 10th already accounts for that work, so the glue of the
// 14th has none left to explain it.
test.each<[string, glued: string[], forgotten: string[]]>([
  ['at the end of its week', ['2026-03-14'], []],
  ['long after it', ['2026-03-24'], ['2026-03-24']],
  ['on its day, and once more', ['2026-03-10', '2026-03-14'], ['2026-03-14']],
])('asks for no forgotten work where its glue is written off %s: %j', (_, glued, forgotten) => {
  const {db, deps, object, material, priced, work} = openWorkBooks();
  const [site, glue] = [object(), material({name: 'Клей'})];
  work(site, priced(site));
  for (const for_date of glued)
    createManualWriteoff(db, {material_id: glue, object_id: site, qty: 1, for_date}, deps);
  expect(daysWithoutWork(db).map(({date}) => date)).toEqual(forgotten);
});

test('leaves the question to the device that the record was entered on', () => {
  const {db, deps, object, material, priced, work} = openWorkBooks();
  const site = object();
  const output = work(site, priced(site));
  const work_type_id = listWorkTypes(db)[0]!.id;
  const cable = material();
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1}, deps);
  const spend = (for_date: string) =>
    createManualWriteoff(db, {material_id: cable, object_id: site, qty: 1, for_date}, deps);
  const spent = spend('2026-02-02');
  // This one gets no version below, so its day must still be asked about after the other has
  // dropped out.
  spend('2026-02-05');
  expect(workWithoutMaterial(db)).toMatchObject([{id: output}]);
  expect(daysWithoutWork(db)).toMatchObject([{date: '2026-02-02'}, {date: '2026-02-05'}]);
  // With these versions enteredElsewhere counts the work and the first write-off as records of
  // another device, and each search skips them.
  const received = {revision: 2, base_revision: 1};
  setVersions(db, [
    {entity: 'outputs', id: output, ...received},
    {entity: 'writeoffs', id: spent, ...received},
  ]);
  expect(workWithoutMaterial(db)).toEqual([]);
  expect(daysWithoutWork(db)).toMatchObject([{date: '2026-02-05'}]);
});

// Both materials are measured in the same unit, so the name has to decide: another section of the
// cable can stand in for the one in the norm, a pipe can't.
test.each([
  ['another section of the cable', 'Кабель 3×2,5', 'м', 0],
  ['another material', 'Труба', 'м', 1],
])('misses no cable where %s was written off by hand for it', (_, name, unit, missing) => {
  const {db, deps, object, material, priced, work} = openWorkBooks();
  const site = object();
  work(site, priced(site));
  const norm = {work_type_id: listWorkTypes(db)[0]!.id, qty_per_unit: 1};
  upsertNorm(db, {...norm, material_id: material({name: 'Кабель 3×1,5'})}, deps);
  const used = {material_id: material({name, unit}), object_id: site, qty: 1};
  createManualWriteoff(db, {...used, for_date: '2026-03-10'}, deps);
  expect(workWithoutMaterial(db)).toHaveLength(missing);
});

// At 1.05 a unit the work of 2 and 3 March needs 52.5 each, 105 together, and that of the 5th
// needs 10.5. Taking 108 leaves 97.5 over, close enough to 105 to cover both days. Taking 11
// leaves 0.5. Taking 60 leaves 49.5, which would suit one day but is compared with the sum of
// both, so neither is covered.
test.each([
  ['about what all work till then needs', 108, ['2026-03-11']],
  ['what its own work needs', 11, ['2026-03-02', '2026-03-03', '2026-03-11']],
  ['what the work of one day more needs', 60, ['2026-03-02', '2026-03-03', '2026-03-11']],
])('misses no board for earlier work where a later record took %s: %d m²', (_, qty, missing) => {
  const {db, deps, object, material, priced, work} = openWorkBooks();
  const site = object();
  const [boarding, board] = [priced(site), material({name: 'Гипсокартон', unit: 'м²'})];
  const work_type_id = listWorkTypes(db)[0]!.id;
  upsertNorm(db, {work_type_id, material_id: board, qty_per_unit: 1.05}, deps);
  const done = (day: number, volume: number, taken = 0) => {
    const items = [{object_work_id: boarding, qty: volume}];
    const writeoffs = taken > 0 ? [{material_id: board, qty: taken}] : [];
    work(site, boarding, {work_date: `2026-03-${String(day).padStart(2, '0')}`, items, writeoffs});
  };
  done(2, 50);
  done(3, 50);
  done(5, 10, qty);
  // Work after the big write-off is missing its board in every row, since a record serves only
  // work up to its own date.
  done(11, 30);
  expect(workWithoutMaterial(db).map(({work_date}) => work_date)).toEqual(missing);
});
