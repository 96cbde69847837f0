import {duplicates, pairKey, similarMaterialPairs} from './audit-names';
import {formatDate} from './dates';
import {groupThousands} from './decimal-text';
import type {ObjectStatus} from './enumerations';
import {mapById} from './group-by';
import type {Money} from './money';
import {amountOf, asPrinted, sumKopecks} from './money';
import {isWorthReminding} from './object-finance';
import {plural} from './plural';
import type {Quantity} from './quantity';
import {perUnit, qtyWithUnit} from './quantity';
import {PERHAPS_ENTERED, underOtherName} from './under-other-name';
import {orOfPack, priceDeviation} from './usual-price';

/** The live records that the audit looks over. */
export interface AuditData {
  materials: AuditMaterial[];
  workTypes: {id: string; name: string; unit: string; default_price: Money; refs: number}[];
  /** Price lists of the active objects. */
  objectPrices: {
    object_work_id: string;
    object_id: string;
    object_name: string;
    name: string;
    unit: string;
    price: Money;
    default_price: Money;
    /** It was typed after the default one, which may then be the mistyped one. */
    is_newer?: boolean;
  }[];
  /** By material: one, or the only two that were paid. */
  usualPrices: ReadonlyMap<string, readonly Money[]>;
  /** By material, those that the user has called right when he was asked. */
  acceptedPrices: ReadonlyMap<string, readonly Money[]>;
  /** At least those that the rules find fault with. */
  purchases: AuditPurchase[];
  /** Of which there is far more than was ever bought at once. */
  unlikelyAmounts: {id: string; object_id: string | null; material_id: string; text: string}[];
  /** Of which there is far more than was ever done at once. */
  unlikelyVolumes: {id: string; object_id: string; text: string}[];
  /** Own objects that another device has created, too; by the later one and its day. */
  objectTwins: {id: string; name: string; date: string}[];
  /** Those whose material was never written off. */
  outputs: {id: string; object_id: string; object_name: string; work_date: string}[];
  /** One entry for each object and day with material that was written off by hand, and for no work. */
  manualWriteoffs: {object_id: string; object_name: string; date: string}[];
  /** At least those whose customer has paid more than he was billed. */
  objects: {
    id: string;
    name: string;
    status: ObjectStatus;
    billed: Money;
    received: Money;
    /** Those that the user can change, the largest first. */
    payments: {id: string; amount: Money}[];
  }[];
  /** Write-offs booked at no cost, by material, with the cost they should have. */
  zeroCost: {material_id: string; name: string; total: Money}[];
  repeated: (RepeatedEntry & {object_name: string})[];
  /** Expenses by which a customer seems to have got back what he had paid ahead. */
  refunds: (RefundEntry & {id: string; object_name: string})[];
  /** Where else what was written off may have come from, and what to do; null where it was never bought. */
  elsewhere: string | null;
  /** What was written off beyond what came, or beyond what lay on an object. */
  overdrawn: {
    id: string;
    name: string;
    unit: string;
    own_qty: Quantity;
    /** The object, if only that lacks some. */
    place: string | null;
    place_name: string | null;
    /** What to do if no receipt is missing, as of what went back to the shop, or what customers bring. */
    advice: string | null;
  }[];
}

interface AuditMaterial {
  id: string;
  name: string;
  unit: string;
  /** Without what customers have brought. */
  stock_qty: Quantity;
  /** Set where the warehouse owes some, whatever lies on objects. */
  warehouse_qty?: Quantity;
  is_reusable: boolean;
  /** Live purchase lines and write-offs; what has no twin needs no count. */
  refs: number;
  /** It came from another owner, and can't be merged with the user's own. */
  is_handed_over?: boolean;
}

/** What stands in the books several times alike. */
export interface RepeatedEntry {
  /** "Закупка" */
  name: string;
  date: string;
  /** Where the same stands under an earlier day. */
  firstDate?: string;
  /** How else the same stands: "на складе". */
  also?: string;
  /** Where that is another customer's object. */
  alsoOn?: string;
  object_id: string | null;
  /** None of material: its name tells how much it is. */
  amount: Money;
  times: number;
  /** Whom a payout went to. */
  crew?: string;
  /** The last one entered that can be deleted, or where to look for it. */
  target: AuditTarget;
  /** What comes before that, where none can be. */
  undoFirst?: string;
}

