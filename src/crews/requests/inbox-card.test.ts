/*
 * Pins down what the card and the list of requests say about a request, going by its state alone.
 * Each case lays a few fields over a default request and compares the flags or sentences that come
 * out. No database takes part, so a row shows all that its result depends on beyond the defaults.
 */
import {describe, expect, it} from 'vitest';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {AT, uuid} from '../../../tests/server/team-replies';
import {ITEM_LINE, requestWith, WORK_LINE} from '../../../tests/team/owner-requests';
import {
  bookingNote,
  correctionNote,
  crewMoneyNote,
  inboxFlags,
  missingRateNote,
  termsLine,
  undoTexts,
} from './inbox-card';
import {lineText, requestTitle} from './request-lines';

type Fields = Partial<OwnerRequest>;

/**
 * Work in the books that the crew asks to have undone. Later rows add an answer or a phase to it,
 * and the request for undoing must then give way to the newer state.
 */
const ASKED: Fields = {
  status: 'applied',
  unaccept_requested_at: AT,
  unaccept_reason: 'не тот объём',
};
const BOUGHT: Fields = {kind: 'purchase', paid_by: 'member', record_entity: 'purchases'};
const USED: Fields = {materials: [{name: 'Кабель', unit: 'м', qty: 2}]};
/**
 * Carries no status, so that each row says whether the proposal is still open.
 */
const PROPOSAL = {id: uuid(5), name: 'Ниша', unit: 'шт', qty: 1};
/**
 * Amounts and units may be joined by special spaces. Any whitespace becomes a plain space here, so
 * the expected lines can be typed normally.
 */
const plain = (text: string | null) => text?.replaceAll(/\s/g, ' ');

