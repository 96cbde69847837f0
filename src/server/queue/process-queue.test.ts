/*
 * Runs processQueue against a phone's database and a simulated server, and checks what answers,
 * faults and changes made meanwhile leave in the jobs and in the run's counts. A test enqueues
 * jobs, scripts the model's answers or puts faults before a route, calls run() as often as it
 * needs and reads the rows back. Time is moved by hand with wait(), so that back-offs and limits
 * are met to the millisecond. Answers and faults are used up in order, so the order of the jobs
 * matters.
 */
import {describe, expect, it, test, vi} from 'vitest';
import {stamp} from '#/db/deps';
import {objects} from '#/db/schema/ledger';
import {brigadeLinks, teamState} from '#/db/schema/team';
import {addReceiptPhoto, consumeJob, endWaits, jobResult} from '#/ledger/jobs/jobs';
import {createMaterial} from '#/ledger/stock/materials';
import {noteSuccessor} from '#/ledger/successors';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {giveAiConsent, revokeAiConsent} from '#/server/identity/ai-consent';
import {queueingPhone} from '../../../tests/server/queueing-phone';
import {
  limitUntil,
  RECEIPT,
  RECEIPT_JOB,
  RECEIPT_ROUTE,
  receiptItem,
} from '../../../tests/server/receipts';
import type {QueueEnvironment} from './process-queue';
import {processQueue} from './process-queue';
import {fileRef} from './server-pass';

/**
 * What a run returns when it settled no job and met no obstacle; the tests spread it and name only
 * what differs.
 */
const NOTHING = {done: 0, failed: 0, limited: 0, offline: false, consent: false};

/** React Native's types know a form that can only be written. */
async function formOf(request: Request): Promise<FormData> {
  // A body can be read only once, so the clone leaves the request whole for a handler that passes
  // it on.
  return (await request.clone().formData()) as unknown as FormData;
}

/**
 * Gives a test the phone together with a run() bound to its database and client. nowMs comes from
 * the same clock as the stored times, so the two can't drift apart.
 */
async function openQueue() {
  const phone = await queueingPhone();
  const {db, client, deps, fileExists, standIn} = phone;
  const env = {...deps, nowMs: () => Date.parse(deps.now()), fileRef, fileExists};
  const {faults, model} = standIn;
  return {
    ...phone,
    faults,
    model,
    // The steps replace parts of the environment for this one run, such as `answered`.
    run: (steps: Partial<QueueEnvironment> = {}) => processQueue(db, client, {...env, ...steps}),
    sent: () => standIn.requests(/^\/llm/),
  };
}

// The millisecond between the jobs keeps their order from hanging on a tie, as the first must get
// the first scripted answer. The second run finds both done and sends nothing.
test('due jobs are recognised one after another, each once', async () => {
  const {enqueue, read, run, model, wait, sent} = await openQueue();
  const first = enqueue();
  wait(1);
  const second = enqueue();
  model.script('receipt', RECEIPT, {...RECEIPT, supplier: 'Рынок'});
  expect(await run()).toEqual({...NOTHING, done: 2});
  expect([first, second].map(id => jobResult(read(id)))).toMatchObject([
    {supplier: 'База'},
    {supplier: 'Рынок'},
  ]);
  expect(await run()).toEqual(NOTHING);
  expect(sent()).toHaveLength(2);
});

// The step consumes the job and then throws. sortAnswer runs it in an inner transaction, so the
// consuming is rolled back while the outer one still stores the answer: the job stays done with
// deleted_at null. Each job warns once.
test('an answer that can’t be sorted is kept as it came, and the next one is read', async () => {
  const {deps, enqueue, read, run, model, wait} = await openQueue();
  const ids = [enqueue(), (wait(1), enqueue())];
  model.script('receipt', RECEIPT, RECEIPT);
  const answered: QueueEnvironment['answered'] = (tx, id) => {
    consumeJob(tx, id, deps);
    throw new Error('unreadable');
  };
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await run({answered})).toEqual({...NOTHING, done: 2});
  expect(warned).toHaveBeenCalledTimes(2);
  warned.mockRestore();
  for (const id of ids) expect(read(id)).toMatchObject({status: 'done', deleted_at: null});
});

