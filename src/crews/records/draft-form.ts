/*
 * Holds what the member types for an owner's record and converts it both ways. `newEntry` and
 * `entryOf` fill the form, the latter from a saved body, and `enteredBody` turns the text back
 * into items, a note, files and a payer. Numbers stay text while they are edited and are read only
 * on the way out, where a bad one stops the save with a `FormError`. Prices are typed in roubles
 * and stored in kopecks.
 */
import {kopecks, kopecksToInput, nearestKopeck, roundQty} from '#/domain';
import {TEXT_MAX} from '#/server/formats/team/requests';
import type {Draft, DraftFile, DraftItem} from '#/team/member/drafts/draft-format';
import {REQUEST_LINES_LIMIT} from '#/team/member/drafts/draft-format';
import type {CrewWork} from '#/team/member/routing/work-lines';
import {workLine} from '#/team/member/routing/work-lines';
import {FormError} from '#/ui/errors/form-error';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';

export interface PurchaseLine {
  /**
   * Tells the lines of one form apart, since `ref` may be null or repeat. It isn't saved:
   * `entryOf` numbers the lines anew from 0.
   */
  key: number;
  /** The owner's material; null for one that is not on his list. */
  ref: string | null;
  name: string;
  unit: string;
  qty: string;
  price: string;
}

/** What is typed into the form of a record for the owner, but for its date. */
export interface DraftEntry {
  note: string;
  customer: boolean;
  paidBy: 'owner' | 'member';
  /** By the id of the work. */
  volumes: Record<string, string>;
  lines: PurchaseLine[];
  files: DraftFile[];
}

export function newEntry(): DraftEntry {
  return {note: '', customer: false, paidBy: 'owner', volumes: {}, lines: [], files: []};
}

export function entryOf({kind, body}: Pick<Draft, 'kind' | 'body'>): DraftEntry {
  // The items go into the field of their own kind and leave the other one empty, so work never
  // turns up among the purchase lines.
  const itemsOf = (wanted: string) => (kind === wanted ? body.items : []);
  return {
    note: body.note,
    customer: body.customer,
    paidBy: body.paid_by,
    volumes: Object.fromEntries(itemsOf('work').map(({ref, qty}) => [ref ?? '', qtyToInput(qty)])),
    lines: itemsOf('purchase').map(({ref, name, label, unit = '', qty, price}, key) => ({
      key,
      ref,
      name: name ?? label ?? '',
      unit,
      qty: qtyToInput(qty),
      price: price === undefined ? '' : kopecksToInput(kopecks(price)),
    })),
    files: body.files,
  };
}

/** The labels of the lines whose work the owner has taken off the object since. */
export function removedWorks(items: readonly DraftItem[], works: readonly CrewWork[]): string[] {
  // A line with a null `ref` matches no work and counts as removed. With an empty list of works
  // every line does, so the caller must have the real list first.
  return items
    .filter(({ref}) => works.every(work => work.id !== ref))
    .map(({label}) => label ?? 'работа');
}

export const typedNumber = (text: string) => readQty(text).value;

/**
 * Unreadable text becomes NaN and not 0; NaN fails the comparison in `requireSendable`.
 */
const qtyOf = (text: string) => roundQty(typedNumber(text) ?? NaN);
/**
 * An empty price means 0, while '1,5' gives 150. Text that isn't a number gives NaN and is refused
 * later.
 */
const priceOf = (text: string) =>
  text.trim() ? nearestKopeck((typedNumber(text) ?? NaN) * 100) : 0;

export function requireSendable(items: readonly DraftItem[]): void {
  // Written as what must hold, so that NaN, for which both comparisons are false, is refused as
  // well. A missing price passes as 0.
  const isSound = ({qty, price = 0}: DraftItem) => qty > 0 && price >= 0;
  if (!items.every(isSound)) throw new FormError('Проверьте количество и цену');
  if (items.length > REQUEST_LINES_LIMIT) {
    throw new FormError(
      `В одной записи не больше ${REQUEST_LINES_LIMIT} позиций - разделите её на две`,
    );
  }
}

function workItems({volumes}: DraftEntry, works: readonly CrewWork[]): DraftItem[] {
  // Goes through the works and not the typed volumes, which keeps the order of the list and leaves
  // out volumes of removed works. A blank field is skipped, but a typed '0' makes a line that is
  // then refused.
  return works.flatMap(work => {
    const typed = volumes[work.id]?.trim();
    return typed ? workLine(work, qtyOf(typed)) : [];
  });
}

function purchaseItems({lines, customer}: DraftEntry): DraftItem[] {
  // A listed material is sent by its id with a label cut to the allowed length; any other carries
  // its own name and unit, with blanks left undefined.
  return lines.map(({ref, name, unit, qty, price}) => ({
    ref,
    ...(ref
      ? {label: name.slice(0, TEXT_MAX.label)}
      : {name: name.trim() || undefined, unit: unit.trim() || undefined}),
    qty: qtyOf(qty),
    ...(!customer && {price: priceOf(price)}),
  }));
}

/** The part of a draft's body that was entered; `date` is null while its field names no day. */
export function enteredBody(
  kind: Draft['kind'],
  date: string | null,
  entry: DraftEntry,
  works: readonly CrewWork[],
) {
  if (!date) throw new FormError('Проверьте дату');
  const isWork = kind === 'work';
  const items = isWork ? workItems(entry, works) : purchaseItems(entry);
  // Has to be checked apart, because `every` in `requireSendable` passes an empty list.
  if (items.length === 0) {
    throw new FormError(isWork ? 'Укажите объём хотя бы по одной работе' : 'Добавьте позицию');
  }
  requireSendable(items);
  // For work the customer flag, the files and the chosen payer are ignored, even if the entry
  // holds them.
  const customer = !isWork && entry.customer;
  return {
    date,
    items,
    note: entry.note.trim(),
    customer,
    files: isWork ? [] : entry.files,
    paid_by: isWork || customer ? 'owner' : entry.paidBy,
  };
}