describe('the card of a request', () => {
  // The last column holds the raised flags in the order in which inboxFlags returns them, so
  // reordering its fields fails these rows. An approved request is postable and an applied one
  // isn't. A request in a report is pending but no longer editable. After the answer 'kept' the
  // acceptance can be undone again, while 'undone' makes the request editable as if it had never
  // been accepted.
  it.each<[string, Fields, string]>([
    ['waiting', {}, 'pending editable'],
    ['in a report', {report_id: uuid(2)}, 'pending inReport'],
    ['of a new kind', {kind: 'unknown'}, 'pending unsupported'],
    ['proposing', {proposals: [{...PROPOSAL, status: 'open'}]}, 'pending editable proposalsOpen'],
    ['done proposing', {proposals: [{...PROPOSAL, status: 'rejected'}]}, 'pending editable'],
    ['bought on top', {...BOUGHT, material_terms: 'given_only'}, 'pending editable consentOffered'],
    ['rejected', {status: 'rejected'}, ''],
    ['approved', {status: 'approved'}, 'accepted undoable postable'],
    ['approved, of a new kind', {status: 'approved', kind: 'unknown'}, 'unsupported accepted'],
    ['being undone', {status: 'approved', unaccept_phase: 'requested'}, 'accepted undoOpen'],
    ['asked back', ASKED, 'accepted asked undoOpen'],
    ['kept', {...ASKED, unaccept_answer: 'kept'}, 'accepted undoable'],
    ['undone', {...ASKED, status: 'pending', unaccept_answer: 'undone'}, 'pending editable'],
    [
      'being fixed',
      {status: 'applied', unaccept_phase: 'requested', fix_pending: true},
      'accepted undoOpen fixing',
    ],
  ])('%s', (_, fields, raised) => {
    const flags = Object.entries(inboxFlags(requestWith(fields)));
    // Keeps the names of the flags that are on; a rejected request raises none and gives an empty
    // string.
    expect(flags.flatMap(([flag, on]) => (on ? flag : [])).join(' ')).toBe(raised);
  });

  // The advice depends on how far the record has gone. Outside a report the acceptance can simply
  // be undone, in an unbilled report the report has to be returned as well, and after billing only
  // the crew's next record can make up for an excess.
  it.each([
    [null, false, /^Ошибка в записи\? Отмените приёмку/],
    [uuid(2), false, /отмените приёмку и верните отчёт/],
    [uuid(2), true, /приёмку уже не отменить.* Записано лишнее\? .* из следующей записи бригады/],
  ])('leads to the correction in report %s, accepted %s', (report_id, isBilled, note) => {
    const request = requestWith({status: 'applied', report_id});
    expect(correctionNote(request, isBilled)).toMatch(note);
    expect(correctionNote(request, isBilled)).toContain('Не тот объект или зона? Поправьте их');
  });

  const failed: Fields = {unaccept_phase: 'failed', unaccept_error: 'уже списан'};
  // The texts are compared in the order of the fields that undoTexts returns, with empty ones left
  // out, and no undo at all gives an empty list. In the fourth row an undo has begun after the
  // crew was refused, so their reason is no longer shown. A pending fix changes the title too,
  // while a failed one changes only the sentence.
  it.each<[Fields, unknown[]]>([
    [{}, []],
    [ASKED, ['Бригада просит отменить приёмку', '«не тот объём»']],
    [
      {...ASKED, ...failed},
      ['Бригада просит отменить приёмку', '«не тот объём»', 'Отменить не вышло: уже списан'],
    ],
    [
      {...ASKED, unaccept_answer: 'kept', unaccept_phase: 'requested'},
      ['Отмена приёмки', expect.stringMatching(/^Отмена начата/)],
    ],
    [
      {unaccept_phase: 'requested', fix_pending: true},
      ['Исправление записи', expect.stringMatching(/^Исправление применяется/)],
    ],
    [
      {...failed, fix_failed: true},
      ['Отмена приёмки', 'Исправить не вышло: уже списан - повторите исправление в кабинете'],
    ],
  ])('tells how an undo stands: %o', (fields, texts) => {
    const undo = undoTexts(requestWith({status: 'applied', ...fields}));
    expect(Object.values(undo ?? {}).filter(Boolean)).toEqual(texts);
  });

  // A purchase paid by the crew is promised back unless the customer pays or the terms leave
  // material to the crew. With 'given_only' it takes the owner's consent, as the last two rows
  // show.
  it.each<[Fields, boolean]>([
    [{}, true],
    [{customer: true}, false],
    [{material_terms: 'member'}, false],
    [{material_terms: 'given_only'}, false],
    [{material_terms: 'given_only', consent: true}, true],
  ])('promises compensation only where it will be paid: %o', (fields, promised) => {
    expect(crewMoneyNote(requestWith({...BOUGHT, ...fields}))).toBe(
      `Оплатила бригада${promised ? ' - войдёт в отчёт бригады к компенсации' : ''}`,
    );
  });

  // Null means that nothing of the request will enter the books, so nothing is promised. In the
  // last row the crew's own material stays out but the work doesn't, and the sentence names only
  // the work.
  it.each<[Fields, string | null]>([
    [{}, 'В учёт и итоги войдёт после приёмки.'],
    [{status: 'rejected'}, null],
    [BOUGHT, 'В учёт и итоги войдёт после приёмки.'],
    [{...BOUGHT, material_terms: 'member'}, null],
    [{...BOUGHT, customer: true}, null],
    [{kind: 'writeoff', record_entity: 'writeoffs', material_terms: 'member'}, null],
    [
      {...USED, record_entity: 'outputs', material_terms: 'member'},
      'Работа войдёт в учёт и итоги после приёмки.',
    ],
  ])('promises for the books only what will enter them: %o', (fields, promise) => {
    expect(bookingNote(requestWith(fields))).toBe(promise);
  });

  it('tells of works without a rate', () => {
    const unpaid = {...WORK_LINE, brigade_amount: null};
    // The first line has an amount and must not be named for it. The last two share a name, which
    // must appear once: 'Штроба, Щит'.
    const lines = [WORK_LINE, unpaid, {...unpaid, name: 'Щит'}, {...unpaid, name: 'Щит'}];
    expect(missingRateNote(requestWith({lines}))).toMatch(/ не задана: Штроба, Щит\. /);
    expect(missingRateNote(requestWith({lines: [WORK_LINE]}))).toBeNull();
    expect(missingRateNote(requestWith({lines, status: 'rejected'}))).toBeNull();
  });

  it('calls the terms fixed once the request is accepted', () => {
    // The same terms are read in three states: waiting, accepted, and accepted within a report,
    // where the line has to end with the fixing itself. Without special terms there is no line at
    // all.
    const own = {...BOUGHT, material_terms: 'member'};
    expect(termsLine(requestWith(own))).toMatch(/не войдёт$/);
    expect(termsLine(requestWith({...own, status: 'applied'}))).toContain('зафиксировано');
    const billed = termsLine(requestWith({...own, status: 'applied', report_id: uuid(2)}));
    expect(billed).toMatch(/зафиксировано при приёмке$/);
    expect(termsLine(requestWith({status: 'applied'}))).toBeNull();
  });
});

describe("the list of an object's requests", () => {
  // Amounts that are null drop out of the line together with their words. Only the purchase shows
  // a sum, 20 m at 12,50 ₽ making 250 ₽, while the same item written off shows just its quantity.
  it.each<[Fields, string, string]>([
    [{lines: [WORK_LINE]}, 'Работы', 'Штроба: 10 м · по вашей цене 900 ₽ · бригаде 540 ₽'],
    [{lines: [{...WORK_LINE, owner_amount: null, brigade_amount: null}]}, 'Работы', 'Штроба: 10 м'],
    [{kind: 'purchase', lines: [ITEM_LINE]}, 'Закупка', 'Гофра: 20 м × 12,50 ₽ = 250 ₽'],
    [{kind: 'writeoff', lines: [ITEM_LINE]}, 'Списание', 'Гофра: 20 м'],
  ])('shows %o', (fields, title, line) => {
    const req = requestWith(fields);
    expect(requestTitle(req)).toBe(`${title} · 01.03.2025`);
    expect(plain(lineText(req, req.lines[0]!))).toBe(line);
  });
});
