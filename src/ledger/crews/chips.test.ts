/*
 * Checks which chip a crew's request shows to the member and to the owner, and whether it calls
 * for the owner to act. The tables feed request states through `brigadeChip` for one side or both
 * and compare key, label and detail. Many rows set several fields at once, because what they pin
 * down is which field wins.
 */
import {expect, test} from 'vitest';
import type {ChipKey, RequestState} from './chips';
import {brigadeChip, needsOwner} from './chips';

/**
 * The chips only ask whether a moment is set, so one value serves for all of them.
 */
const AT = '2026-03-05T10:00:00.000Z';
/**
 * No rule names this status: whatever is neither accepted, closed nor a draft counts as waiting.
 */
const pending = (more: Partial<RequestState>) => ({status: 'pending', ...more});
const accepted = (more: Partial<RequestState>) => ({status: 'approved', ...more});

// `cancelling` reads as sent, since the owner may still act until it is cancelled. A failed
// posting shows to the owner alone, and only while the status is `approved`; once `applied`, an
// old error no longer counts. An `owner_rev` of 0 means no correction by the owner.
test.each<[RequestState, member: ChipKey, owner: ChipKey, ownerActs: boolean]>([
  [{status: 'draft'}, 'draft', 'draft', false],
  [{status: 'cancelling'}, 'sent', 'sent', true],
  [{status: 'cancelled', owner_rev: 1}, 'cancelled', 'cancelled', false],
  [{status: 'rejected', unaccepted_at: AT}, 'rejected', 'rejected', false],
  [pending({owner_rev: 1, replaced_at: AT}), 'owner_replaced', 'owner_edited', false],
  [
    pending({owner_rev: 1, after_owner_edit: true}),
    'member_after_owner',
    'member_after_owner',
    true,
  ],
  [pending({owner_rev: 1, unaccepted_at: AT}), 'owner_edited', 'owner_edited', false],
  [pending({unaccepted_at: AT}), 'unaccepted', 'unaccepted', true],
  [pending({owner_rev: 1, access_ended: true}), 'closed', 'closed', false],
  [accepted({apply_error: 'нет работы'}), 'accepted', 'not_posted', true],
  [{status: 'applied', apply_error: 'нет работы'}, 'accepted', 'accepted', false],
  [accepted({unaccept_requested_at: AT}), 'unaccept_requested', 'unaccept_requested', true],
  [accepted({unaccept_requested_at: AT, unaccept_answer: 'kept'}), 'kept', 'kept', false],
  [
    accepted({unaccept_requested_at: AT, unaccept_phase: 'requested'}),
    'unaccepting',
    'unaccepting',
    false,
  ],
  [accepted({unaccept_phase: 'failed'}), 'unaccept_failed', 'unaccept_failed', true],
  [accepted({unaccept_phase: 'requested', fix_pending: true}), 'fixing', 'fixing', false],
  [accepted({unaccept_phase: 'failed', fix_pending: true}), 'fix_failed', 'fix_failed', false],
  [accepted({fixed_at: AT, owner_rev: 1}), 'fixed', 'fixed', false],
  [accepted({fixed_at: AT, owner_rev: 0}), 'accepted', 'accepted', false],
])('%j is %s to the member and %s to the owner', (state, member, owner, ownerActs) => {
  expect(brigadeChip(state, 'member').key).toBe(member);
  expect(brigadeChip(state, 'owner').key).toBe(owner);
  // Asked of the owner's chip, because `not_posted` never comes up on the member's side.
  expect(needsOwner(brigadeChip(state, 'owner'))).toBe(ownerActs);
});

test('each side reads its own words, and only the owner what went wrong on his phone', () => {
  // `fix_failed` alone, without `fix_pending`, is enough to tell a failed fix from a failed undo.
  // The spaces around the error check that details are trimmed.
  const state = accepted({unaccept_phase: 'failed', fix_failed: true, unaccept_error: ' занято '});
  expect([brigadeChip(state, 'member'), brigadeChip(state, 'owner')]).toEqual([
    {key: 'fix_failed', tone: 'bad', label: 'заказчик исправляет запись', detail: null},
    {key: 'fix_failed', tone: 'bad', label: 'исправить не вышло', detail: 'занято'},
  ]);
});

test.each<[Partial<RequestState>, string | null]>([
  [{}, null],
  [{not_repaid: true}, 'без компенсации'],
  [{owner_rev: 1}, 'изменил заказчик'],
  [{owner_rev: 1, after_owner_edit: true}, null],
  [{owner_rev: 1, replaced_at: AT}, 'ваша правка заменена правкой заказчика'],
])('a crew reads of a record accepted with %j: %s', (state, detail) => {
  // The label is the same in these rows; the detail alone tells the member about a correction or
  // missing compensation. A later edit of his own silences the owner's, unless that edit was
  // replaced.
  expect(brigadeChip(accepted(state), 'member').detail).toBe(detail);
});

test.each<[RequestState, string | null]>([
  [{status: 'rejected', reject_reason: 'не тот этаж'}, 'не тот этаж'],
  [accepted({apply_error: 'нет работы'}), 'нет работы'],
  [pending({unaccepted_at: AT, unaccept_reason: 'ошибся'}), 'ошибся'],
  [accepted({unaccept_answer: 'kept', unaccept_note: 'всё верно'}), 'всё верно'],
  [accepted({unaccept_answer: 'kept', unaccept_note: '  '}), null],
  [pending({reject_reason: 'прежняя причина'}), null],
])('the detail of %j is %s', (state, detail) => {
  // A reason shows only under the chip it belongs to, so an old `reject_reason` is silent once the
  // request waits again. A note of blanks counts as none.
  expect(brigadeChip(state, 'owner').detail).toBe(detail);
});
