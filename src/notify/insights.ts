import {and, eq, gte, inArray, isNotNull, isNull, lt} from 'drizzle-orm';
import {insightsConfig} from '#/content/insights-config';
import type {InsightsConfig} from '#/content/pack-formats';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny, hasLive} from '#/db/has-rows';
import {isRecord} from '#/db/json-members';
import {isOneOf} from '#/db/one-of';
import {
  consumptionNorms,
  objectWorks,
  outputItems,
  outputs,
  purchases,
  writeoffs,
} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import {teamDrafts} from '#/db/schema/team';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import type {AuditTarget, Money, RepeatedEntry} from '#/domain';
import {
  capitalized,
  crewInNote,
  DAY_MS,
  dayFrom,
  daysSince,
  formatDate,
  formatPeriod,
  formatRub,
  groupBy,
  kopecks,
  OBJECT_STATUSES,
  qtyWithUnit,
  repeatedEntry,
  startOfDay,
  sumKopecks,
  toIsoDate,
} from '#/domain';
import {PERHAPS_ENTERED} from '#/domain/under-other-name';
import {unbilledParts} from '#/ledger/bills/billed-work';
import type {UnbilledPart} from '#/ledger/bills/billed-work';
import {reportPayments, restNote} from '#/ledger/bills/billing';
import {commentLine} from '#/ledger/bills/link-comments';
import {openComments} from '#/ledger/bills/open-comments';
import type {ChipKey} from '#/ledger/crews/chips';
import {crewInbox} from '#/ledger/crews/inbox';
import {isActiveBrigadeObject, isBrigadeObject} from '#/ledger/crews/links';
import {objectRecords, refusedWork, workToReport} from '#/ledger/crews/potential';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {returnedReports} from '#/ledger/crews/returned-reports';
import {ACTIVE_REPORT_STATUSES} from '#/ledger/crews/revisions';
import {withoutAccepted} from '#/ledger/dismissed-findings';
import {listJobs, RECEIPT_KINDS} from '#/ledger/jobs/jobs';
import type {ObjectBalance} from '#/ledger/money/home-money';
import {objectBalances, waitsForBill} from '#/ledger/money/home-money';
import {repeatedEntries, repeatedPayments, repeatedPayouts} from '#/ledger/money/repeated';
import type {OverdueDebt} from '#/ledger/money/overdue-debt';
import {overdueDebts} from '#/ledger/money/overdue-debt';
import type {BuildingObject} from '#/ledger/objects/objects';
import {getObject, listObjects} from '#/ledger/objects/objects';
import {adviceOnLacking} from '#/ledger/money/returned-goods';
import {hadOtherDevice, hasOtherDevice} from '#/ledger/stock/elsewhere';
import {overdrawnMaterials, overdrawnSince} from '#/ledger/stock/overdrawn';
import {changedReports} from '#/reports/lines/report-changes';
import {handoversNeedingOwner, handoverText} from '#/team/owner/handovers/handover-rows';
import {allReportDrafts} from '#/server/attention/attention';

type InsightAction =
  | {label: string; route: 'jobs' | 'receipt' | 'receipt_later'}
  | {label: string; route: 'record'; target: AuditTarget}
  | {label: string; route: 'object' | 'requests' | 'crew_reports'; objectId: string}
  | {label: string; route: 'report'; objectId: string; reportId: string}
  | {label: string; route: 'crew_material'; crewId: string};

/** A task for today that the books themselves point to. */
export interface InsightCard {
  kind:
    | 'crew_records'
    | 'customer_comment'
    | 'repeated_payment'
    | 'unparsed_receipts'
    | 'writeoff_no_income'
    | 'unbilled_work'
    | 'customer_debt'
    | 'today_no_receipts';
  /** Its kind and, where each object has its own, the object. */
  key: string;
  title: string;
  hint: string;
  action: InsightAction;
}

const SCREEN_OF = {outputs: 'output', purchases: 'purchase', writeoffs: 'writeoff'} as const;

type Balances = ReadonlyMap<string, ObjectBalance>;

const HIDDEN = 'insights_hidden';