// The context and the kind of file choose the route. A PDF goes under the fixed name receipt.pdf,
// whatever its file is called.
test.each<[object, string, string[]]>([
  [{kind: 'voice_output'}, '/llm/voice-output', ['audio voice.m4a audio/mp4']],
  [{kind: 'voice_receipt'}, '/llm/voice-receipt', ['audio voice.m4a audio/mp4']],
  [{file: 'pdf'}, '/llm/receipt-file', ['file receipt.pdf application/pdf']],
  [{}, '/llm/receipt', ['images receipt.jpg image/jpeg']],
])('a job with %o goes to %s', async (context, path, expected) => {
  const {enqueue, run, faults} = await openQueue();
  let form = new FormData();
  // Only the form that was sent matters here, so it is copied out and the request answered with a
  // plain 500.
  faults.add(path, async request => {
    form = await formOf(request);
    return new Response(null, {status: 500});
  });
  enqueue({...RECEIPT_JOB, ...context});
  await run();
  const parts = [...form].map(([name, part]) =>
    typeof part === 'string' ? part : `${name} ${part.name} ${part.type}`,
  );
  expect(parts).toEqual(['{"materials":[]}', ...expected]);
});

// With a null payload the code is sent before any file is looked for.
test('a fiscal code needs no file', async () => {
  const {enqueue, run, faults} = await openQueue();
  faults.answer('/llm/receipt-qr', 200, RECEIPT);
  enqueue({...RECEIPT_JOB, qr: 't=20260310T1200&s=100.00'}, null);
  expect(await run()).toEqual({...NOTHING, done: 1});
});

// The job has both a code and a photo. runOne ignores the code as soon as payload_uri is set, so
// the answer comes from the photo route.
test('photos that were taken because the code brought nothing are read in its place', async () => {
  const {enqueue, run, model} = await openQueue();
  model.script('receipt', RECEIPT);
  enqueue({...RECEIPT_JOB, qr: 't=20260310T1200&s=100.00'});
  expect(await run()).toEqual({...NOTHING, done: 1});
});

// Both failures are raised before a request is made and can't be retried, so attempts goes from 0
// to 1 and the status straight to failed.
describe('a job fails in its first run, and the next goes on,', () => {
  it.each<[string, object, string]>([
    ['with a damaged context', {kind: 'report_text'}, 'повреждённая задача'],
    ['without one of its photos', {extra_uris: ['file:///gone.jpg']}, 'файл записи не найден'],
  ])('%s', async (_, context, error) => {
    const {enqueue, read, run, model} = await openQueue();
    const id = enqueue({...RECEIPT_JOB, ...context});
    enqueue();
    model.script('receipt', RECEIPT);
    expect(await run()).toEqual({...NOTHING, failed: 1, done: 1});
    expect(read(id)).toMatchObject({status: 'failed', attempts: 1, error});
  });

  // The first job gets a body that isn't JSON and keeps no result. The second gets the model's own
  // words, which the error carries as `raw`, so they are kept in result_json.
  it('when the model or the server talks nonsense', async () => {
    const {enqueue, read, run, model, faults, wait} = await openQueue();
    const noJson = enqueue();
    wait(1);
    const babbled = enqueue();
    faults.answer(RECEIPT_ROUTE, 200, '<html>');
    model.script('receipt', 'не знаю');
    expect(await run()).toEqual({...NOTHING, failed: 2});
    expect(read(noJson)).toMatchObject({
      status: 'failed',
      error: 'ответ сервера не по контракту',
      result_json: null,
    });
    expect(read(babbled)).toMatchObject({status: 'failed', attempts: 1, result_json: 'не знаю'});
  });
});

// The 402 costs no attempt and sets a wait of 12 hours. The three 503 answers then raise attempts
// to 1, 2 and 3, the last of which fails the job. Each wait is checked a millisecond early, when
// nothing may be sent. The passed limit has to be cleared by the first 503, or the job would be
// due at once instead of after 30 seconds.
test('server trouble is tried again after 30 and 60 seconds, also after a usage limit', async () => {
  const {enqueue, read, run, faults, wait, sent} = await openQueue();
  const id = enqueue();
  faults.answer(RECEIPT_ROUTE, 402, limitUntil('2026-03-11'));
  faults.answer(RECEIPT_ROUTE, 503, '', 3);
  await run();
  for (const ms of [12 * 3_600_000, 30_000, 60_000]) {
    const before = sent().length;
    wait(ms - 1);
    await run();
    expect(sent()).toHaveLength(before);
    wait(1);
    await run();
    expect(sent()).toHaveLength(before + 1);
  }
  expect(read(id)).toMatchObject({status: 'failed', attempts: 3, error: 'сервер ответил 503'});
});

