/*
 * Checks how a dictated result becomes one record for the owner, up to the saved draft. A heard
 * result is turned into form state once, tests override the fields they are about, and the record
 * built from it is compared or its refusal matched by text. The last two tests go through the job
 * ledger in a memory database instead, because the day and the one-time sending depend on a stored
 * job.
 */
import {expect, it} from 'vitest';
import {enqueueJob, liveJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {listDrafts} from '#/team/member/drafts/free-drafts';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {CABLE, PIPE, shareObject, SOCKET} from '../../../tests/team/shared-object';
import type {VoiceEntry} from './voice-form';
import {sendVoiceRecord, voiceDay, voiceEntry, voiceRecord} from './voice-form';

const said = (work_name: string, work_match: string | null, qty: number) => ({
  work_name,
  work_match,
  qty,
  unit: 'м2',
  price: 0,
  amount: 0,
  confidence: 1,
  spoken_price: null,
});
/**
 * The two cable items merge to 0.1 + 0.2 = 0.3. The plaster and the sockets, which have no volume,
 * both end up among the unmatched, in this order.
 */
const HEARD = {
  transcript: 'за день',
  items: [
    said('кабель', CABLE.id, 0.1),
    said('штукатурка', PIPE.id, 2.5),
    said('ещё кабель', CABLE.id, 0.2),
    said('розетки', SOCKET.id, 0),
  ],
  writeoffs: [],
  warnings: [],
};
const NO_WORK = 'Нет работ из прайса объекта';
const GONE = 'Этой работы уже нет в прайсе объекта - выберите другую';

/**
 * Shared by the tests below, so they spread it into new objects and must not change it in place.
 */
const heard = voiceEntry(shareObject(memoryDb()), HEARD);
const record = (typed: Partial<VoiceEntry> = {}) =>
  voiceRecord('2026-03-10', {...heard, ...typed}, [CABLE, SOCKET]);
/**
 * Gives every unmatched item the same work, so a volume missing from one of them is enough for a
 * refusal.
 */
const choosing = (ref: string) => ({unmatched: heard.unmatched.map(item => ({...item, ref}))});

it('adds up what names one work, and passes the rest on in the note', () => {
  expect(record({note: ' Второй этаж '})).toMatchObject({
    items: [{ref: CABLE.id, label: 'Прокладка кабеля (м)', qty: 0.3}],
    note: 'Второй этаж. Не нашлось в прайсе: Штукатурка 2,5\u00a0м2; Розетки',
  });
});

// A corrected item is filtered out before matching, so only the sockets count as work. With
// nothing but the correction left, the record is empty and refused.
it('tells the owner of a correction in words, and counts it for no new work', () => {
  const wrong = {...said('кабель', CABLE.id, 12), is_correction: true, was_qty: 22};
  const told = (...items: object[]) =>
    voiceEntry(shareObject(memoryDb()), {...HEARD, transcript: 'было не 22, а 12', items});
  const send = (entry: VoiceEntry) => voiceRecord('2026-03-10', entry, [CABLE, SOCKET]);
  expect(send(told(wrong, said('розетки', SOCKET.id, 4)))).toMatchObject({
    items: [{ref: SOCKET.id, qty: 4}],
    note: 'Поправка к записанному раньше: «было не 22, а 12»',
  });
  expect(() => send(told(wrong))).toThrow('Поправку внесите в свою прежнюю запись');
});

// The sockets were heard without a volume, so their field starts empty and 4 is typed here: 0.3 +
// 2.5 + 4 = 6.8. With both items assigned, nothing is left for the note.
it('adds an item to the work chosen for it', () => {
  const {unmatched} = choosing(CABLE.id);
  const sockets = {...unmatched[1]!, typed: '4'};
  expect(record({unmatched: [unmatched[0]!, sockets]})).toMatchObject({
    items: [{ref: CABLE.id, qty: 6.8}],
    note: '',
  });
});

it('leaves out a heard work whose volume was cleared', () => {
  const cleared = {...heard.lines[0]!, ref: SOCKET.id, typed: ' '};
  expect(record({lines: [...heard.lines, cleared]}).items).toMatchObject([{ref: CABLE.id}]);
});

// The messages are matched as substrings. An unreadable number counts as 0 and is refused under
// the name of its work, while a cleared heard line just drops out and leaves no work at all.
it.each<[string, Partial<VoiceEntry>, string]>([
  ['a cleared volume', {lines: [{...heard.lines[0]!, typed: ''}]}, NO_WORK],
  ['a chosen work without one', choosing(SOCKET.id), 'Проверьте число: «Розетка»'],
  ['an unreadable one', {lines: [{...heard.lines[0]!, typed: '2,5,'}]}, 'Проверьте число: «Прок'],
  ['a damaged result', voiceEntry({view: null}, {items: 1}), NO_WORK],
  ['a work that is no longer listed', choosing(PIPE.id), GONE],
  ['too long a note', {unmatched: [], note: 'я'.repeat(501)}, 'длиннее 500 символов (501)'],
])('refuses %s', (_, typed, message) => expect(() => record(typed)).toThrow(message));

it.each([
  [undefined, '2026-03-10'],
  ['2026-03-09', '2026-03-09'],
])('dates a recording of 10 March with %s named in it by %s', (work_date, day) => {
  const [db, deps] = [memoryDb(), fixedDeps()];
  const context = {kind: 'voice_output', object_id: null, ctx: {}} as const;
  const job = enqueueJob(db, {payload_uri: null, context}, deps);
  takeJob(db, job, 0);
  // JSON.stringify drops an undefined work_date, so the first row stores a result that names no
  // day.
  settleJob(db, job, {status: 'done', result_json: JSON.stringify({...HEARD, work_date})});
  expect(voiceDay(liveJob(db, job)!)).toBe(day);
});

it('turns the job into one draft, and keeps it while a work is gone', () => {
  const [db, deps] = [memoryDb(), fixedDeps()];
  const object = shareObject(db);
  const context = {kind: 'voice_output', object_id: null, ctx: {}} as const;
  const job = enqueueJob(db, {payload_uri: null, context}, deps);
  takeJob(db, job, 0);
  settleJob(db, job, {status: 'done'});
  // The object was read before the price list changes below, yet the works are looked up afresh in
  // the database at each call. A refusal there comes before the job is touched, so the job can
  // still be sent later.
  const send = () => sendVoiceRecord(db, job, object, record(), deps);

  shareObject(db, {works: [SOCKET]});
  expect(send).toThrow(GONE);
  shareObject(db);
  send();
  expect(send).toThrow('уже проведена или отброшена');
  expect(liveJob(db, job)).toBeNull();
  expect(listDrafts(db)).toMatchObject([{kind: 'work', body: {items: [{qty: 0.3}]}}]);
});
