/*
 * Checks the merging of two kinds of work, from the price lists of objects to norms, drafts,
 * dictations and recorded output. Most tests start from `openTwins`, change its books, merge, and
 * often restore the whole trash afterwards, because deleted records must follow the merge too. Two
 * rules run through them: an object ends up with one line for the work, and sums already recorded
 * are not worked out again at another price.
 */
import {isNull} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {outputItems} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {deleteOutput} from '#/ledger/output/output-edits';
import {applyPriceChanges} from '#/ledger/prices/default-prices';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {
  applyObjectPriceChanges,
  listObjectPrice,
  listRemovedObjectWorks,
  listRestorableObjectWorks,
  removeObjectWork,
  restoreObjectWork,
} from '#/ledger/prices/object-price-list';
import {createWorkType, listWorkTypes} from '#/ledger/prices/work-types';
import {forgetSuccessors} from '#/ledger/successors';
import {deleteMaterial, deleteObject, deleteWorkType} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {openDictation} from '#/recognition/voice/dictation';
import {expectRefused} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {mergeWorkTypes} from './merge-works';

/** A house that has both works in its price list. */
function openTwins() {
  const books = openWorkBooks();
  const {db, deps, object, workType, priced} = books;
  // The names differ only in the case of the first letter. `keep` and `drop` are the works, `kept`
  // and `dropped` their lines on the house, at 300 and 200 ₽.
  const [keep, drop] = [workType('Штроба'), workType('штроба')];
  const house = object();
  const [kept, dropped] = [priced(house, 30_000, keep), priced(house, 20_000, drop)];
  return {
    ...books,
    ...{keep, drop, house, kept, dropped},
    merge: () => mergeWorkTypes(db, keep, drop, deps),
    prices: (id: string) => listObjectPrice(db, id).map(line => [line.work_type_id, line.price]),
    emptyTrash: () => {
      // The rows are read before the first restore, so changes to the trash during the loop don't
      // disturb it. They go back last one first.
      const lines = db.select().from(trash).all().reverse();
      for (const {id} of lines) restoreFromTrash(db, id, deps);
    },
  };
}