/** The cards to show now, and how many wait behind them. */
export function homeInsights(
  db: Database,
  now = new Date(),
  balances?: Balances,
): {cards: InsightCard[]; more: number} {
  const cards = collectInsights(db, now, balances);
  const {max_cards} = insightsConfig(db);
  return {cards: cards.slice(0, max_cards), more: Math.max(0, cards.length - max_cards)};
}

export function collectInsights(
  db: Database,
  now = new Date(),
  balances: Balances = objectBalances(db),
): InsightCard[] {
  const config = insightsConfig(db);
  const hidden = readHidden(db);
  const today = toIsoDate(now);
  const twice = enteredTwice(db, today);
  return [
    ...crewRecords(db),
    ...crewMaterial(db),
    ...refusedByOwner(db, balances),
    ...correctedTooLate(db, balances),
    ...returnedByOwner(db),
    ...customerComments(db),
    ...twice.map(entry => repeatedCard(db, entry)),
    ...waitingReceipts(db),
    ...missingIncome(db, now, config, twice),
    ...waitingMoney(db, now, config, balances),
    ...forgottenReceipts(db, now, config),
  ].filter(({kind, key}) => hidden[kind] !== 'never' && hidden[key] !== today);
}

function readHidden(db: Database): Record<string, unknown> {
  const hidden = getJsonSetting(db, HIDDEN);
  return isRecord(hidden) ? hidden : {};
}

/** Hides this card until midnight, or all of its kind for good. */
export function hideInsight(
  db: Database,
  {kind, key}: Pick<InsightCard, 'kind' | 'key'>,
  mode: 'today' | 'never',
  deps: ServiceDeps,
  now = new Date(),
): void {
  const entry = mode === 'never' ? {[kind]: 'never'} : {[key]: toIsoDate(now)};
  setJsonSetting(db, HIDDEN, {...readHidden(db), ...entry}, deps);
}

/** What crews wait for, by object, the one with the most records first. */
function crewRecords(db: Database): InsightCard[] {
  const waiting = crewInbox()?.forOwner(db) ?? [];
  const reports = crewInbox()?.openReports(db);
  if (waiting.length === 0 && !reports?.size) return [];
  const byObject = groupBy(waiting, row => row.request.object_id);
  const objects = listObjects(db, OBJECT_STATUSES);
  const records = objects
    .map(({id, name}) => ({id, name, rows: byObject.get(id) ?? []}))
    .filter(({rows}) => rows.length > 0)
    .sort((a, b) => b.rows.length - a.rows.length)
    .map(({id, name, rows}): InsightCard => {
      const count = (key: ChipKey) => rows.filter(({chip}) => chip.key === key).length;
      const [asked, failed] = [count('unaccept_requested'), count('unaccept_failed')];
      const hints = [
        asked > 0 && `Бригада просит отменить приёмку: ${asked}.`,
        failed > 0 && `Отменить приёмку не вышло: ${failed}. Повторите или оставьте её.`,
        asked + failed < rows.length &&
          'Примите или отклоните записи: до этого в ваших итогах их нет.',
      ];
      return {
        kind: 'crew_records',
        key: `crew_records:${id}`,
        title: `«${name}»: записи бригад ждут вас - ${rows.length}`,
        hint: hints.filter(Boolean).join(' '),
        action: {label: 'Открыть записи', route: 'requests', objectId: id},
      };
    });
  // While records wait, they lead to the report.
  const inReports = objects
    .filter(({id}) => reports?.has(id) && !byObject.has(id))
    .map(({id, name}): InsightCard => ({
      kind: 'crew_records',
      key: `crew_reports:${id}`,
      title: `«${name}»: отчёты бригад ждут вас - ${reports!.get(id)}`,
      hint: 'Примите или верните их: до приёмки это не долг.',
      action: {label: 'Открыть отчёты', route: 'crew_reports', objectId: id},
    }));
  return [...records, ...inReports];
}

