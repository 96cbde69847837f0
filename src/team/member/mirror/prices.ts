/*
 * Keeps the prices and amounts of a member's outputs either in step with the owner's rates or at
 * the prices of an acceptance. Every path ends in reprice, which asks a callback for the price of
 * each line, rewrites the lines that differ and then the output's total. Waiting work is reached
 * through the work whose rate has changed, by repriceUnaccepted. Accepted, unaccepted and restored
 * outputs are reached one by one, by their id. A callback that answers undefined leaves a line at
 * the price it has, so an output may mix followed and untouched lines.
 */
import {and, eq, inArray, isNotNull, isNull, ne, notExists, or, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs} from '#/db/schema/ledger';
import {teamDrafts} from '#/db/schema/team';
import type {Money} from '#/domain';
import {groupBy, kopecks, sumKopecks} from '#/domain';
import {ACCEPTED_STATUSES, OF_EARLIER_ACCOUNT} from '#/ledger/crews/revisions';
import {amountToStore, lineAmountToStore} from '#/ledger/limits';
import type {MemberRequest} from '#/server/formats/team/requests';
import {withoutCapture} from '#/sync/capture/state';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import type {OwnersLine} from './owners-lines';
import {ownersLines} from './owners-lines';

/** After the owner has changed a rate. What an earlier account has entered stays at the rates of that one. */
export function repriceUnaccepted(
  db: Database,
  objectWorkId: string,
  price: Money,
  clock: Pick<ServiceDeps, 'now'>,
): void {
  // Not a query of its own: it names outputs.id without joining outputs, and so works only inside
  // the notExists below. An output without any draft has nothing settled and is repriced like a
  // waiting one.
  const settled = db
    .select({id: teamDrafts.id})
    .from(teamDrafts)
    .where(
      and(
        eq(teamDrafts.record_entity, 'outputs'),
        eq(teamDrafts.local_id, outputs.id),
        or(inArray(teamDrafts.status, ACCEPTED_STATUSES), OF_EARLIER_ACCOUNT),
      ),
    );
  // Distinct, since one output may hold the work on several lines. Lines already at the price
  // don't match, so a second call with the same rate finds nothing to write.
  const behind = db
    .selectDistinct({id: outputs.id})
    .from(outputItems)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .where(
      and(
        eq(outputItems.object_work_id, objectWorkId),
        ne(outputItems.price, price),
        isNull(outputItems.deleted_at),
        isNull(outputs.deleted_at),
        notExists(settled),
      ),
    )
    .all();
  for (const {id} of behind) {
    // Other works of the same output get undefined and keep their prices, though their amounts
    // still count in the new total. Ten metres going from 54 ₽ to 63 ₽ turn 540 ₽ into 630 ₽.
    reprice(db, id, ({work}) => (work === objectWorkId ? price : undefined), clock.now());
  }
}

/**
 * The price list says what waiting work is worth. Of a work that has left it, also for another line of
 * the same work, only the requests that wait tell the present rate.
 */
export function followRates(
  db: Database,
  requests: ReadonlyMap<string, Pick<MemberRequest, 'lines'>>,
  now: string,
): void {
  const {request_id, local_id, status} = teamDrafts;
  const {id, object_id, price} = objectWorks;
  // Limited to the requests at hand, which is why the lookup by request_id further down can't
  // miss.
  const isWaiting = and(isOneOf(request_id, [...requests.keys()]), eq(status, 'pending'));
  const removed = db
    .select({request_id, id, object_id, price})
    .from(teamDrafts)
    .innerJoin(outputItems, eq(outputItems.output_id, local_id))
    .innerJoin(objectWorks, eq(id, outputItems.object_work_id))
    .where(and(isWaiting, isNull(outputItems.deleted_at), isNotNull(objectWorks.deleted_at)))
    .all();
  mergeEach(
    db,
    [...groupBy(removed, work => work.id)].map(([id, waiting]) => ({id, waiting})),
    (tx, {id, waiting}) => {
      // Each row of a group comes from the same work, so the first one speaks for the object and
      // the present price of them all.
      const [{object_id, price}] = waiting;
      const lineOf = ownersLines(tx, object_id);
      // The first line that names a number for this very work decides. Lines with a null price are
      // passed over, so a request without rates never resets the work to 0.
      const rate = waiting
        .flatMap(({request_id}) => requests.get(request_id)!.lines)
        .find(line => typeof line.price === 'number' && lineOf(line) === id)?.price;
      // Without a new rate neither the work nor its outputs are touched, which keeps a repeated
      // pass from writing.
      if (typeof rate !== 'number' || rate === price) return false;
      const change = {price: amountToStore(rate), updated_at: now};
      withoutCapture(tx, () => {
        changeRow(tx, objectWorks, id, change);
        repriceUnaccepted(tx, id, change.price, {now: () => now});
      });
      return true;
    },
    warnAs('crew rate'),
  );
}