export interface RefundEntry {
  date: string;
  object_id: string | null;
  amount: Money;
}

interface AuditPurchase {
  id: string;
  object_id: string | null;
  supplier: string | null;
  total: Money;
  /** The document's own total, where all its lines were booked and can be measured by it. */
  printed?: Money | null;
  is_customer_supplied: boolean;
  items: {material_id: string; qty: Quantity; price: Money}[];
}

export type AuditFix =
  | {op: 'merge_materials'; keep: string; drop: string}
  | {op: 'merge_work_types'; keep: string; drop: string}
  | {op: 'raise_object_price'; object_work_id: string; price: Money}
  | {op: 'recost_zero'; material_ids: string[]}
  | {op: 'take_as_refund'; expense_id: string};

export type AuditTarget =
  | {screen: 'material' | 'object' | 'object_price'; id: string}
  | {screen: 'purchase'; id: string; object_id: string | null}
  | {screen: 'output'; id: string; object_id: string}
  | {screen: 'forgotten_output'; object_id: string; date: string}
  | {screen: 'payment' | 'writeoff' | 'move'; id: string}
  | {screen: 'payouts'};

export interface AuditFinding {
  /** Made of record ids. Not unique in a list. */
  id: string;
  /** What is amiss by how much: once it is more or less, it is news to whoever has hidden the finding. */
  amount?: number;
  /** Ids under which the same doubt is told once more is known. */
  later?: string[];
  kind:
    | 'duplicate_material'
    | 'similar_material'
    | 'duplicate_work'
    | 'duplicate_object'
    | 'negative_stock'
    | 'receipt_sum_mismatch'
    | 'purchase_price_outlier'
    | 'purchase_qty_outlier'
    | 'output_qty_outlier'
    | 'output_without_writeoff'
    | 'writeoff_without_output'
    | 'object_price_below_default'
    | 'customer_overpaid'
    | 'refund_as_expense'
    | 'repeated_entry'
    | 'zero_cost_writeoffs';
  severity: 'error' | 'warn' | 'info';
  title: string;
  detail: string;
  fix?: AuditFix;
  /** Instead of a fix where the object's price may be right, and the default one wrong. */
  mistyped?: {object_work_id: string; default_price: Money};
  target?: AuditTarget;
}

/** An object price this much below the default one is worth a look. */
const OBJECT_PRICE_BELOW = 0.2;
/** Sums this close are the same. */
export const MONEY_TOLERANCE = 100;

const SEVERITIES: AuditFinding['severity'][] = ['error', 'warn', 'info'];

function wholeRubles(amount: Money): string {
  return `${groupThousands(String(Math.round(amount / 100)))} ₽`;
}

function percent(ratio: number): string {
  return `${Math.round(ratio * 100)} %`;
}

/** Errors first, then warnings, then notes. */
export function runAudit(data: AuditData): AuditFinding[] {
  const findings = [
    ...materialTwins(data.materials),
    ...workTwins(data.workTypes),
    ...data.objectTwins.map(objectTwin),
    ...negativeStock(data),
    ...purchaseErrors(data),
    ...data.unlikelyAmounts.map(unlikelyAmount),
    ...data.unlikelyVolumes.map(unlikelyVolume),
    ...outputsWithoutWriteoff(data.outputs),
    ...writeoffsWithoutOutput(data.manualWriteoffs),
    ...lowObjectPrices(data.objectPrices),
    ...data.refunds.map(refundAsExpense),
    ...overpaidObjects(data),
    ...zeroCostWriteoffs(data.zeroCost),
    ...data.repeated.map(repeatedEntry),
  ];
  return findings.sort((a, b) => SEVERITIES.indexOf(a.severity) - SEVERITIES.indexOf(b.severity));
}