/** On a crew's phone: work that goes into no report until he has put it right. */
function refusedByOwner(db: Database, balances: Balances): InsightCard[] {
  if (!hasAny(db, teamDrafts, eq(teamDrafts.status, 'rejected'))) return [];
  return [...balances].flatMap(([id, {owner, unbilled}]): InsightCard[] => {
    const refused = owner !== undefined && unbilled > 0 ? refusedWork(db, id) : 0;
    if (refused === 0 || !isActiveBrigadeObject(db, id)) return [];
    return [
      {
        kind: 'crew_records',
        key: `refused:${id}`,
        title: `«${getObject(db, id)!.name}»: заказчик отклонил работу на ${formatRub(refused)}`,
        hint: 'Поправьте запись или удалите её: в отчёт она не войдёт.',
        action: {label: 'Открыть объект', route: 'object', objectId: id},
      },
    ];
  });
}

/** On a crew's phone: corrections that met the acceptance, and count for nothing unless he asks to undo it. */
function correctedTooLate(db: Database, balances: Balances): InsightCard[] {
  const {status, error} = teamDrafts;
  if (!hasAny(db, teamDrafts, and(eq(status, 'draft'), isNotNull(error)))) return [];
  const ofOwners = [...balances.keys()].filter(id => isActiveBrigadeObject(db, id));
  return ofOwners.flatMap(object_id =>
    objectRecords(db, object_id, null, ACTIVE_REPORT_STATUSES)
      .filter(({draft, accepted}) => accepted && draft?.status === 'draft')
      .filter(({entity, id}) => !brigadeRecordChipState(db, entity, id)?.unaccept_requested_at)
      .map(({entity, id, date}) => ({
        kind: 'crew_records',
        key: `too_late:${id}`,
        title: `«${getObject(db, object_id)!.name}»: правка за ${formatDate(date)} не дошла`,
        hint: 'Заказчик успел принять прежнюю запись, и считается она. Попросите отменить приёмку - правка уйдёт сама.',
        action: {
          label: 'Открыть запись',
          route: 'record',
          target: {screen: SCREEN_OF[entity], id, object_id},
        },
      })),
  );
}

/** On a crew's phone: a report that brings no money until it is sent again. */
function returnedByOwner(db: Database): InsightCard[] {
  const returned = returnedReports(db);
  const drafts = returned.size > 0 ? allReportDrafts(db) : [];
  return drafts
    .filter(({id, objectId}) => returned.has(id) && isActiveBrigadeObject(db, objectId))
    .map(({id, objectId, objectName, ...period}) => ({
      kind: 'crew_records',
      key: `returned:${id}`,
      title: `«${objectName}»: отчёт за ${formatPeriod(period)} вернули`,
      hint: `${capitalized(returned.get(id)!)}. Поправьте его и отправьте снова.`,
      action: {label: 'Открыть объект', route: 'object', objectId},
    }));
}

/** What crews say they never got, and what they give back. */
function crewMaterial(db: Database): InsightCard[] {
  const byCrew = groupBy(handoversNeedingOwner(db), ({member_id}) => member_id);
  return [...byCrew].map(([crewId, handovers]) => {
    const [{id, brigade}] = handovers;
    return {
      kind: 'crew_records',
      key: `crew_material:${id}`,
      title: `${brigade ? `«${brigade}»` : 'Бригада'}: материал ждёт вас - ${handovers.length}`,
      hint: handovers.map(handoverText).join('\n'),
      action: {label: 'Открыть материал', route: 'crew_material', crewId},
    };
  });
}

/** What customers wrote under bills that they have neither accepted nor paid, the latest word of each. */
function customerComments(db: Database): InsightCard[] {
  return openComments(db).map(({report, objectName, comment}) => ({
    kind: 'customer_comment',
    key: `customer_comment:${report.id}`,
    title: `«${objectName}»: заказчик написал к отчёту за ${formatPeriod(report)}`,
    hint: commentLine(comment),
    action: {label: 'Открыть объект', route: 'object', objectId: report.objectId},
  }));
}

/** What is older, only the data check names. */
const DAYS_TO_NOTICE = 30;

/**
 * Two devices may each have entered it while they had no network. A payment would leave the next bill paid, and a
 * payout the crew unpaid; a desk on which nothing else is entered isn't known as a device.
 */
