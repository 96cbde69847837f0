import type {Href} from 'expo-router';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {
  formatPeriod,
  formatRub,
  likelyPrice,
  OBJECT_STATUSES,
  perUnit,
  qtyWithUnit,
  sumKopecks,
} from '#/domain';
import type {CountedReport} from '#/ledger/bills/billing';
import {hasAgreedTo} from '#/ledger/bills/billing';
import {listObjects} from '#/ledger/objects/objects';
import type {WorkAtOldPrice} from '#/ledger/output/recorded-price';
import {
  billedAtOldPrice,
  correctRecordedPrices,
  workAtOldPrice,
} from '#/ledger/output/recorded-price';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {
  isWorkOfLine,
  listObjectPrice,
  objectWorksByIds,
  objectOfLine,
  listObjectsWithWork,
} from '#/ledger/prices/object-price-list';
import type {PriceUpdate, WorkType} from '#/ledger/prices/work-types';
import {listWorkTypes, setWorkTypePrice} from '#/ledger/prices/work-types';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {crewsShareNote} from './crews-share';

export type CorrectedLine = PriceUpdate &
  Pick<PriceLine, 'object_work_id' | 'unit'> & {
    /** Where the price was changed elsewhere. */
    object_name?: string;
  };

/** What has got another price since the object's price list was read. */
export function correctedSince(
  db: Database,
  objectId: string,
  before: readonly PriceLine[],
): CorrectedLine[] {
  const old = new Map(before.map(line => [line.object_work_id, line.price]));
  return listObjectPrice(db, objectId).flatMap(line => {
    const old_price = old.get(line.object_work_id) ?? line.price;
    return old_price === line.price ? [] : {...line, old_price};
  });
}

/** Whether the old price was a slip: nobody agrees on one so far from it. */
export const wasMistyped = ({old_price, price}: Pick<PriceUpdate, 'old_price' | 'price'>) =>
  likelyPrice(price, [old_price]) !== null;

/** The objects that have taken over the right default price, where the old one was a slip. */
export function mistypedOnObjects(db: Database, update: PriceUpdate): CorrectedLine[] {
  const {work_type_id, price} = update;
  if (!wasMistyped(update)) return [];
  const corrected = listObjectsWithWork(db, work_type_id).filter(line => line.price === price);
  return corrected.flatMap(({object_work_id, object_name}) =>
    objectWorksByIds(db, [object_work_id]).map(line => ({...line, ...update, object_name})),
  );
}

type Write = {
  deps: ServiceDeps;
  attempt: (write: () => void) => boolean;
  /** The default price was changed as well, and other objects still have the old one. */
  offerOthers: (done: () => void) => void;
  /** The bills stand at the old price, and only new versions of them change that. */
  openReports: (reports: readonly CountedReport[]) => void;
  /** There was nothing to ask, or the answer leads nowhere else. */
  done?: () => void;
};

/** Whether the price came with the app, and the user's first object shows what he really takes. */
const isOfNobody = (db: Database, work: WorkType | undefined): boolean =>
  Boolean(work?.preset_key) &&
  work!.updated_at === work!.created_at &&
  listObjects(db, OBJECT_STATUSES).length === 1;

/**
 * After one price of an object was changed: asks what becomes of the old one where it still stands. Nobody
 * can know whether it was a slip, or a new one was agreed with this customer.
 */