function materialTwins(all: AuditData['materials']): AuditFinding[] {
  const materials = all.filter(material => !material.is_handed_over);
  const twins = duplicates(materials);
  const skip = new Set(twins.map(([kept, other]) => pairKey(kept, other)));
  return [
    ...twins.map(([kept, other]): AuditFinding => ({
      id: `dup-mat:${pairKey(kept, other)}`,
      kind: 'duplicate_material',
      severity: 'warn',
      title: `Задвоен материал «${kept.name}»`,
      detail: `«${other.name}» - то же самое. Объединю: остатки сложатся, средняя пересчитается, приходы и списания перейдут на «${kept.name}».`,
      fix: {op: 'merge_materials', keep: kept.id, drop: other.id},
    })),
    ...similarMaterialPairs(materials, skip).map(([a, b]): AuditFinding => ({
      id: `sim-mat:${pairKey(a, b)}`,
      kind: 'similar_material',
      severity: 'info',
      title: `Похоже, один материал: «${a.name}» и «${b.name}»`,
      detail:
        'Названия разные, а слова и размеры совпадают. Если это одно и то же, откройте карточку и внизу нажмите «Объединить с другим материалом».',
      target: {screen: 'material', id: a.id},
    })),
  ];
}

function workTwins(workTypes: AuditData['workTypes']): AuditFinding[] {
  return duplicates(workTypes).map(([kept, other]) => ({
    id: `dup-work:${pairKey(kept, other)}`,
    kind: 'duplicate_work',
    severity: 'warn',
    title: `Задвоена работа «${kept.name}»`,
    detail: `В прайсе две одинаковые работы (${wholeRubles(kept.default_price)} и ${wholeRubles(other.default_price)} за ${kept.unit}). Объединю: объекты и нормы перейдут на «${kept.name}».`,
    fix: {op: 'merge_work_types', keep: kept.id, drop: other.id},
  }));
}

function objectTwin({id, name, date}: AuditData['objectTwins'][number]): AuditFinding {
  return {
    id: `dup-obj:${id}`,
    kind: 'duplicate_object',
    severity: 'warn',
    title: `Похоже, объект «${name}» заведён дважды`,
    detail: `Второй - от ${formatDate(date)}. Завели с двух устройств? Дайте второму другое название, в каждой его записи выберите первый, материал переместите, а пустой удалите.`,
    target: {screen: 'object', id},
  };
}

const TAKEN_FROM_OBJECT =
  'Со склада списали больше, чем там было, а на объектах этот материал ещё лежит. Если взяли оттуда, переместите на склад, сколько взяли.';

function negativeStock({materials, elsewhere, overdrawn}: AuditData): AuditFinding[] {
  const own = materials.filter(is => !is.is_reusable && !is.is_handed_over);
  const came = elsewhere ? 'пришло на это устройство' : 'пришло';
  const ofMinus = {kind: 'negative_stock', severity: elsewhere ? 'warn' : 'error'} as const;
  const toEnter = `Заведите приход (чек или вручную) или поправьте списание. ${PERHAPS_ENTERED}`;
  const advised = new Map(overdrawn.map(({id, advice}) => [id, advice]));
  const onObjects = overdrawn.filter(({place}) => place !== null);
  const ofCards = own
    .filter(({stock_qty, warehouse_qty = 0}) => stock_qty < 0 || warehouse_qty < 0)
    .map(material => {
      const {id, name, stock_qty, warehouse_qty, unit} = material;
      const isOnObjects = stock_qty >= 0;
      const qty = isOnObjects ? warehouse_qty! : stock_qty;
      const found = advised.get(id) ?? underOtherName([material], own) ?? elsewhere;
      return {
        ...ofMinus,
        id: `neg:${id}`,
        amount: qty,
        title: `Минус на складе: «${name}» ${qtyWithUnit(qty, unit)}`,
        detail: isOnObjects
          ? `${TAKEN_FROM_OBJECT}${elsewhere ? ` ${elsewhere}.` : ''}`
          : `Списали больше, чем ${came}. ${found ?? toEnter}.`,
        target: {screen: 'material' as const, id},
      };
    });
  return [
    ...ofCards,
    ...onObjects.map(({id, name, unit, own_qty, place, place_name, advice}) => ({
      ...ofMinus,
      id: `neg:${id}:${place}`,
      amount: own_qty,
      title: `Минус на объекте «${place_name}»: «${name}» ${qtyWithUnit(own_qty, unit)}`,
      detail: `Списали больше, чем там было. ${advice ?? elsewhere ?? toEnter}.`,
      target: {screen: 'material' as const, id},
    })),
  ];
}

