/*
 * Checks the life of a recognition job, from enqueueing through retries and edits to being booked,
 * dropped or discarded, along with the rules for when it is due. Tests that need a database open
 * their own through openQueue, so lists and counts hold only the jobs made there. Jobs are
 * enqueued by the real function and then put straight into the state under test, without any
 * sending. The due rules are pure functions and are mostly tested on plain values with a given
 * moment.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {llmJobs} from '#/db/schema/records';
import {addBuyItem, openBuyCount} from '#/ledger/buying/buy-list';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {Job, JobContext} from './jobs';
import {
  addReceiptPhoto,
  confirmJob,
  consumeJob,
  discardJob,
  dropUnreadJob,
  enqueueJob,
  getJob,
  isDue,
  jobContext,
  jobDraft,
  jobFiles,
  jobOptions,
  jobResult,
  listJobs,
  nextRetryAt,
  queueCounts,
  recoverStuckJobs,
  retryJob,
  saveJobDraft,
  waitUntilMs,
} from './jobs';

const receipt = {kind: 'receipt', object_id: null, ctx: {}} as const;

function openQueue() {
  const books = openBooks();
  const {db, deps} = books;
  return {
    ...books,
    // `values` overwrite columns directly and can therefore set states that normally need a server
    // answer, or an updated_at of choice. `context` is what the job is enqueued with.
    job: (values: Partial<Job> = {}, context: JobContext = receipt) => {
      const id = enqueueJob(db, {payload_uri: 'file:///1.jpg', context}, deps);
      // Drizzle throws on an update with no values, so a plain job skips it.
      if (Object.keys(values).length > 0) {
        db.update(llmJobs).set(values).where(eq(llmJobs.id, id)).run();
      }
      return id;
    },
    // Finds consumed jobs too, which lets tests look at deleted_at afterwards. An unknown id would
    // give null in spite of the assertion.
    read: (id: string) => getJob(db, id)!,
  };
}

test('a job that was not read is dropped with all its files, but not one that is done by now', () => {
  const {db, deps, job} = openQueue();
  const context = {...receipt, extra_uris: ['file:///2.jpg']};
  for (const status of ['failed', 'pending', 'processing'] as const) {
    const unread = job({status}, context);
    // The job's own file comes first, then the further photos, as jobFiles orders them.
    expect(dropUnreadJob(db, unread, deps)).toEqual(['file:///1.jpg', 'file:///2.jpg']);
  }
  const done = job({status: 'done'});
  expect(dropUnreadJob(db, done, deps)).toEqual([]);
  // The three dropped jobs are gone from the live list, while the finished one is untouched.
  expect(listJobs(db).map(({id}) => id)).toEqual([done]);
});

test('a discarded recording comes back with its clip, and is read then', () => {
  const {db, deps, job, read} = openQueue();
  // Discarded while its request was out: coming back as 'processing' it would never be picked up
  // by takeJob, which wants 'pending'.
  const id = job({status: 'processing'});
  discardJob(db, id, deps);
  expect(listJobs(db)).toEqual([]);
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  expect(listJobs(db)).toEqual([{...read(id), status: 'pending', payload_uri: 'file:///1.jpg'}]);
});

describe('a job', () => {
  it('waits with its context until it is consumed', () => {
    const {db, deps, job, read} = openQueue();
    const first = job({}, {...receipt, extra_uris: ['file:///2.jpg', '']});
    const second = job({status: 'done'});
    expect(read(first)).toMatchObject({kind: 'receipt', status: 'pending', attempts: 0});
    expect(jobContext(read(first))).toMatchObject({kind: 'receipt', object_id: null});
    expect(jobFiles(read(first))).toEqual(['file:///1.jpg', 'file:///2.jpg']);
    expect(listJobs(db).map(({id}) => id)).toEqual([first, second]);
    expect(listJobs(db, ['done']).map(({id}) => id)).toEqual([second]);
    consumeJob(db, second, deps);
    expect(listJobs(db, ['done'])).toEqual([]);
    // Consuming only stamps the row, so it can still be read by id though no longer listed. The
    // comparison needs a clock that stands still between the two calls.
    expect(read(second).deleted_at).toBe(deps.now());
  });

  // Valid JSON is not enough: the array and the string have no kind, and the last case names one
  // that jobContext doesn't accept.
  it.each([null, '{', '[]', '"receipt"', '{"kind":"report_text"}'])(
    'with the context %s is damaged',
    context_json => {
      const {job, read} = openQueue();
      expect(jobContext(read(job({context_json})))).toBeNull();
    },
  );

  it('has a result once it is done, and the form that its check takes', () => {
    const {db, deps, job, read} = openQueue();
    const id = job({result_json: '{"total":1}'});
    // The answer is already stored, but it counts only once the status is 'done'.
    expect(jobResult(read(id))).toBeNull();
    db.update(llmJobs).set({status: 'done'}).run();
    expect(jobResult(read(id))).toEqual({total: 1});
    saveJobDraft(db, id, [1], deps);
    expect(jobDraft(read(id), Array.isArray)).toEqual([1]);
    // The same stored draft is refused by a check for another shape, so an outdated form gives
    // null instead of reaching the screen.
    expect(jobDraft(read(id), (form): form is string => typeof form === 'string')).toBeNull();
    // Unparsable text gives null in both readers rather than an exception.
    db.update(llmJobs).set({result_json: '{', draft_json: '{'}).run();
    expect([jobResult(read(id)), jobDraft(read(id), Array.isArray)]).toEqual([null, null]);
  });

  it('is booked once, whole or not at all', () => {
    const {db, deps, job, read} = openQueue();
    const id = job({status: 'done'});
    const book = () =>
      confirmJob(db, id, tx => addBuyItem(tx, {name: 'Кабель', who: 'self'}, deps), deps);
    // The first item is written before the second is refused, so this passes only if the
    // transaction takes the first one back.
    const failing = () =>
      confirmJob(
        db,
        id,
        tx => {
          addBuyItem(tx, {name: 'Кабель', who: 'self'}, deps);
          addBuyItem(tx, {name: '', who: 'self'}, deps);
        },
        deps,
      );
    expectRefused(db, failing, 'Что купить? Выберите материал или напишите название');
    // The job is still 'done' after the failed attempt and can be booked. confirmJob hands back
    // what the callback returned, here the id of the new item.
    expect(book()).toEqual(expect.any(String));
    expect(read(id).deleted_at).toBe(deps.now());
    expectRefused(db, book, 'Эта запись уже проведена или отброшена');
    // One item in all: nothing is left of the failed attempt, and the refused second booking added
    // nothing.
    expect(openBuyCount(db)).toBe(1);
  });

  it('starts afresh when it is tried again, and after the process was cut off', () => {
    const {db, deps, job, read} = openQueue();
    const failed = {status: 'failed', attempts: 3, error: 'нет', wait_until: '2026-03-11'} as const;
    const id = job({...failed, draft_json: '{}', result_json: 'сырой ответ'});
    const stuck = job({status: 'processing'});
    retryJob(db, id, deps);
    // Retrying clears the error, the wait and the draft but keeps the raw answer, since FRESH has
    // no result_json.
    expect(read(id)).toMatchObject({
      status: 'pending',
      attempts: 0,
      error: null,
      wait_until: null,
      draft_json: null,
      result_json: 'сырой ответ',
    });
    // The first call finds the one job in 'processing' and the second finds none. The retried job
    // is pending by now and isn't counted.
    expect([recoverStuckJobs(db, deps), recoverStuckJobs(db, deps)]).toEqual([1, 0]);
    expect(read(stuck).status).toBe('pending');
  });
});

test('a document takes eight photos, and each new one has it recognised anew', () => {
  const {db, deps, job, read} = openQueue();
  const id = job(
    {status: 'done', result_json: '{}', draft_json: '{}'},
    {...receipt, ctx: {mode: 'package'}},
  );
  // Seven pages on top of the job's own file reach the limit of eight exactly.
  for (let page = 2; page <= 8; page++) addReceiptPhoto(db, id, `file:///${page}.jpg`, deps);
  expect(jobFiles(read(id))).toHaveLength(8);
  expect(jobContext(read(id))?.ctx).toEqual({mode: 'package'});
  // Unlike a retry, a new page also clears the result, because that answer was given without it.
  expect(read(id)).toMatchObject({status: 'pending', result_json: null, draft_json: null});
  const add = (jobId: string) => () => addReceiptPhoto(db, jobId, 'file:///9.jpg', deps);
  expectRefused(db, add(id), 'Не больше 8 фото на один документ');
  const gone = 'Чек уже проведён или отброшен';
  // A job of another kind, an unknown id and a consumed job share one refusal. It is checked
  // before the number of photos, so the full document is reported as gone once it is consumed.
  expectRefused(db, add(job({}, {...receipt, kind: 'voice_receipt'})), gone);
  expectRefused(db, add('gone'), gone);
  consumeJob(db, id, deps);
  expectRefused(db, add(id), gone);
});

test('the queue counts live jobs; one held back by a limit is waiting too', () => {
  const {db, deps, job} = openQueue();
  expect(queueCounts(db)).toEqual({waiting: 0, limited: 0, ready: 0, failed: 0});
  job();
  job({wait_until: '2026-03-11'});
  job({status: 'processing'});
  job({status: 'done'});
  job({status: 'failed'});
  consumeJob(db, job({status: 'done'}), deps);
  // Waiting are the two pending jobs and the one being sent; the limited one is counted among them
  // as well. The consumed job appears nowhere, which leaves one ready.
  expect(queueCounts(db)).toEqual({waiting: 3, limited: 1, ready: 1, failed: 1});
});

describe('a job is due', () => {
  const updated_at = '2026-03-10T09:00:00.000Z';
  // The back-off is 30 s doubled for each further failure: 30 s after one, 60 s after two. A
  // wait_until takes precedence over it, and as a bare date it means midnight at +03:00, which is
  // 21:00 UTC of the day before.
  it.each<[string, number, string | null, string]>([
    ['at once when new', 0, null, '1970-01-01T00:00:00.000Z'],
    ['half a minute after a failure', 1, null, '2026-03-10T09:00:30.000Z'],
    ['a minute after the second', 2, null, '2026-03-10T09:01:00.000Z'],
    ['from midnight in Moscow on a bare date', 2, '2026-03-12', '2026-03-11T21:00:00.000Z'],
    ['at the moment it waits for', 0, '2026-03-10T09:30:00.000Z', '2026-03-10T09:30:00.000Z'],
  ])('%s', (_, attempts, wait_until, moment) => {
    const waiting = {attempts, wait_until, updated_at};
    const due = Date.parse(moment);
    expect(isDue(waiting, due)).toBe(true);
    // Pins the boundary to the millisecond. The row at the epoch has no wait, so there is no
    // earlier moment to try.
    if (due > 0) expect(isDue(waiting, due - 1)).toBe(false);
  });

  it.each([
    [3, null],
    [0, '2030-03-10T10:00:00.000Z'],
  ])('at once when it failed by a clock that ran years ahead (%i, %s)', (attempts, wait_until) => {
    // Three failures would mean a wait of two minutes counted from 2030, and the job would stand
    // still for years. An updated_at later than now makes isDue skip the wait.
    const waiting = {attempts, wait_until, updated_at: '2030-03-10T09:00:00.000Z'};
    expect(isDue(waiting, Date.parse(updated_at))).toBe(true);
  });

  it('next at the earliest of these moments', () => {
    const {db, job} = openQueue();
    job();
    // A new job is due at once and has no moment to wait for, so it doesn't count here.
    expect(nextRetryAt(db)).toBeNull();
    job({attempts: 2, updated_at});
    job({wait_until: '2026-03-12'});
    // Its back-off would end at 09:00:30, earlier than the expected 09:01:00, but only pending
    // jobs are considered.
    job({status: 'failed', attempts: 1, updated_at});
    expect(nextRetryAt(db)).toBe(Date.parse('2026-03-10T09:01:00.000Z'));
    expect(waitUntilMs('2026-03-12')).toBe(Date.parse('2026-03-11T21:00:00.000Z'));
  });
});

test('on an owner’s object a job names it, while the member has access', () => {
  const {crewObject, object, job, read, db} = openQueue();
  const options = (object_id: string | null) =>
    jobOptions(db, read(job({}, {...receipt, object_id})));
  const crew = crewObject();
  expect(options(crew)).toEqual({razuObject: `space:${crew}`});
  // From here on each case must give no option at all: links that differ in one field, an ordinary
  // object, and a job without an object.
  expect(options(crewObject({account: 8}))).toBeUndefined();
  expect(options(crewObject({revoked_at: 'x'}))).toBeUndefined();
  expect(options(crewObject({disabled_at: 'x'}))).toBeUndefined();
  expect(options(object())).toBeUndefined();
  expect(options(null)).toBeUndefined();
});
