/*
 * Checks the list of unfinished outputs against a real set of books: which drafts get into it, in
 * what order, how their works are counted and summed, and on which object they wait. Each test
 * opens books of its own through openDrafts, then saves typed drafts or plants recognised jobs and
 * reads the result back with outputDraftPool. The clock of the books stands still until `deps.at`
 * moves it, and the order and labels expected below rest on that.
 */
import {eq, sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {llmJobs} from '#/db/schema/records';
import type {JobContext} from '#/ledger/jobs/jobs';
import {enqueueJob, getJob, saveJobDraft} from '#/ledger/jobs/jobs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {openBooks} from '../../../tests/books/books';
import type {OutputDraftEntry} from './draft-pool';
import {discardOutputDraft, draftSavedLabel, draftWorksLine, outputDraftPool} from './draft-pool';
import type {ManualOutputDraft} from './output-drafts';
import {EMPTY_DRAFT, saveManualDraft} from './output-drafts';

const onObject = (object_id: string) => ({kind: 'voice_output', object_id, ctx: {}}) as const;

function openDrafts() {
  const books = openBooks();
  const {db, deps, object} = books;
  const site = object();
  return {
    ...books,
    site,
    // Goes into the price list of `site`, whatever object the draft is for. The second argument is
    // the name of the work, not an object.
    line: (price: number, name = `Работа за ${price}`) =>
      addObjectWork(db, site, {name, unit: 'шт', price}, deps),
    save: (objectId: string, draft: Partial<ManualOutputDraft>) =>
      saveManualDraft(db, objectId, {...EMPTY_DRAFT, ...draft}, deps),
    /** Dictated work that the server has recognised. */
    dictated: (
      items: {qty: number; price: number; work_match?: string}[],
      context: JobContext = onObject(site),
    ) => {
      // No recogniser runs here: the job is queued and then marked done with a ready result,
      // because by default the pool reads only jobs that are done. The result has to pass the
      // schema, or the draft would count no works.
      const id = enqueueJob(db, {payload_uri: 'file:///voice.m4a', context}, deps);
      // With no `work_match` the price of the item itself counts. `amount` may stay 0, since the
      // sum is worked out from quantity and price.
      const recognised = items.map(item => ({
        work_name: 'Розетка',
        work_match: null,
        unit: 'шт',
        amount: 0,
        confidence: 1,
        spoken_price: null,
        ...item,
      }));
      const result = {transcript: '', items: recognised, writeoffs: [], warnings: []};
      db.update(llmJobs)
        .set({status: 'done', result_json: JSON.stringify(result)})
        .where(eq(llmJobs.id, id))
        .run();
      return id;
    },
  };
}

describe('unfinished work', () => {
  it('stands in one pool, the newest first', () => {
    const {db, deps, site, object, line, save, dictated} = openDrafts();
    const done = object('Готов', {status: 'done'});
    const gone = object('Удалён', {deleted_at: deps.now()});
    // The id serves as the name, which keeps the three works apart in the one list of `site`. So
    // only the draft of `site` finds its price, 2 × 1000 = 2000.
    for (const id of [site, done, gone]) save(id, {qty: {[line(1000, id)]: '2'}});
    // Makes the dictated work newer than the typed drafts, which share one time and are ordered by
    // key, the greater first.
    deps.at('2026-03-10T10:07:00.000Z');
    const voice = dictated([{qty: 2, price: 500}], onObject(done));
    // This one and the next two must stay out: a deleted object, a job of a team, and a job of
    // another kind.
    dictated([], onObject(gone));
    dictated([], {...onObject(site), team: {space: 'space', object_id: 'owner'}});
    dictated([], {...onObject(site), kind: 'voice_receipt'});
    const pool = outputDraftPool(db);
    expect(pool).toEqual([
      {
        kind: 'voice',
        key: `voice:${voice}`,
        objectId: done,
        objectName: 'Готов',
        at: '2026-03-10T10:07:00.000Z',
        label: '10.03 13:07',
        day: '2026-03-10',
        works: 1,
        total: 1000,
        jobId: voice,
        started: false,
      },
      {
        kind: 'manual',
        key: `manual:${done}`,
        objectId: done,
        objectName: 'Готов',
        at: '2026-03-10T09:00:00.000Z',
        label: '10.03 12:00',
        day: null,
        works: 1,
        // The price list of this object lacks the work.
        total: null,
      },
      {
        kind: 'manual',
        key: `manual:${site}`,
        objectId: site,
        objectName: 'Дом',
        at: '2026-03-10T09:00:00.000Z',
        label: '10.03 12:00',
        day: null,
        works: 1,
        total: 2000,
      },
    ]);
    expect(outputDraftPool(db, site)).toEqual([pool[2]]);
    expect(outputDraftPool(db, done)).toEqual([pool[0], pool[1]]);
  });

  it('begun by hand, comes to the sum of its works, when every one has a quantity and a price', () => {
    const {db, site, line, save} = openDrafts();
    const [cheap, dear] = [line(1000), line(2000)];
    const summary = (qty: Record<string, string>) => {
      save(site, {qty, note: 'кухня'});
      const [{works, total}] = outputDraftPool(db) as [OutputDraftEntry];
      return {works, total};
    };
    // 2 × 1000 and 1.5 × 2000 make 5000; the decimal comma is read as typed.
    expect(summary({[cheap]: '2', [dear]: '1,5'})).toEqual({works: 2, total: 5000});
    // An empty quantity is no work at all, while one that can't be read still counts as a work and
    // leaves the total unknown.
    expect(summary({[cheap]: '', [dear]: 'много'})).toEqual({works: 1, total: null});
    expect(summary({[cheap]: '1', gone: '1'})).toEqual({works: 2, total: null});
    expect(summary({[cheap]: '0'})).toEqual({works: 1, total: null});
    // Too large a number must give an unknown total and not throw, or one slip of typing would
    // break the whole list.
    expect(summary({[cheap]: '9'.repeat(20)})).toEqual({works: 1, total: null});
    expect(summary({})).toEqual({works: 0, total: null});
  });

  it('dictated and not opened yet, is summed at the prices of the list as it is now', () => {
    const {line, dictated, db} = openDrafts();
    const work_match = line(1200);
    dictated([
      {qty: 2, price: 1000, work_match},
      {qty: 1, price: 500},
    ]);
    // The matched work takes the listed 1200 in place of the dictated 1000, the other keeps its
    // own 500: 2 × 1200 + 500 = 2900.
    expect(outputDraftPool(db)).toMatchObject([{works: 2, total: 2900}]);
  });

  it('dictated, is summed as the user has corrected it', () => {
    const {db, deps, dictated} = openDrafts();
    const job = dictated([{qty: 1, price: 100}]);
    const corrected = (form: unknown) => {
      saveJobDraft(db, job, form, deps);
      const [entry] = outputDraftPool(db);
      return [entry?.works, entry?.total, entry?.kind === 'voice' && entry.started];
    };
    const item = {include: true, qty: '2,5', price: '10,50'};
    // 2.5 × 1050 kopecks is 2625. The item left out and the null are not counted as works.
    expect(corrected({items: [item, {...item, include: false}, null]})).toEqual([1, 2625, true]);
    // The form holds what was typed, so a price counts only as text; the number 10 leaves the
    // total unknown.
    expect(corrected({items: [{...item, price: 10}]})).toEqual([1, null, true]);
    expect(corrected({items: [{...item, qty: '9'.repeat(20)}]})).toEqual([1, null, true]);
    expect(corrected({items: [{...item, price: '9'.repeat(20)}]})).toEqual([1, null, true]);
    // A saved form counts as begun even without items, and the dictated result is no longer looked
    // at.
    expect(corrected({})).toEqual([0, null, true]);
  });

  it('is discarded, and comes back from the trash as it was dictated', () => {
    const {db, deps, site, save, dictated} = openDrafts();
    save(site, {photos: ['file:///1.jpg']});
    deps.at('2026-03-10T10:00:00.000Z');
    const job = dictated([]);
    saveJobDraft(db, job, {photos: ['file:///2.jpg', '', 3]}, deps);
    const [voice, manual] = outputDraftPool(db);
    discardOutputDraft(db, manual!, deps);
    discardOutputDraft(db, voice!, deps);
    expect(outputDraftPool(db)).toEqual([]);
    const consumed = getJob(db, job);
    deps.at('2026-03-10T11:00:00.000Z');
    // Discarding again an hour later must leave the job exactly as the first time.
    discardOutputDraft(db, voice!, deps);
    expect(getJob(db, job)).toEqual(consumed);
    // Only the dictated draft reaches the trash; the typed one is cleared and leaves no line
    // there.
    const [line, ...others] = listTrash(db, deps);
    expect([line, others]).toMatchObject([{label: 'Голос', object_name: voice!.objectName}, []]);
    restoreFromTrash(db, line!.id, deps);
    expect([outputDraftPool(db), listTrash(db, deps)]).toEqual([[voice], []]);
  });
});

test('dictated work waits on the object that he named, whichever was chosen', () => {
  const {db, site, object, dictated} = openDrafts();
  const office = object('Офис на Лесной');
  const id = dictated([{qty: 2, price: 600_00}]);
  const waiting = () => [site, office].map(one => outputDraftPool(db, one).length);
  expect(waiting()).toEqual([1, 0]);
  // The named place is written straight into the stored result, as `dictated` has no argument for
  // it.
  const named = sql`json_set(${llmJobs.result_json}, '$.site', 'в офисе')`;
  db.update(llmJobs).set({result_json: named}).where(eq(llmJobs.id, id)).run();
  expect(waiting()).toEqual([0, 1]);
  expect(outputDraftPool(db)).toMatchObject([{objectName: 'Офис на Лесной', total: 1200_00}]);
});

test('work of a customer whom nobody knows waits on no object until he is entered', () => {
  const {db, deps, site, object, dictated} = openDrafts();
  const id = dictated([{qty: 2, price: 600_00}], {...onObject(site), unknown_site: 'у Нины'});
  const named = sql`json_set(${llmJobs.result_json}, '$.site', 'у Нины')`;
  db.update(llmJobs).set({result_json: named}).where(eq(llmJobs.id, id)).run();
  // Asked for the chosen object it is absent, and asked for all it appears under the words that
  // were said, in quotes.
  expect(outputDraftPool(db, site)).toEqual([]);
  expect(outputDraftPool(db)).toMatchObject([{objectName: '«у Нины»', total: 1200_00}]);
  // Entering the customer is enough: the place is worked out at each reading, so the job itself
  // needs no change.
  const hers = object('Мира 5', {customer_name: 'Нина'});
  const waiting = () => [site, hers].map(one => outputDraftPool(db, one).length);
  expect(waiting()).toEqual([0, 1]);
  // He has answered that it belongs where it stands.
  saveJobDraft(db, id, {isPlaced: true}, deps);
  expect(waiting()).toEqual([1, 0]);
});

// 112 ends in 2 like 22 but takes another form of the word, as numbers ending in 11 to 14 do in
// Russian. No works give an empty line, not a zero.
test.each([
  [0, null, ''],
  [1, null, '1 работа'],
  [22, 500_000, '22 работы · 5\u00a0000\u00a0₽'],
  [112, null, '112 работ'],
])('%i works and %j kopecks read «%s»', (works, total, line) => {
  expect(draftWorksLine({works, total})).toBe(line);
});

test('a draft without a readable time has no label', () => {
  expect([draftSavedLabel(''), draftSavedLabel('вчера')]).toEqual(['', '']);
  // The label is in local time, here three hours ahead of the stored UTC.
  expect(draftSavedLabel('2026-03-05T06:07:00.000Z')).toBe('05.03 09:07');
});
