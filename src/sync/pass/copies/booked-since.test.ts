/*
 * Checks what a restored copy still asks to be booked. Jobs and drafts wait when the copy is made,
 * some are booked and synced afterwards, and then the copy is put back. The next sync brings the
 * booked records from the server, and only what they answer for may vanish from the waiting list.
 * The sync before restoring is essential, because otherwise the bookings would be lost with the
 * old state.
 */
import {expect, test} from 'vitest';
import {llmJobs} from '#/db/schema/records';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {confirmJob, enqueueJob, listJobs} from '#/ledger/jobs/jobs';
import {clearManualDraft, readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {createOutput} from '#/ledger/output/outputs';
import {takeCopy} from '../../../../tests/backup/copies';
import {DOWNLOAD, openSyncingBooks, UPLOAD} from '../../../../tests/sync/syncing-books';

const DAY = '2026-03-10';
const SAID = 'Поставил пять розеток';

/** A receipt, the same dictation twice and a draft wait in the evening, when a copy is made. */
async function openEvening() {
  const books = await openSyncingBooks();
  const {db, deps, site, priced, photo, object, later, sync} = books;
  const socket = priced('Розетка', 300);
  const shed = object('Сарай');
  const shelf = priced('Полка', 400, 'шт', shed);
  await sync();
  const context = (kind: 'receipt' | 'voice_output') => ({kind, object_id: site, ctx: {}});
  const receipts = ['чек', 'другой чек'].map(name =>
    enqueueJob(db, {payload_uri: photo(name), context: context('receipt')}, deps),
  );
  const dictations = [1, 2].map(() => {
    // Gives the two dictations different times of creation, by which they are later taken in
    // order.
    later(60);
    return enqueueJob(
      db,
      {payload_uri: 'file:///voice.m4a', context: context('voice_output')},
      deps,
    );
  });
  // Without a condition this marks the receipts as done too. The transcript has no items, so each
  // dictation counts as one work.
  db.update(llmJobs)
    .set({status: 'done', result_json: JSON.stringify({transcript: SAID})})
    .run();
  const empty = {date: DAY, note: '', wo: {}, woOff: {}, woSwap: {}, extraWo: [], photos: []};
  saveManualDraft(db, site, {...empty, qty: {[socket]: '2'}}, deps);
  saveManualDraft(db, shed, {...empty, qty: {[shelf]: '7'}}, deps);
  return {...books, shed, socket, receipts, dictations, restore: takeCopy(db)};
}

test('what waited in a copy and was booked since is done, and nothing else', async () => {
  const books = await openEvening();
  const {db, deps, site, shed, socket, receipts, dictations, restore, standIn} = books;
  // Bookings count only if they are created later than the job or the saved draft, so the clock
  // has to move on.
  books.later(36_000);
  const items = [{material_id: books.material(), qty: 5, price: 100}];
  const bought = {doc_date: DAY, object_id: site, items, photo_uris: [books.photo('чек')]};
  confirmJob(db, receipts[0]!, tx => createManualPurchase(tx, bought, deps), deps);
  const work = {
    ...{object_id: site, work_date: DAY, writeoffs: [], transcript: SAID},
    items: [{object_work_id: socket, qty: 5}],
  };
  // One line now bears the transcript that both dictations share. The older job needs 1 and is
  // finished; the newer then needs 1 × (1 + 1) = 2, finds 1 and waits on.
  confirmJob(db, dictations[0]!, tx => createOutput(tx, work, deps), deps);
  // This is what settles the draft, which says '2' for the same line. The dictated output has 5
  // and wouldn't match.
  books.work(socket, 2);
  clearManualDraft(db, site, deps);
  await books.sync();

  restore();
  const uploads = standIn.requests(UPLOAD).length;
  expect(await books.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  expect(listJobs(db).map(({id}) => id)).toEqual([receipts[1], dictations[1]]);
  expect([site, shed].map(id => readManualDraft(db, id) !== null)).toEqual([false, true]);
  // The photo is here already, with the job.
  expect([standIn.requests(UPLOAD).length, standIn.requests(DOWNLOAD).length]).toEqual([
    uploads,
    0,
  ]);
});

// The figures are the parts booked when the copy is made and the parts booked in all before it is
// restored.
test.each<[string, copied: number, booked: number, waits: boolean]>([
  ['copied before any was booked', 0, 1, true],
  ['copied with a part booked', 1, 1, true],
  ['copied with a part booked, and all since', 1, 2, false],
  ['copied before, and all booked since', 0, 2, false],
])('a dictation that is booked in two parts, %s', async (_, copied, booked, waits) => {
  const books = await openSyncingBooks();
  const {db, deps, site, priced, later, sync} = books;
  const socket = priced('Розетка', 300);
  await sync();
  const context = {kind: 'voice_output', object_id: site, ctx: {}} as const;
  const id = enqueueJob(db, {payload_uri: null, context}, deps);
  // Two items make two works. Copied before any booking, the job waits with one line in the books
  // (1 < 2) and is finished with two.
  const told = {transcript: SAID, items: [{qty: 5}, {qty: 2}]};
  db.update(llmJobs)
    .set({status: 'done', result_json: JSON.stringify(told)})
    .run();
  // Stands for the rows that copy nothing booked; the loop replaces it once the wanted number of
  // parts is in.
  let restore = takeCopy(db);
  told.items.slice(0, booked).forEach(({qty}, part) => {
    later(60);
    const items = [{object_work_id: socket, qty}];
    const work = {object_id: site, work_date: DAY, writeoffs: [], transcript: SAID, items};
    // The first part leaves the second item to the job, while null after the last part leaves
    // nothing.
    const rest = part === 0 ? {items: told.items.slice(1), writeoffs: []} : null;
    confirmJob(db, id, tx => createOutput(tx, work, deps), deps, rest);
    if (part + 1 === copied) restore = takeCopy(db);
  });
  await sync();
  restore();
  later(60);
  await sync();
  expect(listJobs(db).length > 0).toBe(waits);
});
