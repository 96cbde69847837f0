/*
 * Checks the team client by the requests that it sends and by what it makes of the replies. A row
 * of the large table pairs a request line with a call, a prepared reply and, where one is sent, a
 * JSON body; a single test runs these rows, each against its own fake connection. Smaller groups
 * cover uploads and their time-out, arguments refused before sending, replies that break the
 * contract, and the paging of reports. The rows share the constants declared first, so changing
 * one of those moves the expectations of many rows.
 */
import {afterEach, describe, expect, test, vi} from 'vitest';
import type {KeloClient} from '#/server/client/kelo-client';
import * as said from '../../../../tests/server/team-replies';
import {AT, DAY, uuid} from '../../../../tests/server/team-replies';
import {wire} from '../../../../tests/server/wire';

/** The space, and two ids in it; the table's paths name them by these letters. */
const [S, A, B] = [uuid(10), uuid(11), '00000000-0000-0000-0000-000000000012'];

/**
 * Puts the calls of `team` and, under `razu`, those of the space on one object, so that a row
 * reaches both through `t`. The unknown result lets calls with different replies stand in one
 * table.
 */
type Call = (api: KeloClient['team'] & {razu: KeloClient['razu']}) => Promise<unknown>;

/**
 * `answer` is the reply to give; `changed` replaces parts of the connection, such as `fetch`,
 * where a test needs several replies or none. `lines` is filled while calls run, so it has to be
 * read after the call has been awaited.
 */
function wired(answer?: unknown, changed?: Parameters<typeof wire>[1]) {
  const {client, lines} = wire(answer, changed);
  // A spread suits methods that don't read `this`. In `settlementCalls`, for one,
  // `allMemberReports` calls `memberReports` by its local name and not through the object.
  return {api: {...client.team, razu: client.razu}, lines};
}

/**
 * A request has one base, `{o}` or `{m}`, so a single replacement is enough for those. The ids are
 * replaced wherever they occur, in the path or in the query, as in
 * `{o}/members/{A}/rates?object={B}`.
 */
function spelled(request: string): string {
  return request
    .replace('{o}', `/razu/spaces/${S}`)
    .replace('{m}', `/razu/shared/spaces/${S}`)
    .replaceAll('{A}', A)
    .replaceAll('{B}', B);
}

/** The reply, and what the call makes of it where that is something else. */
type Answer = [reply: unknown, result?: unknown];
/**
 * For calls that unwrap a named list: `listOf('spaces', space)` replies `{spaces: [space]}` and
 * expects `[space]`.
 */
const listOf = (name: string, item: unknown): Answer => [{[name]: [item]}, [item]];

/**
 * With no second element, the call is expected to return the reply itself.
 */
const OK: Answer = [{ok: true}];
/**
 * `more` stands for a field that the client doesn't know; since the reply is also the expected
 * result, it has to survive parsing.
 */
const CHANGED: Answer = [{id: A, more: 1}];
const REQUEST: Answer = [said.ownerRequest];
const REQUESTS = listOf('requests', said.ownerRequest);
const REPORTS = listOf('reports', said.ownerReport);
/**
 * Expected back whole, because `payouts` and `createPayouts` return `enabled` along with the list.
 */
const PAYOUTS: Answer = [{payouts: [said.ownerPayout], enabled: true}];
const HANDOVER: Answer = [said.ownerHandover];
const SAVED_RATES: Answer = [{changed: 1, rates: [said.rate]}];
/**
 * It has no `owner_name`, and in that case `ownerName` is expected to fall back on `name`. Rows
 * that need another owner's name spread this object and add one.
 */
const space = {id: S, name: 'Иван', revision: 0};

/**
 * Written out instead of being built by `withQuery`: request lines are compared as text, so a flag
 * that is lost, added or moved in the client fails the rows that use this.
 */
const WHOLE = 'terms=true&handovers=true&proposals=true';
/**
 * One character over the limit of `cut`, and the same text after it: 301 goes in and 300 is
 * expected out.
 */
const [LONG, CUT] = ['я'.repeat(301), 'я'.repeat(300)];
/**
 * Counts from `uuid(0)` each time, so a shorter list is the beginning of a longer one. That is why
 * `lookup` given `ids(250)` can be checked against `ids(200)`.
 */
const ids = (count: number) => Array.from({length: count}, (_, n) => uuid(n));
/**
 * These three values come back in the upload line, `upload: f.jpg image/jpeg from a`.
 */
