/*
 * Checks the wording and the buttons of a draft's card for each status, with and without a started
 * send or an error. The `draft` helper builds a purchase, and the last test turns it into a record
 * of the member's own books.
 */
import {expect, it} from 'vitest';
import {kopecks, timesPrice} from '#/domain';
import type {Draft} from '#/team/member/drafts/draft-format';
import {DraftBody} from '#/team/member/drafts/draft-format';
import {PIPE} from '../../../tests/team/shared-object';
import type {DraftAction} from './draft-card';
import {draftActions, draftTexts} from './draft-card';

function draft(status: Draft['status'], attempted: boolean, error: string | null = null) {
  // One item is on the owner's list, with a label and neither unit nor price; the other is off it,
  // with a name, a unit and a price. Together they take both ways through the item text.
  const items = [
    {ref: PIPE.id, label: 'Гофра', qty: 2.5},
    {ref: null, name: 'Дюбель', unit: 'шт', qty: 100, price: 150},
  ];
  const entered = {date: '2026-03-05', items, note: '', customer: false, files: []};
  const body = DraftBody.parse({...entered, object_name: 'Дом', paid_by: 'member', attempted});
  // The reason is there whatever the status, so the tests also show that a reason alone adds no
  // fault to a draft that wasn't rejected.
  const free = {reject_reason: 'нет чека', record_id: null};
  return {kind: 'purchase', status, body, error, ...free} as const;
}

// The rows with status 'draft' matter most. Once `attempted` is set, edit and delete give way to
// return, and an error adds retry and the local deletion. An error also turns the word from
// 'отправляется' back to the plain status. The expected actions are compared in order.
it.each<[...Parameters<typeof draft>, word: string, DraftAction[]]>([
  ['draft', false, null, 'ещё не отправлено', ['edit', 'delete']],
  ['draft', true, null, 'отправляется', ['return']],
  ['draft', true, 'отказ', 'ещё не отправлено', ['return', 'retry', 'deleteLocally']],
  ['draft', false, 'отказ', 'ещё не отправлено', ['edit', 'retry', 'deleteLocally', 'delete']],
  ['pending', true, null, 'отправлено', ['return']],
  ['rejected', true, null, 'отклонено', ['edit', 'delete']],
  ['cancelled', true, null, 'отменено', ['edit', 'delete']],
  ['applied', true, null, 'принято', []],
])('a record in status %s, attempted: %s, error: %s', (status, attempted, error, word, actions) => {
  const shown = draft(status, attempted, error);
  expect(draftTexts(shown).head).toBe(`Закупка · 05.03.2026 · ${word}`);
  expect(draftActions(shown)).toEqual(actions);
});

it('tells what was bought, who paid, and why it came back', () => {
  expect(draftTexts(draft('rejected', true))).toMatchObject({
    lines: ['Дом', 'Гофра: 2,5', `Дюбель: 100\u00a0шт${timesPrice(kopecks(150))}`, 'Оплатил сам'],
    faults: ['Причина: нет чека'],
  });
  expect(draftTexts(draft('draft', true, 'отказ')).faults).toEqual(['Не отправлено: отказ']);
});

it("sends him to the object with a record of his own books, which this list can't change", () => {
  const own = {...draft('pending', true), kind: 'writeoff', record_id: PIPE.id} as const;
  // Such a record would offer return while pending if it weren't bound to the member's books.
  expect(draftActions(own)).toEqual([]);
  expect(draftActions({...own, status: 'draft', error: 'отказ'})).toEqual(['retry']);
  const {head, lines} = draftTexts(own);
  expect(head).toBe('Списание · 05.03.2026 · отправлено');
  expect(lines.at(-1)).toBe('Поправить или удалить - на самом объекте.');
  // When unheard, the word changes and the last line, which sends the member to the object, is
  // dropped; an applied record loses that line too.
  expect(draftTexts(own, true)).toMatchObject({
    head: 'Списание · 05.03.2026 · доступ закрыт',
    lines: lines.slice(0, -1),
  });
  expect(draftTexts({...own, status: 'applied'}).lines).toEqual(lines.slice(0, -1));
});
