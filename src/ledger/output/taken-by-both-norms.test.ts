/*
 * Checks how a double write-off comes to light once two cards for one material are merged: the
 * audit, the insights and the report checks stay silent before the merge, speak together after it,
 * and fall silent again when the record is saved with freshly drafted write-offs. The books come
 * from openTwice, whose said reruns the three checks at each call, so it can be compared before
 * and after a change.
 */
import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {localDay} from '#/domain';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {collectInsights} from '#/notify/insights';
import {reportChecks} from '#/reports/screen/data-checks';
import {openWorkBooks} from '../../../tests/books/work-books';
import {draftWriteoffs} from './norm-material';
import {asSaved, getOutputForEdit, updateOutput} from './output-edits';

/** Ten metres took 10.5 m of pipe by one norm, and some by that of a second card for the same pipe. */
function openTwice(second = 11) {
  const books = openWorkBooks();
  const {db, deps, object, material, buy, workType, priced, work} = books;
  const site = object();
  const [pipe, other] = ['Труба ППР 20 мм', 'Труба PPR 20'].map(name => material({name}));
  for (const id of [pipe!, other!]) buy(id, 50, 80_00, site);
  const work_type_id = workType();
  upsertNorm(db, {work_type_id, material_id: pipe!, qty_per_unit: 1.05}, deps);
  upsertNorm(db, {work_type_id, material_id: other!, qty_per_unit: 1.1}, deps);
  const line = priced(site, 450_00, work_type_id);
  const today = localDay(deps.now());
  // Ten metres at 1.05 ask for 10.5, and at 1.1 for the default 11, so before the merge each card
  // holds just what its own norm wants.
  const writeoffs = [
    {material_id: pipe!, qty: 10.5},
    {material_id: other!, qty: second},
  ];
  const id = work(site, line, {
    work_date: today,
    items: [{object_work_id: line, qty: 10}],
    writeoffs,
  });
  const isIt = (text: string) => text.includes('оба списания');
  const said = () => [
    auditFindings(db)
      .flatMap(({detail}) => detail)
      .filter(isIt),
    collectInsights(db, new Date(deps.now()))
      .map(({hint}) => hint)
      .filter(isIt),
    reportChecks(db, site, {from: today, to: today}, today).filter(isIt),
  ];
  return {...books, site, id, pipe: pipe!, other: other!, said};
}

test('what a record took by the norms of two cards is asked about once they are one', () => {
  const {db, deps, id, pipe, other, said, at, site} = openTwice();
  expect(said()).toEqual([[], [], []]);
  mergeMaterials(db, pipe, other, deps);
  for (const texts of said()) {
    expect(texts).toEqual([
      expect.stringMatching(/оба списания: 10,5\sм и 11\sм\. Если ушло только 10,5\sм, /),
    ]);
  }
  const saved = asSaved(getOutputForEdit(db, id)!);
  updateOutput(db, id, {...saved, writeoffs: draftWriteoffs(db, saved.items)}, deps);
  expect(said()).toEqual([[], [], []]);
  // Each card brought 50 m to the site, so 100 − 10.5 = 89.5 is left; with both write-offs still
  // standing it would be 78.5.
  expect(at(pipe, site)[0]).toBe(89.5);
  expect(listNorms(db)).toHaveLength(1);
});

test('a little of the other card, which was typed besides, is no second pipe', () => {
  // Beside the 10.5 m of the norm, 2 m is too far off to count as the same pipe again.
  const {db, deps, pipe, other, said} = openTwice(2);
  mergeMaterials(db, pipe, other, deps);
  expect(said()).toEqual([[], [], []]);
});