const file = {uri: 'a', name: 'f.jpg', type: 'image/jpeg'};
/** The client passes it on as it is. */
const record = {n: 1} as never;
/**
 * Without `as const` the mode would widen to string and no longer fit the parameter's type.
 */
const rates = [{work_type_id: B, mode: 'fixed' as const, value: 100}];
/**
 * Valid for an object alone: the table saves it with `B`, and the group of refused calls passes
 * the same rates without an object and expects a complaint.
 */
const inherited = [{work_type_id: B, mode: 'inherit' as const, value: 0}];
const records = [{entity: 'outputs', id: B}];
/**
 * Serves as both the argument and the expected body, which shows that the null price is sent and
 * not dropped.
 */
const acceptance = {owner_rev: 1, object_work_id: B, brigade_price: null};
/**
 * The note is one character too long on purpose; rows that send this object expect `CUT` in its
 * place.
 */
const returned = {id: A, object_id: B, note: LONG, lines: []};
/**
 * `createHandover` sends both added fields. `takeBack` gets the same object but is expected to
 * send just those of `returned`, with the crew member named in the path.
 */
const given = {...returned, member_id: A, source_object_id: null};
/**
 * It has no note, so it is also the expected body for an empty one: `submitReport` leaves out `''`
 * but sends `'Всё'`.
 */
const report = {id: A, object_id: B, period_from: DAY, period_to: DAY, requests: [A]};
/**
 * The expected form after trimming; the row that uses it passes the name with a space on either
 * side.
 */
const proposal = {id: A, name: 'Ниша', unit: 'шт', qty: 1};