function purchaseErrors({
  purchases,
  materials,
  usualPrices,
  acceptedPrices,
}: AuditData): AuditFinding[] {
  const materialById = mapById(materials);
  return purchases
    .filter(purchase => !purchase.is_customer_supplied)
    .flatMap(purchase => [
      ...sumMismatch(purchase),
      ...asPrinted(purchase.items).flatMap(({material_id, price}) =>
        priceOutlier(
          purchase,
          price,
          usualPrices.get(material_id) ?? [],
          acceptedPrices.get(material_id) ?? [],
          materialById.get(material_id),
          purchases,
        ),
      ),
    ]);
}

function sumMismatch(purchase: AuditPurchase): AuditFinding[] {
  const {id, object_id, supplier, items} = purchase;
  const total = purchase.printed ?? purchase.total;
  const sum = amountOf(items);
  if (Math.abs(total - sum) <= MONEY_TOLERANCE) return [];
  return [
    {
      id: `sum:${id}`,
      kind: 'receipt_sum_mismatch',
      severity: 'warn',
      title: `Сумма чека не сходится${supplier ? ` · ${supplier}` : ''}`,
      detail: `Итог ${wholeRubles(total)}, по позициям ${wholeRubles(sum)}. Проверьте количество и цены в закупке.`,
      target: {screen: 'purchase', id, object_id},
    },
  ];
}

const outlierId = (purchaseId: string, materialId: string) => `outlier:${purchaseId}:${materialId}`;

function priceOutlier(
  {id, object_id}: AuditPurchase,
  price: Money,
  usual: readonly Money[],
  accepted: readonly Money[],
  material: AuditMaterial | undefined,
  purchases: readonly AuditPurchase[],
): AuditFinding[] {
  const deviation = priceDeviation(price, usual);
  if (!material || deviation === null) return [];
  const isAccepted = (one: Money) => accepted.some(known => !priceDeviation(one, [known]));
  if ((usual.length > 1 ? usual : [price]).some(isAccepted)) return [];
  const {from, by} = deviation;
  const {name, unit} = material;
  const kind = {kind: 'purchase_price_outlier', severity: 'info'} as const;
  if (usual.length > 1) {
    // One finding for both: nobody knows which is right. A third less is only a cheaper shop.
    if (price !== Math.min(...usual)) return [];
    const both = purchases.filter(({items}) =>
      items.some(line => line.material_id === material.id && usual.includes(line.price)),
    );
    return [
      {
        ...kind,
        id: `outlier:${material.id}`,
        later: both.map(one => outlierId(one.id, material.id)),
        title: `Цена «${name}» в двух закупках разная: ${usual.map(wholeRubles).join(' и ')}`,
        detail: 'Опечатка в цене или единице (метр/бухта)? Откройте ту закупку, где она.',
        target: {screen: 'material', id: material.id},
      },
    ];
  }
  // Whoever has hidden it once as right pays that price there.
  const isLikeIt = (line: AuditPurchase['items'][number]) =>
    line.material_id === material.id &&
    priceDeviation(line.price, usual) !== null &&
    !priceDeviation(line.price, [price]);
  const first = purchases.find(one => !one.is_customer_supplied && one.items.some(isLikeIt));
  if (first && first.id !== id) return [];
  const other = orOfPack(price, from);
  return [
    {
      ...kind,
      id: outlierId(id, material.id),
      title: `Цена «${name}» в закупке отличается от обычной на ${percent(by)}`,
      detail: `В закупке ${wholeRubles(price)}, обычная ${wholeRubles(from)} за ${unit}. Опечатка в цене или единице (метр/бухта)?${other}`,
      // There all its purchases stand.
      target: other ? {screen: 'material', id: material.id} : {screen: 'purchase', id, object_id},
    },
  ];
}

function unlikelyAmount({
  id,
  object_id,
  material_id,
  text,
}: AuditData['unlikelyAmounts'][number]): AuditFinding {
  return {
    id: `amount:${id}:${material_id}`,
    kind: 'purchase_qty_outlier',
    severity: 'info',
    title: 'Куплено намного больше обычного',
    detail: `${text} Лишняя цифра в количестве? Исправьте закупку.`,
    target: {screen: 'purchase', id, object_id},
  };
}

function unlikelyVolume({id, object_id, text}: AuditData['unlikelyVolumes'][number]): AuditFinding {
  return {
    id: `volume:${id}`,
    kind: 'output_qty_outlier',
    severity: 'info',
    title: 'Сделано намного больше обычного',
    detail: `${text} Лишняя цифра в объёме? Исправьте выработку.`,
    target: {screen: 'output', id, object_id},
  };
}