export function askAboutOldPrice(
  db: Database,
  line: CorrectedLine,
  write: Write,
  {isWrongDefault = false} = {},
): void {
  const {deps, attempt, openReports, done} = write;
  const {object_work_id: id, work_type_id, name, unit, old_price, object_name} = line;
  const recorded = workAtOldPrice(db, [id], line);
  const inBills = billedAtOldPrice(db, [id], line);
  // What the customer has agreed to costs what it did then, unless that was a slip.
  const isSettled = inBills?.reports.every(one => hasAgreedTo(db, one.objectId, one.id));
  const billed = isSettled && !wasMistyped(line) ? null : inBills;
  const inDefault = listWorkTypes(db).find(
    work => work.id === work_type_id && work.default_price === old_price,
  );
  // Many customers have prices of their own: those alone are no reason to ask about the default one.
  const isAsked =
    isWrongDefault || recorded !== null || isWorkOfLine(db, id) || isOfNobody(db, inDefault);
  const isDefault = inDefault !== undefined && isAsked;
  if (!recorded && !billed && !isDefault) return done?.();

  const correct =
    ({withDefault = false, withBilled = false} = {}) =>
    () => {
      const isDone = attempt(() =>
        correctRecordedPrices(db, [{...line, lineIds: [id]}], separateMoments(deps), {withBilled}),
      );
      // Beyond the open work of this object only a slip is corrected, and that is wrong in all places.
      if (isDone && withDefault) return correctDefaultPrice(db, line, write);
      if (!isDone || !withBilled) return done?.();
      const openBilled = () => openReports(billed!.reports);
      askAboutOldPrice(db, line, {...write, done: openBilled}, {isWrongDefault: isDefault});
    };
  const places = [
    recorded && `• записанная работа, ${amountOf(recorded)}`,
    isDefault && '• прайс по умолчанию, с него начнётся следующий объект',
    billed && `• ${reportsText(db, billed.reports)}, ${amountOf(billed)} только с новой версией`,
    ...crewsShareNote(db, objectOfLine(db, id)),
  ].filter(Boolean);
  // The price was changed for this object: what lies beyond it is never the first answer.
  const keep: DialogButton = {
    text: recorded || billed ? 'Оставить: новая цена на будущее' : 'Оставить: цена этого объекта',
    onPress: done,
  };
  const also = recorded ? 'Исправить и' : 'Исправить';
  const mend = recorded && {text: 'Исправить записанную работу', onPress: correct()};
  // What was done before a raise was agreed at the old price.
  const isRaise = line.price > old_price && !wasMistyped(line);
  const isKept = !mend || isRaise;
  const answers: (DialogButton | false | null)[] = [
    ...(isKept ? [keep, mend] : [mend]),
    isDefault && {text: `${also} прайс по умолчанию`, onPress: correct({withDefault: true})},
    billed && {
      text: `${also} ${billed.reports.length > 1 ? 'отправленные отчёты' : 'отправленный отчёт'}`,
      style: 'destructive',
      onPress: correct({withBilled: true}),
    },
    !isKept && {...keep, style: 'cancel'},
  ];
  appAlert(
    `«${name}»: старая цена осталась`,
    [
      `${formatRub(old_price)} ${perUnit(unit)} ещё стоит ${object_name ? `на «${object_name}»` : 'здесь'}:`,
      ...places,
    ].join('\n'),
    answers.flatMap(answer => answer || []),
  );
}

/** Where the default price was mistyped, and the object has the right one. */
export function correctDefaultPrice(db: Database, line: CorrectedLine, write: Write): void {
  const {work_type_id, old_price, price} = line;
  const {deps, attempt, offerOthers, done} = write;
  if (!attempt(() => setWorkTypePrice(db, work_type_id, price, deps))) return done?.();
  const askOn = () => askAboutOldPrice(db, line, write);
  const others = listObjectsWithWork(db, work_type_id);
  if (others.some(other => other.price === old_price)) offerOthers(askOn);
  else askOn();
}

/**
 * Many prices at once are no slips: a discount that was agreed on after the work had begun, or a raise, and what was
 * done before that was agreed at the old prices.
 */
export function askAboutOldPrices(
  db: Database,
  lines: readonly CorrectedLine[],
  {deps, attempt}: Pick<Write, 'deps' | 'attempt'>,
): void {
  const recorded = lines.flatMap(line => workAtOldPrice(db, [line.object_work_id], line) ?? []);
  if (recorded.length === 0) return;
  const before = sumKopecks(recorded.map(({amount}) => amount));
  const after = sumKopecks(recorded.map(({corrected}) => corrected));
  const correct = () => {
    const changes = lines.map(line => ({...line, lineIds: [line.object_work_id]}));
    attempt(() => correctRecordedPrices(db, changes, separateMoments(deps)));
  };
  const isRaise = after > before;
  const keep: DialogButton = {text: 'Оставить: новые цены на будущее'};
  const mend: DialogButton = {text: 'Исправить записанную работу', onPress: correct};
  appAlert(
    'Записанная работа осталась по старым ценам',
    `Без отчёта записано на ${formatRub(before)}, по новым ценам станет ${formatRub(after)}.`,
    isRaise ? [keep, {...mend, style: 'destructive'}] : [mend, {...keep, style: 'cancel'}],
    {cancelable: true},
  );
}

const amountOf = ({qty, unit, amount, corrected}: WorkAtOldPrice) =>
  `${qtyWithUnit(qty, unit)}: ${formatRub(amount)}, станет ${formatRub(corrected)}`;

export function reportsText(db: Database, reports: readonly CountedReport[]): string {
  const agreed = reports.filter(({id, objectId}) => hasAgreedTo(db, objectId, id)).length;
  const text =
    reports.length > 1
      ? `отправленные отчёты (${reports.length})`
      : `отправленный отчёт за ${formatPeriod(reports[0]!)}`;
  const which = agreed < reports.length ? `${agreed} из них ` : '';
  return agreed > 0 ? `${text} (${which}заказчик уже принял или оплатил)` : text;
}

/** Where new versions of them are made. */
export function reportsRoute([report, ...others]: readonly CountedReport[]): Href {
  const {id, objectId} = report!;
  return others.length > 0
    ? {pathname: '/report/[objectId]', params: {objectId}}
    : {pathname: '/report/[objectId]/[id]', params: {objectId, id}};
}