function enteredTwice(db: Database, today: string): readonly RepeatedEntry[] {
  const entries = hadOtherDevice(db)
    ? repeatedEntries(db, dayFrom(today, -DAYS_TO_NOTICE))
    : [...repeatedPayments(db), ...repeatedPayouts(db)];
  return withoutAccepted(db, entries);
}

function repeatedCard(db: Database, entry: RepeatedEntry): InsightCard {
  const object_name = getObject(db, entry.object_id ?? '')?.name ?? '';
  const {id, title, detail: hint} = repeatedEntry({...entry, object_name});
  const action = {label: 'Открыть запись', route: 'record', target: entry.target} as const;
  return {kind: 'repeated_payment', key: id, title, hint, action};
}

function waitingReceipts(db: Database): InsightCard[] {
  const kinds = listJobs(db).map(({kind}) => kind);
  const told = kinds.filter(kind => kind === 'voice_receipt').length;
  const photographed = kinds.filter(kind => kind === 'receipt').length;
  const jobs = told + photographed;
  if (jobs === 0) return [];
  const [one, many] =
    told > 0
      ? ['Непроведённая закупка', 'Непроведённых закупок']
      : ['Неразобранный чек', 'Неразобранных чеков'];
  const both = 'Снятые чеки и надиктованные закупки';
  const what = told === 0 ? 'Снятые чеки' : photographed === 0 ? 'Надиктованные закупки' : both;
  return [
    {
      kind: 'unparsed_receipts',
      key: 'unparsed_receipts',
      title: jobs === 1 ? one : `${many}: ${jobs}`,
      hint: `${what} ещё не проведены - материал не на складе, маржа объектов завышена.`,
      action: {label: 'Разобрать', route: 'jobs'},
    },
  ];
}

function missingIncome(
  db: Database,
  now: Date,
  {writeoff_window_days}: InsightsConfig,
  twice: readonly RepeatedEntry[],
): InsightCard[] {
  const since = new Date(now.getTime() - writeoff_window_days * DAY_MS).toISOString();
  // Work that stands there twice has taken its material twice.
  const doubled = twice.flatMap(entry => (entry.target.screen === 'output' ? entry.object_id : []));
  const materials = overdrawnSince(db, since).filter(({place}) => !doubled.includes(place));
  const [first] = materials;
  if (!first) return [];
  const names = materials.slice(0, 3).map(material => material.name);
  const rest = materials.length > 3 ? ` и ещё ${materials.length - 3}` : '';
  const {material, found} = adviceOnLacking(db, materials);
  const came = hasOtherDevice(db) ? 'пришло на это устройство' : 'пришло';
  const on = first.place_name === null ? '' : ` на «${first.place_name}»`;
  return [
    {
      kind: 'writeoff_no_income',
      key: 'writeoff_no_income',
      title:
        materials.length === 1
          ? `«${first.name}»${on}: списано на ${qtyWithUnit(-first.own_qty, first.unit)} больше, чем ${on ? 'там было' : came}`
          : `Списано больше, чем ${came}: ${names.join(', ')}${rest}`,
      hint: found
        ? `${found}.`
        : `Похоже, не внесён чек или списан не тот материал. Внесите приход или поправьте списание. ${PERHAPS_ENTERED}.`,
      action: material
        ? {
            label: 'Открыть материал',
            route: 'record',
            target: {screen: 'material', id: material.id},
          }
        : {label: 'Внести чек', route: 'receipt'},
    },
  ];
}

interface Claim {
  amount: Money;
  card: InsightCard;
}

/** Work to be billed and debts to be collected, the largest amount first. */
function waitingMoney(
  db: Database,
  now: Date,
  {debt_days}: InsightsConfig,
  balances: Balances,
): InsightCard[] {
  const worked = unbilledWork(db, balances);
  const overdue = new Map(overdueDebts(db, now, balances).map(debt => [debt.objectId, debt]));
  const claimsOn = (object: BuildingObject): Claim[] => {
    const work = worked.get(object.id);
    const days = work ? daysSince(work.since, now) : 0;
    const debt = overdue.get(object.id);
    return [
      ...(work && days >= debt_days ? [toBill(object, work, days)] : []),
      ...(debt ? [toCollect(db, object, debt)] : []),
    ];
  };
  return listObjects(db, OBJECT_STATUSES)
    .flatMap(claimsOn)
    .sort((a, b) => b.amount - a.amount)
    .map(({card}) => card);
}