function outputsWithoutWriteoff(outputs: AuditData['outputs']): AuditFinding[] {
  return outputs.map(({id, object_id, object_name, work_date}) => ({
    id: `noWo:${id}`,
    kind: 'output_without_writeoff',
    severity: 'info',
    title: `Выработка без списания · ${object_name}, ${formatDate(work_date)}`,
    detail:
      'У работ есть нормы расхода, а материал не списан. Если материал был - поправьте выработку.',
    target: {screen: 'output', id, object_id},
  }));
}

/** For a day whose work the user has not forgotten. */
export function forgottenWorkId({object_id, date}: {object_id: string; date: string}): string {
  return `woNoOut:${object_id}:${date}`;
}

function writeoffsWithoutOutput(days: AuditData['manualWriteoffs']): AuditFinding[] {
  return days.map(({object_id, object_name, date}) => ({
    id: forgottenWorkId({object_id, date}),
    kind: 'writeoff_without_output',
    severity: 'info',
    title: `Списание без выработки · ${object_name}, ${formatDate(date)}`,
    detail: 'Материал списан, а работ в этот день нет. Забыли внести выработку? Внесите её отсюда.',
    target: {screen: 'forgotten_output', object_id, date},
  }));
}

type OwnPrice = Pick<
  AuditData['objectPrices'][number],
  'object_work_id' | 'price' | 'default_price'
>;

export const isLowPrice = ({price, default_price}: Omit<OwnPrice, 'object_work_id'>): boolean =>
  default_price > 0 && price < default_price * (1 - OBJECT_PRICE_BELOW);

export const lowPriceKey = ({object_work_id, price, default_price}: OwnPrice) => {
  return {id: `low:${object_work_id}`, amount: default_price - price};
};

function lowObjectPrices(prices: AuditData['objectPrices']): AuditFinding[] {
  return prices
    .filter(isLowPrice)
    .map(
      ({object_work_id, object_id, object_name, name, unit, price, default_price, is_newer}) => ({
        ...lowPriceKey({object_work_id, price, default_price}),
        kind: 'object_price_below_default',
        severity: 'info',
        title: `«${name}» на «${object_name}» дешевле прайса`,
        detail: `На объекте ${wholeRubles(price)}, в прайсе по умолчанию ${wholeRubles(default_price)} ${perUnit(unit)}. Если это не договорённость - ${is_newer ? 'в одной из цен опечатка' : 'подниму до прайса'}.`,
        ...(is_newer
          ? {mistyped: {object_work_id, default_price}}
          : {fix: {op: 'raise_object_price', object_work_id, price: default_price}}),
        target: {screen: 'object_price', id: object_id},
      }),
    );
}

/** By what the entry says, since a correction gives it a new id. */
export function refundId({date, object_id, amount}: RefundEntry): string {
  return `refund:${[date, object_id, amount].join(':')}`;
}

function refundAsExpense(refund: AuditData['refunds'][number]): AuditFinding {
  const {id, object_name, date, amount} = refund;
  return {
    id: refundId(refund),
    kind: 'refund_as_expense',
    severity: 'warn',
    title: `Похоже, это возврат заказчику: ${wholeRubles(amount)} · ${object_name}, ${formatDate(date)}`,
    detail:
      'Записан расход «Прочее», а похоже, что деньги вернулись заказчику. С расходом они остаются его авансом, и за следующий отчёт он заплатит меньше. Уменьшу его платёж, а расход уберу в корзину.',
    fix: {op: 'take_as_refund', expense_id: id},
    target: {screen: 'payment', id},
  };
}

/** For the payment to which the finding leads. An expense would leave the customer's account as it is. */
function refundAdvice(surplus: Money, billed: Money, payment: Money): string {
  const rest = isAbout(surplus, payment) ? 0 : surplus - payment;
  const others = rest > 0 ? ` и уберите ещё ${wholeRubles(rest)} из других` : '';
  const change =
    rest < 0
      ? `уменьшите платёж на ${wholeRubles(surplus)}`
      : `удалите платёж на ${wholeRubles(payment)}${others}`;
  const kept = billed > 0 ? ' Если её оставили вам, добавьте её в отчёт своей строкой.' : '';
  return `Если вернули разницу, ${change} - отдельный расход не нужен.${kept}`;
}

