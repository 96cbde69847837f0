import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Quantity} from '#/domain';
import {roundQty, totalQty} from '#/domain';
import {deleteBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import type {WireRecord} from '#/server/formats/team-records';
import type {Saying} from './both-changes';
import {withBothChanges} from './both-changes';
import {isAlike} from './later-change';

/** What one device has made of a wish, and all items that it has entered since both last agreed. */
export interface WishSide {
  said: WireRecord;
  news: readonly WireRecord[];
}

/** Of the buy list. */
export function unsentNews(db: Database): WireRecord[] {
  return db
    .values<[string]>(
      sql`SELECT body FROM _team_dirty LEFT JOIN _team_versions USING (entity, record_id)
      WHERE entity = 'buy_items' AND revision IS NULL AND json_valid(body)`,
    )
    .map(([body]) => JSON.parse(body) as WireRecord);
}

const qtyOf = ({data}: WireRecord) => data.qty as Quantity;

/** What a purchase has brought of it is an item of its own, as old as the wish, and for the object that it had then. */
const partsOf = ({said, news}: WishSide, before: Saying) =>
  news.filter(
    ({id, data, deleted}) =>
      id !== said.id &&
      !deleted &&
      data.done_at !== null &&
      data.created_at === said.data.created_at &&
      data.material_id === said.data.material_id &&
      [before.object_id, said.data.object_id].includes(data.object_id),
  );

/**
 * How much is wanted, and how much of it was bought: each counts, whichever device has changed it. Tells what is left of
 * the wish, and what has ended it on one of them. Null if nothing was bought, or nobody has said how much is wanted.
 */
export function afterPurchases(
  before: Saying,
  sides: readonly [later: WishSide, earlier: WishSide],
): Saying[] | null {
  const wishes = sides.map(({said}) => said);
  const last = wishes.find(({data}) => data.done_at);
  const bought = new Map(
    [...sides.flatMap(side => partsOf(side, before)), ...(last ? [last] : [])].map(one => [
      one.id,
      qtyOf(one),
    ]),
  );
  const isCounted = [before, ...wishes.map(({data}) => data)].every(({qty}) => qty !== null);
  if (before.done_at || !isCounted || bought.size === 0) return null;
  const [one, other] = sides.map(side => ({
    qty: totalQty([side.said, ...partsOf(side, before)].map(record => ({qty: qtyOf(record)}))),
  }));
  const {qty: wanted} = withBothChanges({qty: before.qty}, one!, other!, true)!;
  const left = [...bought.values()].reduce((rest, qty) => roundQty(rest - qty), wanted);
  const {qty, done_at, done_purchase_id} = last?.data ?? {};
  return [
    ...(left > 0 || !last ? [{qty: left, done_at: null, done_purchase_id: null}] : []),
    ...(last ? [{qty, done_at, done_purchase_id}] : []),
  ];
}

/** What both devices have written alike is one wish, unless it was bought before the other was written. */
function isSameWish(ours: WireRecord, theirs: WireRecord): boolean {
  const {created_at, done_at, done_purchase_id} = ours.data;
  const data = {...theirs.data, created_at, done_at, done_purchase_id};
  const wasOpen = (one: WireRecord, other: WireRecord) =>
    !one.data.done_at || (one.data.done_at as string) > (other.data.created_at as string);
  const isOpen = !done_at || !theirs.data.done_at;
  return (
    isOpen && isAlike({...theirs, data}, ours) && wasOpen(ours, theirs) && wasOpen(theirs, ours)
  );
}

/** That of the other device stays: nobody else knows this one's, so that nothing can clash. */
export function joinWishes(tx: Database, news: readonly WireRecord[], deps: ServiceDeps): void {
  const ours = unsentNews(tx);
  for (const theirs of news) {
    const at = ours.findIndex(one => isSameWish(one, theirs));
    if (at < 0) continue;
    const [{id, data}] = ours.splice(at, 1) as [WireRecord];
    if (data.done_at) {
      setBuyDone(tx, theirs.id, true, deps, data.done_purchase_id as string | null);
    }
    deleteBuyItem(tx, id, deps);
  }
}