interface Unbilled {
  since: string;
  /** Without what the customer has paid ahead, for the material first. */
  amount: Money;
  isPaidInPart?: boolean;
  parts: readonly UnbilledPart[];
}

/**
 * By object, with its oldest day. What a report to an owner lists waits for him, and no longer for a bill;
 * once he has closed the object, he takes no report.
 */
function unbilledWork(db: Database, balances: Balances): Map<string, Unbilled> {
  const found = new Map<string, Unbilled>();
  const own = [...balances].flatMap(([id, balance]) => (waitsForBill(balance) ? id : []));
  const paidAhead = (id: string) => {
    const {due, unbilled, added, received} = balances.get(id)!;
    return Math.max(0, kopecks(received - due + unbilled - added));
  };
  for (const [id, parts] of unbilledParts(db, own, paidAhead)) {
    const [since] = parts.map(part => part.since).sort();
    const amount = sumKopecks(parts.map(part => part.work));
    if (since) found.set(id, {since, amount, parts, isPaidInPart: paidAhead(id) > 0});
  }
  for (const [id, {owner, unbilled}] of balances) {
    if (owner === undefined || unbilled <= 0 || !isActiveBrigadeObject(db, id)) continue;
    const work = workToReport(db, id);
    const amount = sumKopecks(work.map(record => record.amount));
    if (amount > 0) found.set(id, {since: work[0]!.date, amount, parts: []});
  }
  return found;
}

function toBill(
  {id, name}: BuildingObject,
  {amount, parts, isPaidInPart}: Unbilled,
  days: number,
): Claim {
  const done = isPaidInPart ? 'сделано и не оплачено' : 'сделано';
  return {
    amount,
    card: {
      kind: 'unbilled_work',
      key: `unbilled_work:${id}`,
      title: `«${name}»: ${done} на ${formatRub(amount)} без отчёта, ${days} дн.`,
      hint: whereToBill(parts),
      action: {label: 'Открыть объект', route: 'object', objectId: id},
    },
  };
}

/** Work of a sent report's days finds no place in the next one. */
function whereToBill(parts: readonly UnbilledPart[]): string {
  const isOne = parts.length <= 1;
  const named = parts.map(({report, work}) => {
    const bill = report ? `новую версию отчёта за ${formatPeriod(report)}` : 'новый отчёт';
    return isOne ? bill : `${bill} (${formatRub(work)})`;
  });
  return isOne && !parts[0]?.report
    ? 'Отправьте отчёт заказчику - до отправки это не долг.'
    : `Отправьте заказчику ${named.join(' и ')} - до отправки это не долг.`;
}

function toCollect(
  db: Database,
  {id, name}: BuildingObject,
  {debt, amount, days, hasPaid, billIds}: OverdueDebt,
): Claim {
  const isOwners = isBrigadeObject(db, id);
  const forgiven = isOwners ? null : perhapsForgiven(db, id, billIds);
  const since = hasPaid ? 'оплаты не было' : 'оплат ещё не было';
  const owed = `долг ${formatRub(debt)}${amount < debt ? `, из него за ${formatRub(amount)}` : ','}`;
  return {
    amount,
    card: {
      kind: 'customer_debt',
      key: `customer_debt:${id}`,
      title: `«${name}»: ${owed} ${since} ${days} дн.`,
      hint: isOwners
        ? 'Напомните заказчику: оплату отмечает он.'
        : ['Напомните заказчику или отметьте оплату, если она пришла.', forgiven?.advice]
            .filter(Boolean)
            .join(' '),
      action: forgiven?.action ?? {label: 'Открыть объект', route: 'object', objectId: id},
    },
  };
}