const isAbout = (a: Money, b: Money) => !isWorthReminding(Math.abs(a - b));

/** Only a payment of just the surplus can be told to be another object's; from any other one a refund is taken off. */
function overpaidObject(object: AuditData['objects'][number]): AuditFinding {
  const {id, name, billed, received, payments} = object;
  const surplus = received - billed;
  const whole = payments.find(({amount}) => isAbout(amount, surplus));
  const payment = whole ?? payments[0];
  const question = whole
    ? `Разница - это платёж на ${wholeRubles(whole.amount)}: он записан не на тот объект или работы не внесены?`
    : 'Работы внесены не все или есть платёж за другой объект?';
  const refund = payment
    ? refundAdvice(surplus, billed, payment.amount)
    : 'Или надо вернуть разницу?';
  return {
    id: `overpaid:${id}`,
    amount: surplus,
    kind: 'customer_overpaid',
    severity: 'warn',
    title: `Объект закрыт, а заказчик переплатил · ${name}`,
    detail: `Получено ${wholeRubles(received)}, выполнено и выставлено ${wholeRubles(billed)}. ${question} ${refund}`,
    target: payment ? {screen: 'payment', id: payment.id} : {screen: 'object', id},
  };
}

type ObjectMoney = Pick<AuditData['objects'][number], 'status' | 'billed' | 'received'>;

export const isOverpaid = ({status, billed, received}: ObjectMoney): boolean =>
  status !== 'active' && isWorthReminding(received - billed);

function overpaidObjects({objects, refunds}: AuditData): AuditFinding[] {
  const isReturned = new Set(refunds.map(refund => refund.object_id));
  return objects
    .filter(object => isOverpaid(object) && !isReturned.has(object.id))
    .map(overpaidObject);
}

function zeroCostWriteoffs(groups: AuditData['zeroCost']): AuditFinding[] {
  if (groups.length === 0) return [];
  const ids = groups.map(group => group.material_id);
  const growth = sumKopecks(groups.map(group => group.total));
  return [
    {
      id: `zero:${[...ids].sort().join(',')}`,
      amount: growth,
      kind: 'zero_cost_writeoffs',
      severity: 'warn',
      title: `Списано по 0 ₽: ${groups.map(group => group.name).join(', ')}`,
      detail: `Материал списали раньше прихода. Пересчитаю по средней - себестоимость вырастет на ${wholeRubles(growth)}.`,
      fix: {op: 'recost_zero', material_ids: ids},
    },
  ];
}

/** By what the entries say, since a correction gives them new ids; one more of them is news. */
export function repeatedId(entry: RepeatedEntry): string {
  const {target, crew, date, object_id, amount, name, times} = entry;
  return `twice:${[target.screen, date, crew ?? object_id, amount || name, times].join(':')}`;
}

export function repeatedEntry(entry: AuditData['repeated'][number]): AuditFinding {
  const {name, object_name, date, firstDate, also, amount, times, crew, target, undoFirst} = entry;
  const place = object_name && ` · ${object_name}`;
  const same = target.screen === 'payment' ? 'Та же сумма стоит' : 'Те же строки и сумма стоят';
  const isOne =
    target.screen === 'payment'
      ? 'платёж один'
      : target.screen === 'output'
        ? 'это одна работа'
        : 'чек один';
  const detail = crew
    ? 'День, бригада и сумма одни и те же. Внесли дважды или с двух устройств? Откройте выплаты и отмените лишнюю.'
    : also || firstDate
      ? `${same} ${also ? `и ${also}` : `за ${formatDate(firstDate!)}`}. Если ${isOne}, откройте и удалите лишнюю запись.`
      : `День, объект и ${amount ? 'сумма' : 'количество'} одни и те же. Внесли дважды или с двух устройств? Откройте и удалите лишнюю запись.`;
  return {
    id: repeatedId(entry),
    kind: 'repeated_entry',
    severity: 'warn',
    title: `Записано ${times} ${plural(times, 'раз', 'раза', 'раз')}: ${name}${amount ? ` ${wholeRubles(amount)}` : ''}${place}, ${formatDate(date)}`,
    detail: undoFirst ? `${detail} ${undoFirst}` : detail,
    target,
  };
}