// One job meets the 503 and the other the limit. The first goes back to pending and appears in no
// count, hence only limited: 1. Both are held until endWaits lifts the back-off and the limit
// alike.
test('what waits after an error or for a limit goes at once when the user asks', async () => {
  const {db, deps, enqueue, run, faults, model} = await openQueue();
  for (let jobs = 0; jobs < 2; jobs++) enqueue();
  faults.answer(RECEIPT_ROUTE, 503);
  faults.answer(RECEIPT_ROUTE, 402, limitUntil('2026-03-11'));
  expect(await run()).toMatchObject({done: 0, limited: 1});
  model.script('receipt', RECEIPT, RECEIPT);
  expect(await run()).toEqual(NOTHING);
  endWaits(db, deps);
  expect(await run()).toEqual({...NOTHING, done: 2});
});

// An end still ahead is stored as it came. One that has already passed would hold nothing, so the
// job is looked at again QUOTA_RECHECK_MS from now, here at 09:30. A limit doesn't end the run,
// and the second job is done.
test.each([
  ['2026-03-11', '2026-03-11'],
  ['2026-03-10', '2026-03-10T09:30:00.000Z'],
])('a limit that ends on %s holds its job until %s, and no other', async (day, wait_until) => {
  const {enqueue, read, run, faults, model} = await openQueue();
  const id = enqueue();
  enqueue();
  faults.answer(RECEIPT_ROUTE, 402, limitUntil(day));
  model.script('receipt', RECEIPT);
  expect(await run()).toEqual({...NOTHING, limited: 1, done: 1});
  expect(read(id)).toMatchObject({status: 'pending', attempts: 0, wait_until});
});

// The first request is let through and the next two are dropped. The second loss in a row returns
// from the run, so the fourth job must equal the row read before it.
test('a connection lost for two jobs in a row ends the run and costs no attempt', async () => {
  const {enqueue, read, run, faults, model, wait} = await openQueue();
  const ids = Array.from({length: 4}, () => (wait(1), enqueue()));
  const last = read(ids[3]!);
  model.script('receipt', RECEIPT);
  faults.add(RECEIPT_ROUTE, (request, pass) => pass(request));
  faults.dropRequest(RECEIPT_ROUTE, 2);
  expect(await run()).toEqual({...NOTHING, done: 1, offline: true});
  const lost = {status: 'pending', attempts: 0, error: 'нет связи с сервером'};
  expect(ids.map(read)).toMatchObject([{status: 'done'}, lost, lost, last]);
});

// The heavy jobs send two pages and always lose the connection, the light ones send one. The first
// run stops after two heavy jobs. The second begins with those not tried yet: the third heavy one
// fails, the two light ones succeed and reset the offline mark, and only then do the first two
// heavy ones come round again.
test('jobs that never get through hold up none of the others, however old they are', async () => {
  const {enqueue, keepFile, read, run, faults, model, wait} = await openQueue();
  const HEAVY = {...RECEIPT_JOB, extra_uris: [keepFile()]};
  const heavy = Array.from({length: 3}, () => (wait(1), enqueue(HEAVY)));
  const tried: number[] = [];
  faults.add(
    RECEIPT_ROUTE,
    async (request, pass) => {
      const pages = (await formOf(request)).getAll('images').length;
      tried.push(pages);
      if (pages > 1) throw new TypeError('Network request failed');
      return pass(request);
    },
    Infinity,
  );
  model.script('receipt', RECEIPT, RECEIPT);
  const light = [enqueue(), enqueue()];
  for (let runs = 0; runs < 2; runs++) {
    wait(60_000);
    await run();
  }
  expect(light.map(id => read(id).status)).toEqual(['done', 'done']);
  expect(heavy.map(id => read(id).error_kind)).toEqual(['network', 'network', 'network']);
  expect(tried).toEqual([2, 2, /* the second run */ 2, 1, 1, 2, 2]);
});

// The missing consent ends the run at the first job and costs it no attempt, so it is due as soon
// as the consent is given.
test('without the consent nothing is sent, and the job waits for it', async () => {
  const {db, deps, enqueue, read, run, model, sent} = await openQueue();
  const id = enqueue();
  revokeAiConsent(db, deps);
  expect(await run()).toEqual({...NOTHING, consent: true});
  expect(sent()).toEqual([]);
  giveAiConsent(db, deps);
  model.script('receipt', RECEIPT);
  await run();
  expect(read(id)).toMatchObject({status: 'done', attempts: 0, error: null});
});

