/*
 * Offers to move whatever was told together with a work that has just gone to another object. The
 * telling is found through the raw text that the record keeps, and from it the other works,
 * payments, purchases and wishes still standing on the old object. Each becomes a line of text
 * with a function that moves it; the texts make up one question, and on a yes the functions run in
 * a single transaction. The work itself must have been moved before, while `output` is passed as
 * it was on its old object.
 */
import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {outputs} from '#/db/schema/ledger';
import {formatRub, groupBy, inPassing, sitesLike, spentInPassing} from '#/domain';
import {billOfRest} from '#/ledger/bills/billing';
import {listOpenBuy, updateBuyItem} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {capturedOn, jobResult, jobsAnswered} from '#/ledger/jobs/jobs';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {cashCategoryLabel} from '#/ledger/labels';
import {getCashOp, updateCashOp} from '#/ledger/money/cash';
import {
  asSaved,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import type {Output} from '#/ledger/output/outputs';
import {allSites} from '#/ledger/output/told-site';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {changeWork} from '#/reports/sending/owed-by-word';
import {changePayment, dropGoneWork} from '#/reports/sending/price-for-all';
import {appAlert} from '#/ui/dialogs/app-alert';
import type {Entered} from './entered-money';
import {toldMoney} from './told-money';

/** Another room's work, a payment, a purchase or a wish that was told with work. */
interface Told {
  text: string;
  /**
   * It has to write through the `tx` that it is given, so that a refusal of one undoes the others
   * as well.
   */
  takeTo: (tx: Database, object_id: string) => void;
}

/** A record as it was before its work went to its right object. */
type Moved = Pick<Output, 'llm_raw' | 'object_id'>;

/** What was told in one breath with work that has left its object, and still stands in the wrong customer's bill. */
function toldBeside(
  db: Database,
  {llm_raw, object_id}: Moved,
  objectId: string,
  deps: ServiceDeps,
): Told[] {
  // A record that no job stands behind, or whose answer can't be read, has nothing beside it to
  // ask about.
  const [job] = jobsAnswered(db, [{llm_raw}]).get(llm_raw) ?? [];
  const result = job && VoiceOutputResultSchema.safeParse(jobResult(job)).data;
  if (!result) return [];
  // The moved work has its new object by now, so this finds only the other records of that
  // telling, such as those of other rooms.
  const isOfTelling = and(eq(outputs.llm_raw, llm_raw ?? ''), eq(outputs.object_id, object_id));
  const left = db
    .select()
    .from(outputs)
    .where(and(isOfTelling, isNull(outputs.deleted_at)))
    .all();
  const sites = allSites(db);
  const at = {day: capturedOn(job), objectId: object_id};
  const money = (['paid', 'bought'] as const)
    .flatMap(what => toldMoney(db, result, what, at, {}))
    // «Хозяин дома отдал»: that stands where he has said.
    .filter(({words, payer, entered}) => {
      // The words of a purchase and of a payment are searched for a name in different ways, since
      // an entry with a `purchase_id` is money spent.
      const said = entered?.purchase_id ? spentInPassing(words) : inPassing(words);
      const like = [said, payer].flatMap(name => sitesLike(name, sites)).map(({id}) => id);
      // Money is left out when its words or payer point to the old object and not to the new one.
      // Words that point to neither, or to both, leave it in the question.
      return !like.includes(object_id) || like.includes(objectId);
    })
    .flatMap(({entered}) => (entered?.object_id === object_id ? entered : []))
    .filter(({category}) => category !== 'brigade_payout')
    // A purchase takes its delivery along, which would then be gone.
    .sort((a, b) => Number(Boolean(a.purchase_id)) - Number(Boolean(b.purchase_id)));
  // Wishes are matched by their exact name, so a told «Гофра » has to lose its space to meet
  // «Гофра» in the list.
  const names = result.buys.map(line => line.name.trim());
  // Entries that share a purchase make one line, and it shows the amount of the first of them. The
  // purchase is then moved once and not once for each entry.
  return [
    ...left.map(one => room(db, one, deps)),
    // What he paid in a shop stands there with its purchase.
    ...[...groupBy(money, one => one.purchase_id ?? one.id).values()].map(([entry]) =>
      entry.purchase_id ? bought(entry.purchase_id, entry, deps) : paid(entry, deps),
    ),
    ...listOpenBuy(db)
      .filter(wish => wish.object_id === object_id && names.includes(wish.name))
      .map(wish => ({
        text: `Купить: ${wish.name}`,
        takeTo: (tx: Database, to: string) =>
          updateBuyItem(tx, wish.id, {...wish, object_id: to}, deps),
      })),
  ];
}

function worksOf(db: Database, id: string): string {
  const lines = getOutputForEdit(db, id)!.items.map(line => line.object_work_id);
  return objectWorksByIds(db, lines)
    .map(({name}) => name)
    .join(', ');
}

/**
 * Reads as «Работа «Кухня» 600 ₽: Розетка»; without a note the room is simply left out.
 */
const room = (db: Database, {id, note, total}: Output, deps: ServiceDeps): Told => ({
  text: `${['Работа', note && `«${note}»`, formatRub(total)].filter(Boolean).join(' ')}: ${worksOf(db, id)}`,
  takeTo(tx, to) {
    // Read anew inside the transaction, as the moves before it in the same answer may have changed
    // the books since the question was put.
    const recorded = getOutputForEdit(tx, id)!;
    const moves = planOutputMove(tx, recorded.items, to, recorded.output);
    const input = {...asSaved(recorded), object_id: to};
    changeWork(tx, id, books => void updateOutput(books, id, input, deps, moves), deps);
  },
});

const bought = (id: string, {amount}: Entered, deps: ServiceDeps): Told => ({
  text: `Закупка ${formatRub(amount)}`,
  // The lines go in again unchanged, and only the object differs.
  takeTo(tx, object_id) {
    const {purchase, items} = getPurchaseForEdit(tx, id)!;
    updatePurchase(tx, id, {...purchase, items, object_id}, deps);
  },
});

const paid = ({id, category, amount, note}: Entered, deps: ServiceDeps): Told => ({
  text: [`${cashCategoryLabel(category!)} ${formatRub(amount)}`, note].filter(Boolean).join(': '),
  takeTo(tx, object_id) {
    // The bill that the payment was tied to belongs to the object it leaves, so the tie is chosen
    // anew for the new object and this amount.
    const report_id = billOfRest(tx, object_id, amount);
    const payment = {...getCashOp(tx, id), object_id, report_id};
    changePayment(tx, id, books => void updateCashOp(books, id, payment, deps), deps);
  },
});

/**
 * `attempt` runs the write and is where a refusal is dealt with. `done` follows when it returns,
 * and also when he leaves everything where it is.
 */
interface Answering {
  deps: ServiceDeps;
  attempt: (write: () => void) => unknown;
  done: () => void;
}

/** Once the work stands on its right object; `done` after the answer, or if there is nothing to ask. */
export function askAboutToldBeside(
  db: Database,
  output: Moved,
  objectId: string,
  {deps, attempt, done}: Answering,
): void {
  // The list is fixed when the question opens, so what is moved is exactly what he has read.
  const told = toldBeside(db, output, objectId, deps);
  if (told.length === 0) return done();
  const names = objectNames(db);
  const [from, to] = [output.object_id, objectId].map(id => `«${placeName(names, id)}»`);
  const text = `Вместе с этой работой на ${from} записано:`;
  const take = () => {
    // The work is saved, whatever is refused here.
    attempt(() =>
      db.transaction(tx => {
        // In the order of the list: payments go before purchases, which may replace the expenses
        // that belong to them.
        told.forEach(({takeTo}) => takeTo(tx, objectId));
        // Last, and for the object that was left: only now has everything he agreed to gone from
        // there.
        dropGoneWork(tx, output.object_id, deps);
      }),
    );
    done();
  };
  // The joining puts a bullet before each entry but none before the opening sentence.
  appAlert(`Перенести на ${to} и это?`, [text, ...told.map(one => one.text)].join('\n• '), [
    {text: 'Перенести', onPress: take},
    {text: 'Оставить', style: 'cancel', onPress: done},
  ]);
}