// prettier-ignore
const OPERATIONS: [request: string, call: Call, answer: Answer, body?: unknown][] = [
  ['GET /razu/status', t => t.razu.status(), [{available: true, stage: '', account_id: null}]],
  ['GET /razu/spaces', t => t.razu.spaces(), listOf('spaces', space)],
  ['POST /razu/spaces', t => t.razu.createSpace(S, 'Иван'), [space], {id: S, name: 'Иван'}],
  ['GET {o}/changes?after=0&limit=200', t => t.razu.pull(S, 0), [{records: [], cursor: 0, has_more: false, server_revision: 0}]],
  ['POST {o}/changes', t => t.razu.push(S, record), [{saved: [], server_revision: 0}], record],

  ['GET /razu/spaces', t => t.ownerName(S), [{spaces: [{...space, owner_name: 'Пётр'}]}, 'Пётр']],
  ['GET /razu/spaces', t => t.ownerName(S), [{spaces: [{...space, owner_name: null}]}, null]],
  ['GET /razu/spaces', t => t.ownerName(S), [{spaces: [space]}, 'Иван']],
  ['GET /razu/spaces', t => t.ownerName(S), [{spaces: [{id: S, name: 'Объекты бригады'}]}, null]],
  ['GET /razu/spaces', t => t.ownerName(A), [{spaces: [space]}, null]],
  ['PATCH {o}', t => t.setOwnerName(S, ' ИП  Иван'), [{id: S, name: 'x', owner_name: null}], {name: 'ИП Иван'}],
  ['GET {o}/members', t => t.members(S), listOf('members', said.member)],
  ['GET {o}/invites', t => t.invites(S), listOf('invites', said.invite)],
  ['POST {o}/invites', t => t.invite(S, A, [B], ''), [said.invite], {id: A, objects: [B]}],
  ['POST {o}/invites', t => t.invite(S, A, [], 'Юг', 0), [said.invite], {id: A, objects: [], name: 'Юг', color: 0}],
  ['POST {o}/invites/{A}/revoke', t => t.revokeInvite(S, A), OK],
  ['PATCH {o}/invites/{A}', t => t.renameInvite(S, A, 'Юг'), CHANGED, {name: 'Юг'}],
  ['PATCH {o}/invites/{A}', t => t.recolorInvite(S, A, 9), CHANGED, {color: 9}],
  ['PATCH {o}/members/{A}', t => t.recolor(S, A, 0), CHANGED, {color: 0}],
  ['PATCH {o}/members/{A}', t => t.rename(S, A, 'Юг'), [{id: A, name: 'Юг'}], {name: 'Юг'}],
  ['PUT {o}/members/{A}/objects', t => t.scope(S, A, [B]), OK, {objects: [B]}],
  ['POST {o}/members/{A}/revoke', t => t.revoke(S, A), OK],

  ['GET {o}/members/{A}/rates', t => t.rates(S, A), listOf('rates', said.rate)],
  ['GET {o}/members/{A}/rates?object={B}', t => t.rates(S, A, B), listOf('rates', said.rate)],
  ['PUT {o}/members/{A}/rates', t => t.saveRates(S, A, rates), SAVED_RATES, {rates}],
  ['PUT {o}/members/{A}/rates', t => t.saveRates(S, A, inherited, B), SAVED_RATES, {object_id: B, rates: inherited}],
  ['GET {o}/members/{A}/rates/history?work_type={B}&object=a%26b', t => t.rateHistory(S, A, B, 'a&b'), listOf('history', {...inherited[0], created_at: AT})],
  ['GET {o}/members/{A}/material-terms', t => t.materialTerms(S, A), [said.terms]],
  ['PUT {o}/members/{A}/material-terms', t => t.saveMaterialTerms(S, A, 'member'), [said.terms], {mode: 'member'}],
  ['PUT {o}/members/{A}/material-terms', t => t.saveMaterialTerms(S, A, 'inherit', B), [said.terms], {mode: 'inherit', object_id: B}],

  [`GET {o}/requests?status=pending&all_kinds=true&${WHOLE}`, t => t.requests(S, {}), REQUESTS],
  [`GET {o}/requests?object={A}&member={B}&limit=5&offset=0&all_kinds=true&${WHOLE}`, t => t.requests(S, {offset: 0, limit: 5, member: B, object: A, status: null}), REQUESTS],
  [`GET {o}/requests/to-apply?object={A}&all_kinds=true&${WHOLE}`, t => t.toApply(S, A), REQUESTS],
  [`GET {o}/requests/feed?limit=500&offset=0&${WHOLE}`, t => t.ownerFeed(S), REQUESTS],
  [`POST {o}/requests/lookup?${WHOLE}`, t => t.lookup(S, ids(250)), REQUESTS, {ids: ids(200)}],
  [`POST {o}/requests/{A}/approve?${WHOLE}`, t => t.approve(S, A), REQUEST],
  [`POST {o}/requests/{A}/approve?${WHOLE}&rates=before`, t => t.approve(S, A, 'before'), REQUEST],
  ['POST {o}/requests/{A}/reject', t => t.reject(S, A, LONG), REQUEST, {reason: LONG}],
  ['POST {o}/requests/{A}/applied', t => t.applied(S, A, records, 0), REQUEST, {records}],
  ['POST {o}/requests/{A}/applied', t => t.applied(S, A, records, 2), REQUEST, {records, gen: 2}],
  [`POST {o}/requests/{A}/edit?${WHOLE}`, t => t.ownerEdit(S, A, record), REQUEST, record],
  ['POST {o}/requests/{A}/consent', t => t.consent(S, A, false), REQUEST, {consent: false}],
  ['POST {o}/requests/{A}/unaccept', t => t.unaccept(S, A), REQUEST],
  ['POST {o}/requests/{A}/keep', t => t.keepAccepted(S, A), REQUEST, {note: ''}],
  ['POST {o}/requests/{A}/unaccept/confirm?gen=0', t => t.unacceptConfirm(S, A, 0), REQUEST],
  ['POST {o}/requests/{A}/unaccept/failed', t => t.unacceptFailed(S, A, ''), REQUEST, {error: 'ошибка'}],
  ['POST {o}/requests/{A}/proposals/{B}/accept?terms=true&handovers=true', t => t.proposalAccept(S, A, B, acceptance), REQUEST, acceptance],
  ['POST {o}/requests/{A}/proposals/{B}/reject?terms=true&handovers=true', t => t.proposalReject(S, A, B, 3, LONG), REQUEST, {owner_rev: 3, reason: CUT}],

  ['GET {o}/member-reports?status=submitted', t => t.memberReports(S), REPORTS],
  ['GET {o}/member-reports?member={A}', t => t.memberReports(S, {status: null, member: A}), REPORTS],
  ['POST {o}/member-reports/{A}/accept?handovers=true', t => t.acceptReport(S, A), [said.ownerReport]],
  ['POST {o}/member-reports/{A}/return', t => t.returnReport(S, A, LONG), [said.ownerReport], {reason: LONG}],
  ['GET {o}/settlement?object={A}', t => t.settlement(S, {object: A}), [{rows: [], members: []}]],
  ['GET {o}/payouts?offset=500&limit=500', t => t.payouts(S, {offset: 500}), PAYOUTS],
  ['GET {o}/payouts?limit=7&offset=0', t => t.payouts(S, {limit: 7, offset: 0}), PAYOUTS],
  ['POST {o}/payouts', t => t.createPayouts(S, record), PAYOUTS, record],
  ['POST {o}/payouts/{A}/edit', t => t.editPayout(S, A, record), [said.ownerPayout], record],
  ['POST {o}/payouts/{A}/cancel', t => t.cancelPayout(S, A), [said.ownerPayout], {reason: ''}],

  ['GET {o}/handovers?limit=500', t => t.handovers(S), [{handovers: [said.ownerHandover], enabled: true}]],
  ['POST {o}/handovers', t => t.createHandover(S, given), HANDOVER, {...given, note: CUT}],
  ['POST {o}/handovers/{A}/cancel', t => t.cancelHandover(S, A), HANDOVER, {reason: ''}],
  ['POST {o}/handovers/{A}/accept', t => t.acceptReturn(S, A), HANDOVER],
  ['POST {o}/handovers/{A}/reject', t => t.rejectReturn(S, A, ''), HANDOVER, {reason: 'Не получил'}],
  ['POST {o}/members/{B}/take-back', t => t.takeBack(S, B, given), HANDOVER, {...returned, note: CUT}],
  ['GET {o}/members/{A}/given?object={B}', t => t.given(S, A, B), [{rows: [said.givenRow]}, {enabled: false, rows: [said.givenRow]}]],

  ['PUT {o}/output-drafts', t => t.putOutputDrafts(S, []), [{saved: 0, skipped: 0}], {drafts: []}],
  ['GET {o}/commands/to-apply?cash=true&level=5', t => t.commandsToApply(S), listOf('commands', {id: A, kind: 'cash', payload: [1]})],
  ['GET {o}/commands/{A}', t => t.commandStatus(S, A), [{id: A, status: 'pending'}]],
  ['POST {o}/commands/{A}/applied', t => t.commandApplied(S, A, records), [7], {records}],
  ['POST {o}/commands/{A}/failed', t => t.commandFailed(S, A, LONG), [null], {error: CUT}],

  ['POST /razu/portal/inspect', t => t.inspectPortal('K7'), [{...said.portalClient, expires_at: AT}], {code: 'K7'}],
  ['POST /razu/portal/approve', t => t.approvePortal('K7'), [{...said.portalClient, approved: true}], {code: 'K7'}],
  ['POST /razu/portal/revoke', t => t.revokePortal(), OK],
  ['GET /razu/portal/requests', t => t.portalRequests(), [{requests: [{...said.portalRequest, choices: [10, 11]}, said.portalRequest, {...said.portalRequest, choices: [9, 10, 11]}]}, [said.portalRequest]]],
  ['POST /razu/portal/requests/{A}/approve', t => t.approvePortalRequest(A, 42), OK, {number: 42}],
  ['POST /razu/portal/requests/{A}/deny', t => t.denyPortalRequest(A), OK],
  ['GET /razu/portal/computers', t => t.portalComputers(), [{computers: [null, said.portalComputer]}, [said.portalComputer]]],
  ['POST /razu/portal/computers/{A}/revoke', t => t.revokePortalComputer(A), OK],

  ['POST /razu/shared/join', t => t.join('K7'), [{space: S, joined: true}], {code: 'K7'}],
  ['GET /razu/shared/spaces', t => t.sharedSpaces(), [{account_id: 2, spaces: [{id: S, name: 'Иван'}], payouts: true}]],
  ['GET {m}/objects', t => t.sharedObjects(S), listOf('objects', {id: A, name: 'Дом', address: null})],
  ['GET {m}/objects/{A}', t => t.sharedView(S, A), [{id: A, name: 'Дом', works: [{id: B, name: 'Ниша', unit: 'шт'}], materials: []}]],
  ['POST {m}/requests', t => t.createRequest(S, {...said.memberCommand, items: [], proposals: [{...proposal, name: ' Ниша '}]}), [said.memberRequest], {...said.memberCommand, items: [], proposals: [proposal]}],
  ['POST {m}/requests/{A}/cancel', t => t.cancelRequest(S, A), [said.memberRequest], {seen_owner_rev: 0}],
  ['POST {m}/requests/{A}/unaccept', t => t.askUnaccept(S, A, LONG), [said.memberRequest], {reason: CUT}],
  ['GET /razu/shared/requests?space={A}&limit=100', t => t.myRequests({space: A, limit: 100}), listOf('requests', said.memberRequest)],
  ['POST {m}/reports', t => t.submitReport(S, {...report, note: ''}), [said.memberReport], report],
  ['POST {m}/reports', t => t.submitReport(S, {...report, note: 'Всё'}), [said.memberReport], {...report, note: 'Всё'}],
  ['POST {m}/reports/{A}/withdraw', t => t.withdrawReport(S, A), [said.memberReport]],
  ['GET /razu/shared/reports', t => t.myReports(), listOf('reports', said.memberReport)],
  ['GET /razu/shared/payouts?limit=500', t => t.myPayouts(), [{payouts: [said.memberPayout]}, {payouts: [said.memberPayout], enabled: false}]],
  ['GET /razu/shared/handovers?offset=0&limit=500', t => t.myHandovers({offset: 0}), [{handovers: [said.memberHandover], enabled: true}]],
  ['POST {m}/handovers/{A}/receive', t => t.receiveHandover(S, A), [said.memberHandover]],
  ['POST {m}/handovers/{A}/dispute', t => t.disputeHandover(S, A, '  '), [said.memberHandover], {note: 'Не получил'}],
  ['POST {m}/handovers', t => t.createReturn(S, returned), [said.memberHandover], {...returned, note: CUT}],
];

