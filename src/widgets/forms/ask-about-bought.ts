/*
 * Builds the routes to purchases and the dialog that asks about one that may be booked already.
 * The dialog lists a head line for each purchase found, then the caller's details, and offers the
 * caller's answers before cancel. Nothing is returned: what happens next is up to the buttons.
 */
import type {Href} from 'expo-router';
import type {Database} from '#/db/database';
import {dayInWords, formatDate, formatRub, localDay} from '#/domain';
import type {BookedBefore} from '#/ledger/buying/booked-before';
import type {Purchase} from '#/ledger/buying/purchases';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';

export const purchaseRoute = (editId: string) =>
  ({pathname: '/purchase/new', params: {editId}}) as const;

/** Where a purchase is looked for: among the movements of its material, if that is known. */
export const purchasesRoute = (materialId?: string | null): Href =>
  materialId
    ? {pathname: '/material/[id]', params: {id: materialId}}
    : {pathname: '/stock-history', params: {kind: 'in'}};

type Head = Pick<Purchase, 'supplier' | 'doc_date' | 'total'>;

/**
 * Parts that are missing drop out with their separator: without supplier and place, and with a
 * total of 0, only the date is left.
 */
export const purchaseHead = ({supplier, doc_date, total}: Head, place?: string | null): string =>
  [supplier, `от ${formatDate(doc_date)}`, total > 0 && formatRub(total), place]
    .filter(Boolean)
    .join(' · ');

/** What to do about a purchase that may stand in the books already. */
export function askAboutBought(
  db: Database,
  {what, purchases}: BookedBefore,
  details: readonly string[],
  answers: readonly DialogButton[],
): void {
  const names = objectNames(db);
  // A purchase without an object passes its null on, and its head names no place.
  const heads = purchases.map(one =>
    purchaseHead(one, one.object_id && placeName(names, one.object_id)),
  );
  const one = what === 'receipt' ? 'Такой чек уже проведён' : 'Похожая закупка уже проведена';
  const title = purchases.length > 1 ? 'Похожие закупки уже проведены' : one;
  // Needs at least one purchase: the title takes its day from the first, by when it was entered
  // and not by the document's date.
  appAlert(
    `${title} ${dayInWords(localDay(purchases[0].created_at))}`,
    [...heads, ...details].join('\n'),
    [...answers, {text: 'Отмена', style: 'cancel'}],
  );
}