describe('two works become one', () => {
  it('with one line on an object, and every sum as it was recorded', () => {
    const {db, deps, keep, house, kept, dropped, work, merge, prices, emptyTrash} = openTwins();
    work(house, kept);
    work(house, dropped);
    // This output is in the trash during the merge and comes back only afterwards, so it shows
    // whether deleted records are moved as well.
    deleteOutput(db, work(house, dropped), deps);
    merge();
    emptyTrash();
    expect(prices(house)).toEqual([[keep, 30_000]]);
    expect(db.select().from(outputItems).where(isNull(outputItems.deleted_at)).all()).toMatchObject(
      [30_000, 20_000, 20_000].map(amount => ({object_work_id: kept, amount})),
    );
    // 30 000 + 20 000 + 20 000. The three records now hang on the kept line, but pricing them anew
    // at its 30 000 would wrongly give 90 000.
    expect(getObjectFinance(db, house).earned).toBe(70_000);
    expect(listWorkTypes(db)).toMatchObject([{id: keep, name: 'Штроба'}]);
  });

  it('at its own price where only the twin was listed', () => {
    const {db, deps, object, priced, keep, drop, merge, prices} = openTwins();
    const [garage, shed] = [object('Гараж'), object('Сарай')];
    priced(garage, 15_000, drop);
    // The shed's line for the kept work is removed before the merge, so it must not win: the
    // twin's live line at 17 000 gives the price. The garage never had a line for the kept work
    // and stays at 15 000.
    removeObjectWork(db, priced(shed, 30_000, keep), deps);
    priced(shed, 17_000, drop);
    merge();
    expect([prices(garage), prices(shed)]).toEqual([[[keep, 15_000]], [[keep, 17_000]]]);
  });

  it.each(['emptied by the merge', 'removed before it'])(
    'and a line %s does not come back beside the kept one',
    how => {
      const {db, deps, keep, house, dropped, merge} = openTwins();
      // The line is either still live, and the merge itself takes it away, or already gone. In
      // both cases it is listed as removed but not offered for return, since the kept line holds
      // its place.
      if (how === 'removed before it') removeObjectWork(db, dropped, deps);
      merge();
      expect(listRemovedObjectWorks(db, house)).toMatchObject([{work_type_id: keep}]);
      expect(listRestorableObjectWorks(db, house)).toEqual([]);
      const bringBack = () => restoreObjectWork(db, dropped, deps);
      expectRefused(db, bringBack, 'Эта работа уже есть в прайсе объекта');
    },
  );

  it('and of two lines removed before it, one can come back, also with the work', () => {
    const {db, deps, keep, house, kept, dropped, merge, prices, emptyTrash} = openTwins();
    for (const line of [kept, dropped]) removeObjectWork(db, line, deps);
    merge();
    // Neither line is live after the merge, so the work could come back, but offering both would
    // allow two lines for one work.
    const [line, ...others] = listRestorableObjectWorks(db, house);
    expect(others).toEqual([]);
    // All of it at one moment: the lines carry the very time of the work's deletion.
    deleteWorkType(db, keep, deps);
    emptyTrash();
    // Restoring everything must also bring back just one line. The refusal below tries the one
    // that was not offered.
    expect(prices(house)).toHaveLength(1);
    expectRefused(
      db,
      () => restoreObjectWork(db, line!.object_work_id === kept ? dropped : kept, deps),
      'Эта работа уже есть в прайсе объекта',
    );
  });

  it('and a deleted work comes back with the one of its lines that is put back', () => {
    const {db, deps, keep, house, dropped, merge, prices} = openTwins();
    merge();
    // A later time sets the deletion of the work apart from the merge, unlike in the test before,
    // where both have the same time.
    deps.at('2026-03-11T09:00:00.000Z');
    deleteWorkType(db, keep, deps);
    // Putting a line back brings its deleted work with it. The line chosen is the twin's, so its
    // 20 000 holds and the kept line stays away, although it went only with the work.
    restoreObjectWork(db, dropped, deps);
    expect(prices(house)).toEqual([[keep, 20_000]]);
  });

  it('also for the norms of a material in the trash', () => {
    const {db, deps, material, keep, drop, merge, emptyTrash} = openTwins();
    const [disc, plaster] = [material({name: 'Диск'}), material({name: 'Штукатурка'})];
    for (const [work_type_id, material_id, qty_per_unit] of [
      [keep, disc, 1],
      [drop, disc, 2],
      [drop, plaster, 3],
    ] as const) {
      upsertNorm(db, {work_type_id, material_id, qty_per_unit}, deps);
    }
    // The materials go to the trash before the merge and their norms with them. After the merge
    // and the restore, the disc must still have one norm, the kept 1, and the plaster the 3 that
    // came from the twin.
    for (const id of [disc, plaster]) deleteMaterial(db, id, deps);
    deps.at('2026-03-11T09:00:00.000Z');
    merge();
    emptyTrash();
    expect(listNorms(db)).toMatchObject([
      {work_type_id: keep, material_id: disc, qty_per_unit: 1},
      {work_type_id: keep, material_id: plaster, qty_per_unit: 3},
    ]);
  });

  it('also on objects in the trash, which come back with one line', () => {
    const books = openTwins();
    const {db, deps, object, priced, keep, drop, house, dropped, work, prices} = books;
    const garage = object('Гараж');
    priced(garage, 15_000, drop);
    deleteOutput(db, work(house, dropped), deps);
    for (const id of [house, garage]) deleteObject(db, id, deps);
    books.merge();
    books.emptyTrash();
    expect([prices(house), prices(garage)]).toEqual([[[keep, 30_000]], [[keep, 15_000]]]);
    // The output was recorded on the twin's line and deleted before its object was. It comes back
    // at its own 20 000, although the house now lists the work at 30 000.
    expect(getObjectFinance(db, house).earned).toBe(20_000);
  });

  // Volumes are kept as typed text. An absent or blank one gives way to the twin's, even to a
  // half-typed `2,`. Two numbers are added, with comma or point, and the sum is free of
  // floating-point residue. If one of the two can't be read as a number, the kept line's text
  // stays.
  it.each<[kept: string | undefined, dropped: string, joined: string]>([
    [undefined, '2,5', '2,5'],
    [' ', '2,', '2,'],
    ['0,1', '0.2', '0,3'],
    ['4', 'два', '4'],
    ['пять', '2', 'пять'],
  ])('with the volumes of unfinished work: %s and %s make %s', (typed, twin, joined) => {
    const {db, deps, house, kept, dropped, merge} = openTwins();
    // An undefined volume leaves the kept line out of the draft, while a single space is still
    // truthy and goes in, so the two cases really differ.
    const qty = {...(typed && {[kept]: typed}), [dropped]: twin};
    const empty = {date: null, note: '', wo: {}, woOff: {}, woSwap: {}, extraWo: [], photos: []};
    saveManualDraft(db, house, {...empty, qty}, deps);
    merge();
    expect(readManualDraft(db, house)?.qty).toEqual({[kept]: joined});
  });

  it('also in what was understood of a recording before', () => {
    const {db, deps, house, kept, dropped, merge} = openTwins();
    const context = {kind: 'voice_output', object_id: house, ctx: {}} as const;
    const job = enqueueJob(db, {payload_uri: null, context}, deps);
    const worked = {
      work_name: 'штробил',
      work_match: dropped,
      qty: 2,
      unit: 'м',
      spoken_price: null,
    };
    const items = [{...worked, price: 20_000, amount: 40_000, confidence: 1}];
    const heard = {transcript: '', items, writeoffs: [], warnings: []};
    takeJob(db, job, 0);
    settleJob(db, job, {status: 'done', result_json: JSON.stringify(heard)});
    merge();
    // The recording was understood at 20 000, but no price was spoken, so the opened form shows
    // the kept line's 300 ₽ and not the twin's 200.
    expect(openDictation(db, job)?.start.items).toMatchObject([{work_match: kept, price: '300'}]);
  });

  // `forgetSuccessors` drops what the running app remembers of merges, as its end would. The
  // second case thus shows that the way from the old work to the kept one can be found without
  // that memory.
  it.each([
    ['before', () => {}],
    ['before the app was ended', forgetSuccessors],
  ])('also for prices that were dictated %s', (_, end) => {
    const {db, deps, keep, drop, house, merge, prices} = openTwins();
    // Still names the dropped work, as prices dictated before the merge do. Applied afterwards,
    // they have to reach the kept work, both on the object and in the general price list.
    const said = {work_type_id: drop, name: 'штроба', unit: 'м' as const, price: 45_000};
    merge();
    end();
    applyObjectPriceChanges(db, house, [said], {}, deps);
    expect(prices(house)).toEqual([[keep, 45_000]]);
    applyPriceChanges(db, [said], deps);
    expect(listWorkTypes(db)).toMatchObject([{id: keep, default_price: 45_000}]);
  });

  it('with one norm for a material, the kept one', () => {
    const {db, deps, material, keep, drop, merge} = openTwins();
    const [disc, plaster] = [material({name: 'Диск'}), material({name: 'Штукатурка'})];
    const norm = (work_type_id: string, material_id: string, qty_per_unit: number) =>
      upsertNorm(db, {work_type_id, material_id, qty_per_unit}, deps);
    // For the disc the kept norm of 1 wins over 2 and they are not added; the plaster's 3 has no
    // rival and moves over.
    norm(keep, disc, 1);
    norm(drop, disc, 2);
    norm(drop, plaster, 3);
    merge();
    expect(listNorms(db)).toMatchObject([
      {work_type_id: keep, material_id: disc, qty_per_unit: 1},
      {work_type_id: keep, material_id: plaster, qty_per_unit: 3},
    ]);
  });
});

it('refuses to merge a work with itself, with one of another unit, and a second time', () => {
  const {db, deps, keep, merge} = openTwins();
  // The same name with another unit: a likeness of names is not enough, because volumes in metres
  // and in pieces can't be added up.
  const piece = createWorkType(db, {name: 'Штроба', unit: 'шт', default_price: 0}, deps);
  const mergeWith = (drop: string) => () => mergeWorkTypes(db, keep, drop, deps);
  expectRefused(db, mergeWith(keep), 'Нечего объединять');
  expectRefused(db, mergeWith(piece), 'Разные единицы: м и шт - объединять нельзя');
  merge();
  // The first merge has closed the twin, so the same call now fails on a work that is no longer
  // live.
  expectRefused(db, merge, 'Работа уже удалена или объединена');
});
