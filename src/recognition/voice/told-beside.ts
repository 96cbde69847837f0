import {and, eq, gt, inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {buyItems, outputs} from '#/db/schema/ledger';
import {formatRub} from '#/domain';
import {billOfRest} from '#/ledger/bills/billing';
import type {BuyRow} from '#/ledger/buying/buy-list';
import {listOpenBuy, updateBuyItem} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {capturedOn, jobResult, jobsAnswered} from '#/ledger/jobs/jobs';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {cashCategoryLabel} from '#/ledger/labels';
import {getCashOp, updateCashOp} from '#/ledger/money/cash';
import type {Output} from '#/ledger/output/outputs';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {appAlert} from '#/ui/dialogs/app-alert';
import type {Entered} from './told-money';
import {toldMoney} from './told-money';

interface ToldBeside {
  money: Entered[];
  wishes: BuyRow[];
}

/**
 * What was told in one breath with work that has left its object, and still stands there: the wrong customer has paid,
 * and the right one owes. As long as other work of that telling is there, it may belong there.
 */
function toldBeside(
  db: Database,
  {llm_raw, object_id}: Pick<Output, 'llm_raw' | 'object_id'>,
): ToldBeside {
  const [job] = jobsAnswered(db, [{llm_raw}]).get(llm_raw) ?? [];
  const told = job && VoiceOutputResultSchema.safeParse(jobResult(job)).data;
  const isOfTelling = and(eq(outputs.llm_raw, llm_raw ?? ''), eq(outputs.object_id, object_id));
  if (!told || hasLive(db, outputs, isOfTelling)) return {money: [], wishes: []};
  const at = {day: capturedOn(job), objectId: object_id};
  const entries = (['paid', 'bought'] as const).flatMap(what => toldMoney(db, told, what, at, {}));
  const money = entries.flatMap(({entered}) => {
    const isThere = entered?.object_id === object_id && entered.category !== 'brigade_payout';
    return isThere ? [[entered.purchase_id ?? entered.id, entered] as const] : [];
  });
  const {id, name, created_at} = buyItems;
  const names = told.buys.map(line => line.name.trim());
  const isTold = and(inArray(name, names), gt(created_at, job.created_at));
  const wished = db.select({id}).from(buyItems).where(isTold).all();
  return {
    money: [...new Map(money).values()],
    wishes: listOpenBuy(db).filter(
      wish => wish.object_id === object_id && wished.some(one => one.id === wish.id),
    ),
  };
}

function takeAlong(
  tx: Database,
  {money, wishes}: ToldBeside,
  object_id: string,
  deps: ServiceDeps,
): void {
  for (const {id, purchase_id} of money) {
    if (purchase_id) {
      const {purchase, items} = getPurchaseForEdit(tx, purchase_id)!;
      updatePurchase(tx, purchase_id, {...purchase, items, object_id}, deps);
    } else {
      const op = getCashOp(tx, id);
      const report_id = billOfRest(tx, object_id, op.amount);
      updateCashOp(tx, id, {...op, object_id, report_id}, deps);
    }
  }
  for (const wish of wishes) updateBuyItem(tx, wish.id, {...wish, object_id}, deps);
}

interface Answering {
  deps: ServiceDeps;
  attempt: (write: () => void) => boolean;
  done: () => void;
}

/** Once the work stands on its right object; `done` after the answer, or if there is nothing to ask. */
export function askAboutToldBeside(
  db: Database,
  output: Pick<Output, 'llm_raw' | 'object_id'>,
  objectId: string,
  {deps, attempt, done}: Answering,
): void {
  const left = toldBeside(db, output);
  const texts = [
    ...left.money.map(({category, purchase_id, amount}) => {
      return `${purchase_id ? 'Закупка' : cashCategoryLabel(category!)} ${formatRub(amount)}`;
    }),
    ...left.wishes.map(({name}) => `Купить: ${name}`),
  ];
  if (texts.length === 0) return done();
  const names = objectNames(db);
  const [from, to] = [output.object_id, objectId].map(id => `«${placeName(names, id)}»`);
  const onPress = () => {
    if (attempt(() => db.transaction(tx => takeAlong(tx, left, objectId, deps)))) done();
  };
  appAlert(
    `Перенести на ${to} и это?`,
    [`Вы рассказали это вместе с работой, а записано оно на ${from}:`, ...texts].join('\n• '),
    [
      {text: 'Перенести', onPress},
      {text: 'Оставить', style: 'cancel', onPress: done},
    ],
  );
}