// Runs after a failed test too, so the fake clock and the silenced `console.warn` of the time-out
// test don't reach the tests that follow.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// The default puts the reply in place of an undefined result, while a null result stays null, as
// the rows for `ownerName` need. A row of three elements leaves `body` undefined.
test.each(OPERATIONS)('%s', async (...[request, call, [reply, result = reply], body]) => {
  const {api, lines} = wired(reply);
  expect(await call(api)).toEqual(result);
  // Bodies are parsed so that the order of their keys doesn't matter. The request line stays text,
  // so the order of its query does.
  const sent = lines.map(line => (line.startsWith('{') ? (JSON.parse(line) as unknown) : line));
  // A call without a body must not send a content type either, so nothing is expected after the
  // request line.
  const content = body === undefined ? [] : ['Content-Type: application/json', body];
  // Comparing the whole list also fixes the number of requests: a second one would add a line and
  // fail the row.
  expect(sent).toEqual([spelled(request), ...content]);
});

// The owner's and the crew member's uploads have different paths and replies but must behave
// alike, so both go through the same two tests.
describe.each<[string, Call, unknown]>([
  [
    'PUT {o}/files/{A}',
    t => t.razu.upload(S, A, file),
    {id: A, sha256: 'a'.repeat(64), size: 1, mime: file.type},
  ],
  ['PUT {m}/objects/{A}/files/{B}', t => t.uploadFile(S, A, B, file), {id: B}],
])('%s', (request, call, reply) => {
  test('sends the file as one part', async () => {
    const {api, lines} = wired(reply);
    expect(await call(api)).toEqual(reply);
    // One line follows the request, with no JSON content type: the form has a single part, named
    // `upload`.
    expect(lines).toEqual([spelled(request), 'upload: f.jpg image/jpeg from a']);
  });

  test('gives up after a minute', async () => {
    vi.useFakeTimers();
    // `watcher` logs a failed step, and this failure is intended, so the warning is kept out of
    // the test's output.
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // A `fetch` that never settles plays the silent server. The catch is attached at once because
    // the rejection comes while the clock is being moved, before `failure` is awaited; without it
    // the rejection would count as unhandled.
    const failure = call(wired(reply, {fetch: () => new Promise(() => {})}).api).catch(String);
    // Equal to `FILE_TIMEOUT_MS`. The async form lets pending promises run, which matters because
    // the timer is set after the form has been awaited. It also relies on a small file: from 16
    // 000 bytes `send` adds a second for the upload, and the failure would come later than this.
    await vi.advanceTimersByTimeAsync(60_000);
    // `String` puts the error's name before its message, so the text is looked for inside the
    // result.
    expect(await failure).toContain('сервер не ответил вовремя');
  });
});

