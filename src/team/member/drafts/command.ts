/*
 * Turns a stored draft into the request that is sent, and lets the MemberCommand schema decide
 * whether it may leave. Optional fields are spread in only where they apply, quantities are
 * rounded before the check, and a body that fails it comes back as null instead of an exception.
 */
import {roundQty} from '#/domain';
import {MemberCommand} from '#/server/formats/team/requests';
import type {Draft, DraftItem} from './draft-format';

export const OUT_OF_BOUNDS =
  'Заказчику уходит количество от 0,001 до 1 000 000 и цена до 1 000 000 ₽ - проверьте запись';

type Sent = Pick<Draft, 'request_id' | 'object_id' | 'kind' | 'body'> &
  Partial<Pick<Draft, 'record_entity' | 'record_id' | 'rev'>>;

/** What leaves the phone for a draft; null when no server would take it. */
export function command(draft: Sent): MemberCommand | null {
  const {kind, body, record_entity, record_id, rev} = draft;
  // Materials and proposals leave with work alone; any other kind falls back to two empty lists.
  const {materials = [], proposals = []} = kind === 'work' ? body : {};
  const isPurchase = kind === 'purchase';
  const checked = MemberCommand.safeParse({
    id: draft.request_id,
    object_id: draft.object_id,
    kind,
    date: body.date,
    note: body.note,
    customer: isPurchase && body.customer,
    files: body.files.map(file => file.file_id),
    ...(isPurchase && {paid_by: body.paid_by}),
    ...(record_entity && record_id && rev && {record_entity, record_id, rev}),
    ...(materials.length > 0 && {materials: materials.map(rounded)}),
    ...(proposals.length > 0 && {proposals: proposals.map(rounded)}),
    items: body.items.map(item => sentItem(item, isPurchase && !body.customer)),
  });
  return checked.data ?? null;
}

function rounded<Line extends {qty: number}>(line: Line): Line {
  return {...line, qty: roundQty(line.qty)};
}

/**
 * A line with a ref goes without name and unit, and the label is not copied at all.
 */
function sentItem({ref, name, unit, qty, given, price}: DraftItem, isPriced: boolean) {
  return {
    ...(ref ? {ref} : {name, unit}),
    qty: roundQty(qty),
    ...(given && {given}),
    ...(isPriced && price !== undefined && {price}),
  };
}
