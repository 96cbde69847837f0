import {and, gt, isNull, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNearDay} from '#/db/near-day';
import {isOneOf} from '#/db/one-of';
import {purchases} from '#/db/schema/ledger';
import type {Money, Said} from '#/domain';
import {groupBy, isAboutSum} from '#/domain';
import type {PlaceId} from '#/ledger/stock/places';
import {samePlace} from '#/ledger/stock/places';
import {standing} from '#/ledger/trash/versions';
import type {NamedGoods} from '#/recognition/matching';

/** «Чек» is all that was bought, and no material; «розетка накладная» is one. */
export const isWhole = ({name, material_match}: NamedGoods): boolean =>
  !material_match && /^(?:(?:чек|покупка|закупка)(?!\p{L})|накладная$)/iu.test(name.trim());

/** «Не Лене», «не на Садовую», «не на склад». */
const DENIES_PLACE = /(?<!\p{L})[Нн]е (?:\p{Ll}+ ){0,2}(?:\p{Lu}|склад)/u;

/** Stands for a purchase that is to move, and of which he has named no material. */
export const MISPLACED = {
  ...{name: 'Чек', material_match: null, qty: 0, unit: '', price: null, amount: 0},
  is_correction: true,
};

/** «Чек вчера был не Лене, а Серёге» tells of nothing that was bought anew. */
export const isMisplacedWhole = (said: Said, items: readonly NamedGoods[]): boolean =>
  items.every(isWhole) && DENIES_PLACE.test(said ?? '');

interface Sought {
  /** Where it stands by mistake. */
  wrongly: readonly PlaceId[];
  sum?: Money | null | undefined;
  /** What has moved since stood there, too. */
  toldAt?: string | undefined;
}

interface Misplaced {
  purchase: string;
  day: string;
  place: PlaceId;
  isMoved: boolean;
  isGone: boolean;
}

/** Those of the nearest day that he can mean, by where they stood when he said so. */
export function misplacedPurchases(
  db: Database,
  {wrongly, sum, toldAt = ''}: Sought,
  on: string,
): Misplaced[] {
  const isWrong = ({place}: {place: PlaceId}) => wrongly.some(wrong => samePlace(wrong, place));
  const {id, doc_date: day, object_id: place, total, created_at, deleted_at} = purchases;
  const wasThere = or(isNull(deleted_at), gt(deleted_at, toldAt));
  const read = () => db.select({purchase: id, day, place, total, created_at}).from(purchases);
  const near = read()
    .where(and(isNearDay(day, on, 1), wasThere))
    .orderBy(created_at)
    .all()
    .filter(one => isWrong(one) && (!sum || isAboutSum(one.total, sum)));
  const ofDay = near.filter(one => one.day === on);
  // All versions and parts of a purchase were made when the first one was.
  const versions = groupBy(ofDay.length > 0 ? ofDay : near, one => one.created_at);
  return [...versions.values()].map(([{purchase, day, place}]) => {
    const now = read()
      .where(isOneOf(id, standing(db, 'purchase', [purchase])))
      .all();
    const moved = now.find(one => !isWrong(one));
    const found = moved ?? now[0] ?? {purchase, day, place};
    return {
      ...{purchase: found.purchase, day: found.day, place: found.place},
      ...{isMoved: moved !== undefined, isGone: now.length === 0},
    };
  });
}