// Most of these values lie just past a limit: 2 ** 53 is the first integer that isn't safe, colour
// 10 follows the 9 that the table accepts, and 501 requests are one more than 500. A complaint in
// quotation marks is the name of the field that failed: `idPath` wraps each value as `{id}`, so a
// bad path value is told as `"id"`, whichever part of the path it was.
test.each<[Call, string]>([
  [t => t.razu.pull(S, -1), 'Некорректный курсор'],
  [t => t.razu.pull(S, 1.5), 'Некорректный курсор'],
  [t => t.razu.pull(S, 2 ** 53), 'Некорректный курсор'],
  [t => t.razu.push('..', record), '"id"'],
  [t => t.razu.upload(S, `${A}/x`, file), '"id"'],
  [t => t.approve(S, ''), '"id"'],
  [t => t.invite(S, 'x', []), '"id"'],
  [t => t.rates(S, A, 'x'), '"object"'],
  [t => t.saveMaterialTerms(S, A, 'member', 'x'), '"object_id"'],
  [t => t.proposalAccept(S, A, B, {...acceptance, object_work_id: 'x'}), '"object_work_id"'],
  [t => t.recolor(S, A, 10), '"color"'],
  [t => t.setOwnerName(S, ' '), 'Имя для бригады: от 1 до 80 символов'],
  [t => t.saveRates(S, A, inherited), '«Как у бригады» - только для объекта'],
  [t => t.approvePortalRequest(A, 9), '"number"'],
  [t => t.approvePortalRequest(A, 100), '"number"'],
  [t => t.submitReport(S, {...report, requests: []}), '"requests"'],
  [t => t.submitReport(S, {...report, requests: ids(501)}), '"requests"'],
  [t => t.createRequest(S, {...said.memberCommand, items: []}), 'Нет работ'],
])('%s sends nothing', async (call, complaint) => {
  const {api, lines} = wired();
  // The complaint must come as a rejected promise. A method that checks its arguments without
  // being async would throw from `call(api)` itself and fail here.
  await expect(call(api)).rejects.toThrow(complaint);
  // Shows that the refusal came from the client before a request, not from an answer.
  expect(lines).toEqual([]);
});

