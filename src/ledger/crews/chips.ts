/**
 * Turns the state of a crew's request into a small chip: a key, a tone, a label worded for the
 * side that reads it, and an optional detail. The key is settled first, by checks whose order
 * decides which fact wins when several are set; label, tone and detail then follow from it. The
 * same state may give the member and the owner different keys. Whether the owner has to act is
 * judged by the key alone, and an open undo is told straight from the state.
 */
type ChipSide = 'member' | 'owner';

type Tone = 'muted' | 'info' | 'attention' | 'bad' | 'ok';
type Text = string | null;

/** Where a crew's request stands, as the server or the member's draft tells it. */
export interface RequestState {
  status: string;
  /** The member's access ended before the owner had it or answered. */
  access_ended?: boolean;
  /**
   * Outranks everything else: only accepted or not accepted is told apart then.
   */
  from_earlier_account?: boolean;
  apply_error?: Text;
  reject_reason?: Text;
  /**
   * Null and 0 both mean that the owner has changed nothing.
   */
  owner_rev?: number | null;
  after_owner_edit?: boolean | null;
  /** When the owner's version replaced a newer edit of the member. */
  replaced_at?: Text;
  unaccept_requested_at?: Text;
  unaccept_reason?: Text;
  unaccept_answer?: Text;
  unaccept_note?: Text;
  /**
   * `requested` and `failed` have chips of their own. For an open undo, any phase that isn't empty
   * counts.
   */
  unaccept_phase?: Text;
  unaccept_error?: Text;
  unaccepted_at?: Text;
  fix_pending?: boolean | null;
  fix_failed?: boolean | null;
  fixed_at?: Text;
  not_repaid?: boolean;
}

/** The crew's wish to undo the acceptance is unanswered, or an undo has begun. */
export function hasOpenUndo({
  unaccept_requested_at,
  unaccept_answer,
  unaccept_phase,
}: Omit<RequestState, 'status'>): boolean {
  // A phase that is set decides alone, even if the wish was answered with `kept`. Without one, a
  // wish counts until any answer comes.
  return Boolean(unaccept_phase ?? (unaccept_requested_at && !unaccept_answer));
}

/**
 * The order in a row is tone, member's words, owner's words. `satisfies` checks the rows yet keeps
 * the exact keys, from which `ChipKey` is made, so a new chip is added here first.
 */
const CHIPS = {
  draft: ['muted', 'ещё не отправлено', 'черновик'],
  sent: ['info', 'отправлено заказчику', 'ждёт приёмки'],
  owner_edited: ['attention', 'изменил заказчик', 'вы изменили'],
  owner_replaced: ['attention', 'ваша правка заменена правкой заказчика', 'вы изменили'],
  member_after_owner: [
    'attention',
    'вы изменили после правки заказчика',
    'изменил исполнитель после вашей правки',
  ],
  unaccept_requested: ['attention', 'просите отменить приёмку', 'просит отменить приёмку'],
  unaccepting: [
    'attention',
    'заказчик отменяет приёмку',
    'приёмка отменяется - ждёт телефона владельца',
  ],
  unaccept_failed: ['bad', 'заказчик отменяет приёмку', 'отменить приёмку не вышло'],
  unaccepted: ['attention', 'приёмка отменена - можно изменить', 'приёмка отменена'],
  kept: ['ok', 'заказчик оставил приёмку', 'приёмка оставлена'],
  accepted: ['ok', 'принято заказчиком', 'принято'],
  not_posted: ['bad', 'принято заказчиком', 'принято, не проведено'],
  rejected: ['bad', 'отклонено заказчиком', 'отклонено'],
  cancelled: ['muted', 'отменено', 'отменено'],
  closed: ['muted', 'доступ закрыт', 'доступ закрыт'],
  earlier: ['attention', 'с прежнего аккаунта', 'с прежнего аккаунта'],
  earlier_accepted: ['ok', 'принято с прежнего аккаунта', 'принято с прежнего аккаунта'],
  fixing: ['attention', 'заказчик исправляет запись', 'исправление ждёт телефона владельца'],
  fix_failed: ['bad', 'заказчик исправляет запись', 'исправить не вышло'],
  fixed: ['ok', 'принято · изменил заказчик', 'исправлено, принято'],
} satisfies Record<string, [tone: Tone, member: string, owner: string]>;

export type ChipKey = keyof typeof CHIPS;

export interface RequestChip {
  key: ChipKey;
  label: string;
  tone: Tone;
  detail: string | null;
}

