import {and, eq, gt, inArray, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {buyItems, outputs} from '#/db/schema/ledger';
import {formatRub, groupBy, inPassing, qtyWithUnit, sitesCalled, sitesLike} from '#/domain';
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
import {writeoffsByHand} from '#/ledger/output/spent-without-work';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {appAlert} from '#/ui/dialogs/app-alert';
import {allSites} from './other-object';
import type {Entered} from './told-money';
import {toldMoney} from './told-money';

/** Another room's work, a payment, a purchase or a wish that was told with work. */
interface Told {
  text: string;
  takeTo: (tx: Database, object_id: string) => void;
}

/** Material of the day on which nobody has worked there any more: «забыл, клея ушло два мешка». */
function usedBeside(
  db: Database,
  {object_id, work_date}: Pick<Output, 'object_id' | 'work_date'>,
  deps: ServiceDeps,
): Told[] {
  const isOfDay = and(eq(outputs.object_id, object_id), eq(outputs.work_date, work_date));
  if (hasLive(db, outputs, isOfDay)) return [];
  return writeoffsByHand(db, object_id, work_date).map(({material, ...line}) => ({
    text: `Списание: ${material.name}, ${qtyWithUnit(line.qty, material.unit)}`,
    takeTo: (tx, to) => void updateWriteoff(tx, line.id, {...line, object_id: to}, deps),
  }));
}

/** A record as it was before its work went to its right object. */
interface Moved extends Pick<Output, 'llm_raw' | 'object_id' | 'work_date' | 'note'> {
  /** He has named just this work as the one that stood wrong. */
  isNamed?: boolean;
}

/** What was told in one breath with work that has left its object, and still stands in the wrong customer's bill. */
function toldBeside(
  db: Database,
  {llm_raw, object_id, note, isNamed}: Moved,
  objectId: string,
  deps: ServiceDeps,
): Told[] {
  const [job] = jobsAnswered(db, [{llm_raw}]).get(llm_raw) ?? [];
  const result = job && VoiceOutputResultSchema.safeParse(jobResult(job)).data;
  if (!result) return [];
  const left = otherWorks(db, {llm_raw, object_id});
  // Of one room only this work was wrong there, and of «в кухне, а в гараже...» only the garage was no room.
  const isPart = left.some(other => other.note === note);
  const sites = allSites(db);
  const isCalledSo = sitesCalled(note, sites).some(({id}) => id === objectId);
  if (left.length > 0 && (isNamed || isPart || isCalledSo)) return [];
  const at = {day: capturedOn(job), objectId: object_id};
  const money = (['paid', 'bought'] as const)
    .flatMap(what => toldMoney(db, result, what, at, {}))
    // «Хозяин дома отдал»: that stands where he has said.
    .filter(({words}) => {
      const like = sitesLike(inPassing(words), sites).map(({id}) => id);
      return !like.includes(object_id) || like.includes(objectId);
    })
    .flatMap(({entered}) => (entered?.object_id === object_id ? entered : []))
    .filter(({category}) => category !== 'brigade_payout')
    // A purchase takes its delivery along, which would then be gone.
    .sort((a, b) => Number(Boolean(a.purchase_id)) - Number(Boolean(b.purchase_id)));
  const {id, name, created_at} = buyItems;
  const names = result.buys.map(line => line.name.trim());
  const isTold = and(inArray(name, names), gt(created_at, job.created_at));
  const wished = db.select({id}).from(buyItems).where(isTold).all();
  const wishes = listOpenBuy(db).filter(wish => wished.some(one => one.id === wish.id));
  return [
    ...left.map(one => room(one, deps)),
    // What he paid in a shop stands there with its purchase.
    ...[...groupBy(money, one => one.purchase_id ?? one.id).values()].map(([entry]) =>
      entry.purchase_id ? bought(entry.purchase_id, entry, deps) : paid(entry, deps),
    ),
    ...wishes
      .filter(wish => wish.object_id === object_id)
      .map(wish => ({
        text: `Купить: ${wish.name}`,
        takeTo: (tx: Database, to: string) =>
          updateBuyItem(tx, wish.id, {...wish, object_id: to}, deps),
      })),
  ];
}

/** Each room of a telling has a record of its own. */
function otherWorks(
  db: Database,
  {llm_raw, object_id}: Pick<Output, 'llm_raw' | 'object_id'>,
): Output[] {
  const isOfTelling = and(eq(outputs.llm_raw, llm_raw ?? ''), eq(outputs.object_id, object_id));
  return db
    .select()
    .from(outputs)
    .where(and(isOfTelling, isNull(outputs.deleted_at)))
    .all();
}

const room = ({id, note, total}: Output, deps: ServiceDeps): Told => ({
  text: ['Работа', note && `«${note}»`, formatRub(total)].filter(Boolean).join(' '),
  takeTo(tx, to) {
    const recorded = getOutputForEdit(tx, id)!;
    const moves = planOutputMove(tx, recorded.items, to, recorded.output);
    updateOutput(tx, id, {...asSaved(recorded), object_id: to}, deps, moves);
  },
});

const bought = (id: string, {amount}: Entered, deps: ServiceDeps): Told => ({
  text: `Закупка ${formatRub(amount)}`,
  takeTo(tx, object_id) {
    const {purchase, items} = getPurchaseForEdit(tx, id)!;
    updatePurchase(tx, id, {...purchase, items, object_id}, deps);
  },
});

const paid = ({id, category, amount}: Entered, deps: ServiceDeps): Told => ({
  text: `${cashCategoryLabel(category!)} ${formatRub(amount)}`,
  takeTo(tx, object_id) {
    const report_id = billOfRest(tx, object_id, amount);
    updateCashOp(tx, id, {...getCashOp(tx, id), object_id, report_id}, deps);
  },
});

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
  // What was used goes before its purchase, or it would be carried back for it.
  const told = [...usedBeside(db, output, deps), ...toldBeside(db, output, objectId, deps)];
  if (told.length === 0) return done();
  const names = objectNames(db);
  const [from, to] = [output.object_id, objectId].map(id => `«${placeName(names, id)}»`);
  const text = `Вместе с этой работой на ${from} записано:`;
  const take = () => {
    // The work is saved, whatever is refused here.
    attempt(() => db.transaction(tx => told.forEach(({takeTo}) => takeTo(tx, objectId))));
    done();
  };
  appAlert(`Перенести на ${to} и это?`, [text, ...told.map(one => one.text)].join('\n• '), [
    {text: 'Перенести', onPress: take},
    {text: 'Оставить', style: 'cancel', onPress: done},
  ]);
}