/** Of bills that were paid in round sums: who has let the rest go would be told of it each day. */
function perhapsForgiven(
  db: Database,
  objectId: string,
  billIds: readonly string[],
): {advice: string; action: InsightAction} | null {
  const payments = reportPayments(db, objectId);
  const [advice, ...others] = billIds.map(id => restNote(payments.get(id)!));
  const reportId = billIds[0]!;
  // A bill that needs a new version will have another rest.
  if (!advice || others.includes(null) || changedReports(db, objectId, reportId).length > 0) {
    return null;
  }
  return {advice, action: {label: 'Открыть отчёт', route: 'report', objectId, reportId}};
}

function forgottenReceipts(db: Database, now: Date, {evening_hour}: InsightsConfig): InsightCard[] {
  if (now.getHours() < evening_hour || !hadOutputWithoutReceipts(db, now)) return [];
  const isElsewhere = hasOtherDevice(db);
  return [
    {
      kind: 'today_no_receipts',
      key: 'today_no_receipts',
      title: `Сегодня была работа, а чеков ${isElsewhere ? 'здесь ' : ''}нет`,
      hint: isElsewhere
        ? 'Что-то докупал и не внёс на другом устройстве? Сфотографируйте чек - разберу потом.'
        : 'Что-то докупал? Сфотографируйте чек - разберу потом, в отчёт попадёт.',
      action: {label: 'Чек на потом', route: 'receipt_later'},
    },
  ];
}

/** Demolition, or laying what the customer has bought: done before, and never with material. */
function needsNone(db: Database, outputId: string, today: string): boolean {
  const {work_type_id} = objectWorks;
  const isLineOf = eq(outputItems.object_work_id, objectWorks.id);
  const works = db
    .select({work_type_id})
    .from(outputItems)
    .innerJoin(objectWorks, isLineOf)
    .where(and(eq(outputItems.output_id, outputId), isNull(outputItems.deleted_at)));
  const before = db
    .select({id: outputs.id})
    .from(objectWorks)
    .innerJoin(outputItems, isLineOf)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .where(
      and(inArray(work_type_id, works), lt(outputs.work_date, today), isNull(outputs.deleted_at)),
    )
    .all()
    .map(({id}) => id);
  const isBoughtFor = and(
    eq(purchases.object_id, outputs.object_id),
    eq(purchases.doc_date, outputs.work_date),
  );
  const bought = db
    .select({id: purchases.id})
    .from(outputs)
    .innerJoin(purchases, isBoughtFor)
    .where(and(isOneOf(outputs.id, before), isNull(purchases.deleted_at)))
    .limit(1)
    .all();
  return (
    before.length > 0 &&
    bought.length === 0 &&
    !hasLive(db, consumptionNorms, inArray(consumptionNorms.work_type_id, works)) &&
    !hasLive(db, writeoffs, isOneOf(writeoffs.output_id, before))
  );
}

/**
 * Whether work of today may have needed a purchase: not what a crew did, nor what has taken all its material from
 * stock, or never takes any. A receipt that was photographed and already dealt with counts as one.
 */
export function hadOutputWithoutReceipts(db: Database, now = new Date()): boolean {
  const today = toIsoDate(now);
  const dayBegan = startOfDay(today);
  const isReceipt = inArray(llmJobs.kind, RECEIPT_KINDS);
  if (
    hasLive(db, purchases, gte(purchases.created_at, dayBegan)) ||
    hasAny(db, llmJobs, and(isReceipt, gte(llmJobs.created_at, dayBegan)))
  ) {
    return false;
  }
  const own = db
    .select({id: outputs.id, note: outputs.note})
    .from(outputs)
    .where(and(eq(outputs.work_date, today), isNull(outputs.deleted_at)))
    .all()
    .flatMap(({id, note}) => (crewInNote(note) ? [] : id));
  return (
    own.some(
      id => !hasLive(db, writeoffs, eq(writeoffs.output_id, id)) && !needsNone(db, id, today),
    ) || overdrawnMaterials(db, inArray(writeoffs.output_id, own)).length > 0
  );
}