/** The prices at which the owner has accepted an output become its own. */
export function applyFrozenPrices(
  db: Database,
  outputId: string,
  lines: readonly (OwnersLine & {price?: number | null})[],
  now: string,
): void {
  const output = findRow(db, outputs, outputId);
  if (!output) return;
  const lineOf = ownersLines(db, output.object_id);
  // Lines that match no work gather under the undefined key, which no item asks for. If two lines
  // lead to the same work, the later price wins.
  const accepted = new Map<string | undefined, Money>();
  for (const line of lines) {
    if (typeof line.price === 'number') accepted.set(lineOf(line), kopecks(line.price));
  }
  const priceOf = ({work}: Item) => accepted.get(work);
  // A line that the owner has given no price counts as priced already, and so does an output
  // without lines.
  const isPriced = itemsOf(db, outputId).every(
    item => (priceOf(item) ?? item.price) === item.price,
  );
  if (!isPriced) withoutCapture(db, () => reprice(db, outputId, priceOf, now));
}

/** After an acceptance was undone. */
export function applyPresentPrices(db: Database, outputId: string, now: string): void {
  const rateOf = ({work}: Item) => findRow(db, objectWorks, work)?.price;
  withoutCapture(db, () => reprice(db, outputId, rateOf, now));
}

/** An accepted output that comes back from the trash is not priced at today's rates. */
export function carryFrozenPrices(db: Database, fromId: string, toId: string, now: string): void {
  // Matched by work, since the lines of the two outputs have ids of their own. A work that the
  // first output lacks keeps the price it has in the second.
  const frozen = new Map(itemsOf(db, fromId).map(({work, price}) => [work, price]));
  reprice(db, toId, ({work}) => frozen.get(work), now);
}

/** Of an output in the trash, those that went with it. */
function itemsOf(db: Database, outputId: string) {
  const {id, object_work_id: work, qty, price, amount} = outputItems;
  // In SQLite `is` also holds between two nulls, where `=` would not. A live output thus gives its
  // live lines, and a deleted one gives those with the same deletion time, but not a line removed
  // earlier.
  return db
    .select({id, work, qty, price, amount})
    .from(outputItems)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .where(and(eq(outputs.id, outputId), sql`${outputItems.deleted_at} is ${outputs.deleted_at}`))
    .all();
}

type Item = ReturnType<typeof itemsOf>[number];

function reprice(
  db: Database,
  outputId: string,
  priceOf: (item: Item) => Money | undefined,
  updated_at: string,
): void {
  const amounts: Money[] = [];
  let changed = false;
  for (const item of itemsOf(db, outputId)) {
    const price = priceOf(item) ?? item.price;
    // A line whose price stays keeps its stored amount and is not calculated anew. It is still
    // added to the amounts before the loop skips it, or the total would lose it.
    const amount = price === item.price ? item.amount : lineAmountToStore(item.qty, price);
    amounts.push(amount);
    if (price === item.price) continue;
    changeRow(db, outputItems, item.id, {price, amount, updated_at});
    changed = true;
  }
  // With no line changed, the stored total and updated_at stay as they are.
  if (!changed) return;
  const total = amountToStore(sumKopecks(amounts));
  changeRow(db, outputs, outputId, {total, updated_at});
}