// Each row breaks the contract in its own way: one unreadable member spoils a list read without
// `rows`, an array stands where an object is due, `ok` is false, the body is empty, the digest is
// missing, or it is in capitals. A response's body can be read once, so each row has its own.
test.each<[Call, Response]>([
  [t => t.members(S), Response.json({members: [said.member, {}]})],
  [t => t.portalRequests(), Response.json([])],
  [t => t.revoke(S, A), Response.json({ok: false})],
  [t => t.commandApplied(S, A, []), new Response()],
  [t => t.razu.downloadVerified(S, A), new Response('x')],
  [
    t => t.razu.downloadVerified(S, A),
    new Response('x', {headers: {'X-Content-SHA256': 'A'.repeat(64)}}),
  ],
])('a bad reply to %s is told in Russian', async (call, reply) => {
  // The null answer plays no part, because the replaced `fetch` returns the row's response.
  const {api} = wired(null, {fetch: () => Promise.resolve(reply)});
  // Anchored at both ends, so that no English detail from the schema or the JSON parser can hang
  // on to the message.
  await expect(call(api)).rejects.toThrow(/^ответ сервера не по контракту$/);
});

// 250 reports end on a page of 50. 200 fill two pages exactly, so an empty third is needed to
// learn that they are over. 20 000 run into the last offset: 101 pages of 100 give 10 100, and the
// rest is not read.
test.each([
  [250, 3, 250],
  [200, 3, 200],
  [20_000, 101, 10_100],
])('%i reports take %i requests', async (held, requests, read) => {
  // Keeps the addresses in order; its length also tells the fake server how many pages it has
  // already given.
  const asked: string[] = [];
  const {api} = wired(null, {
    fetch(address) {
      // Worked out before the address is added, while `asked.length` still counts earlier pages.
      // With 250 held, the third request gets min(100, 250 - 200) = 50. The count doesn't go below
      // zero, because the client stops after the first short page.
      const length = Math.min(100, held - 100 * asked.length);
      asked.push(address);
      // One report repeated is enough, since the test looks at how many come back and not at
      // which.
      return Promise.resolve(Response.json({reports: Array(length).fill(said.ownerReport)}));
    },
  });
  expect(await api.allMemberReports(S, 'accepted')).toHaveLength(read);
  expect(asked).toHaveLength(requests);
  // The third request is the last one that all three rows make. Its offset of 200 shows that the
  // pages follow each other without a gap, and its status that the caller's choice replaced the
  // default.
  expect(asked[2]).toBe(spelled('{o}/member-reports?status=accepted&limit=100&offset=200'));
});