describe('while a request is out', () => {
  // The job being sent has changed, so settleJob refuses its one-page answer and it stays pending,
  // uncounted. The next job is taken only at its turn and already has both pages. The second run
  // sends the first one again with two, which gives 1, 2, 2.
  it('a page is added to its receipt or to the next: each is read with all its pages', async () => {
    const {db, deps, enqueue, keepFile, read, run, faults, model, wait} = await openQueue();
    const sending = enqueue();
    wait(1);
    const next = enqueue();
    const pages: number[] = [];
    model.script('receipt', RECEIPT, RECEIPT, {...RECEIPT, supplier: 'Обе страницы'});
    faults.add(
      RECEIPT_ROUTE,
      async (request, pass) => {
        // push returns the new length, so the pages are added during the first request only.
        if (pages.push((await formOf(request)).getAll('images').length) === 1) {
          for (const id of [sending, next]) addReceiptPhoto(db, id, keepFile(), deps);
        }
        return pass(request);
      },
      Infinity,
    );
    expect(await run()).toEqual({...NOTHING, done: 1});
    expect(read(sending)).toMatchObject({status: 'pending', result_json: null});
    await run();
    expect(pages).toEqual([1, 2, 2]);
    expect(jobResult(read(sending))).toMatchObject({supplier: 'Обе страницы'});
  });

  // The first answer finds its job consumed and isn't stored. The second job was listed when the
  // run began, but takeJob no longer gives it, so one request is all that goes out.
  it('jobs are discarded: the answer is dropped and the others are not sent', async () => {
    const {db, deps, enqueue, read, run, faults, model, sent} = await openQueue();
    const ids = [enqueue(), enqueue()];
    model.script('receipt', RECEIPT);
    const answer = faults.hold(RECEIPT_ROUTE);
    const running = run();
    await answer.arrived;
    for (const id of ids) consumeJob(db, id, deps);
    answer.release();
    expect(await running).toEqual(NOTHING);
    expect(sent()).toHaveLength(1);
    expect(ids.map(id => read(id).result_json)).toEqual([null, null]);
  });

  it('a material that it may name is merged: the answer means the other one', async () => {
    const {db, deps, enqueue, read, run, faults} = await openQueue();
    const card = {name: 'Кабель', unit: 'м', is_consumable: false};
    const [keep, drop] = [card, card].map(same => createMaterial(db, same, deps));
    const id = enqueue();
    // The merge happens after the request left and before its answer, which therefore still names
    // the dropped material. answerToStore must put the kept one in its place.
    faults.add(RECEIPT_ROUTE, () => {
      deleteMaterial(db, drop!, deps);
      noteSuccessor(drop!, keep!);
      const items = [receiptItem({material_match: drop})];
      return Promise.resolve(Response.json({...RECEIPT, items}));
    });
    await run();
    expect(jobResult(read(id))).toMatchObject({items: [{material_match: keep}]});
  });

  // The first outcome can't be settled, yet its lost connection still counts, as the offline mark
  // doesn't depend on settling. The second loss then ends the run.
  it('its job is discarded and the connection lost: the run still ends', async () => {
    const {db, deps, enqueue, run, faults, wait} = await openQueue();
    const id = enqueue();
    wait(1);
    enqueue();
    faults.add(RECEIPT_ROUTE, () => {
      consumeJob(db, id, deps);
      return Promise.reject(new TypeError('Network request failed'));
    });
    faults.dropRequest(RECEIPT_ROUTE);
    expect(await run()).toEqual({...NOTHING, offline: true});
  });
});

// The link belongs to account 7. The options are worked out for each job just before it is sent,
// so the first names space:house, and the second, sent after account 8 signed in, has no such
// header.
test('a job names an owner’s object only if its member is still signed in at its turn', async () => {
  const {db, deps, enqueue, run, faults, sent} = await openQueue();
  const object = {...stamp(deps), name: 'Объект бригады'};
  const {id: object_id, created_at, updated_at} = object;
  const owner = {space: 'space', owner_object_id: 'house', space_name: 'Заказчик'};
  db.insert(objects).values(object).run();
  db.insert(brigadeLinks)
    .values({object_id, account: 7, ...owner, created_at, updated_at})
    .run();
  // The state is a single row with id 1, so a later sign-in updates it instead of inserting
  // another.
  const signIn = (member_account: number) =>
    db
      .insert(teamState)
      .values({id: 1, member_account})
      .onConflictDoUpdate({target: teamState.id, set: {member_account}})
      .run();
  signIn(7);
  enqueue({...RECEIPT_JOB, object_id});
  enqueue({...RECEIPT_JOB, object_id});
  const answerAfterAnotherSignIn = () => {
    signIn(8);
    return Promise.resolve(Response.json(RECEIPT));
  };
  faults.add(RECEIPT_ROUTE, answerAfterAnotherSignIn, 2);
  await run();
  expect(sent().map(({headers}) => headers.get('X-Kelo-Razu-Object'))).toEqual([
    'space:house',
    null,
  ]);
});