export function brigadeChip(state: RequestState, side: ChipSide): RequestChip {
  const key = keyOf(state, side);
  const [tone, member, owner] = CHIPS[key];
  const label = side === 'member' ? member : owner;
  // Blank text becomes null, so a caller has one case of no detail to handle.
  return {key, label, tone, detail: detailOf(key, state, side)?.trim() || null};
}

/**
 * A new chip that waits for the owner must be added here too, or it will not count as his to act
 * on.
 */
const FOR_OWNER: readonly ChipKey[] = [
  'sent',
  'member_after_owner',
  'unaccept_requested',
  'unaccepted',
  'unaccept_failed',
  'not_posted',
];

/**
 * Give it the owner's chip: a posting that failed reads as plain `accepted` on the member's side.
 */
export function needsOwner({key}: Pick<RequestChip, 'key'>): boolean {
  return FOR_OWNER.includes(key);
}

function keyOf(state: RequestState, side: ChipSide): ChipKey {
  const {status} = state;
  const isAccepted = status === 'approved' || status === 'applied';
  if (state.from_earlier_account) return isAccepted ? 'earlier_accepted' : 'earlier';
  if (isAccepted) return acceptedKey(state, side);
  // Comes before the check of ended access: a request already refused or cancelled keeps that
  // answer.
  if (status === 'rejected' || status === 'cancelled') return status;
  if (state.access_ended) return 'closed';
  // Also after a send has begun: on a bad network the owner may not have it for days.
  return status === 'draft' ? 'draft' : waitingKey(state, side);
}

function acceptedKey(state: RequestState, side: ChipSide): ChipKey {
  // The phase is checked before the wish that led to it, so a wish still unanswered doesn't hide
  // an undo under way or failed.
  if (state.unaccept_phase === 'failed') {
    return state.fix_failed || state.fix_pending ? 'fix_failed' : 'unaccept_failed';
  }
  if (state.unaccept_phase === 'requested') return state.fix_pending ? 'fixing' : 'unaccepting';
  if (state.unaccept_requested_at && !state.unaccept_answer) return 'unaccept_requested';
  // Comes before `kept`, so the owner sees an acceptance that was not posted even after he
  // answered a wish to undo it.
  if (side === 'owner' && state.status === 'approved' && state.apply_error) return 'not_posted';
  if (state.unaccept_answer === 'kept') return 'kept';
  // Both are needed: `fixed_at` with an `owner_rev` of 0 stays `accepted`.
  return state.fixed_at && state.owner_rev ? 'fixed' : 'accepted';
}

function waitingKey(state: RequestState, side: ChipSide): ChipKey {
  // The owner isn't told that his version replaced the member's; with an `owner_rev` he reads that
  // he edited it.
  if (side === 'member' && state.replaced_at) return 'owner_replaced';
  // Must precede the check of `owner_rev`, which is still set after the member's later edit and
  // would hide that it is the owner's turn.
  if (state.after_owner_edit) return 'member_after_owner';
  if (state.owner_rev) return 'owner_edited';
  // An undone acceptance shows only while neither side has edited since by these marks; any of
  // them wins over it.
  return state.unaccepted_at ? 'unaccepted' : 'sent';
}

const NOT_REPAID = 'без компенсации';

/** What the owner had corrected before he accepted it, and the member may count on as he entered it. */
function ownersPart({owner_rev, after_owner_edit, replaced_at}: RequestState): Text {
  // A replaced edit is told even where `after_owner_edit` is set, which would otherwise silence
  // the owner's part.
  if (replaced_at) return CHIPS.owner_replaced[1];
  return owner_rev && !after_owner_edit ? CHIPS.owner_edited[1] : null;
}

function detailOf(key: ChipKey, state: RequestState, side: ChipSide): Text | undefined {
  switch (key) {
    case 'rejected':
      return state.reject_reason;
    case 'unaccept_failed':
    case 'fix_failed':
      // The member gets no error text, as his label speaks only of what the owner is doing.
      return side === 'owner' ? state.unaccept_error : null;
    case 'not_posted':
      return state.apply_error;
    case 'unaccept_requested':
    case 'unaccepted':
      return state.unaccept_reason;
    case 'kept':
      return state.unaccept_note;
    case 'accepted':
      // For a member with `not_repaid` and an `owner_rev` of 1 this gives «без компенсации ·
      // изменил заказчик»; the owner reads only the first half. With neither, the empty text
      // becomes null in `brigadeChip`.
      return [state.not_repaid && NOT_REPAID, side === 'member' && ownersPart(state)]
        .filter(Boolean)
        .join(' · ');
    case 'fixed':
      // The owner's correction is not repeated here, since the label of `fixed` already tells of
      // it.
      return state.not_repaid ? NOT_REPAID : null;
    default:
      return null;
  }
}
