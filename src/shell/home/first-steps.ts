/*
 * Decides which single step a new user is led to next, and on which object. Steps are tried in the
 * order of the list, and the first one neither dismissed nor done is taken. Whether a step is done
 * is read from the books each time, so only dismissals are stored. `nextGuideStep` then looks for
 * an object through `guidedObject`, fits the hint to that object, and for the first output prefers
 * what has already been dictated.
 */
import {and, desc, eq, isNotNull, isNull, max} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {jsonList} from '#/db/json-list';
import {cashOps, objects, outputs, purchases} from '#/db/schema/ledger';
import {llmJobs, reports} from '#/db/schema/records';
import {getSetting, setJsonSetting} from '#/db/settings';
import {draftTitle} from '#/entry/drafts/draft-texts';
import {isBrigadeObject} from '#/ledger/crews/links';
import {IS_RECEIPT} from '#/ledger/jobs/jobs';
import type {ObjectBalance} from '#/ledger/money/home-money';
import {objectBalances, waitsForBill} from '#/ledger/money/home-money';
import {listObjects} from '#/ledger/objects/objects';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {outputDraftPool} from '#/ledger/output/draft-pool';

/** What a new user does first, in this order. */
const STEPS = [
  {
    key: 'object',
    title: 'Заведите первый объект',
    hint: 'Объект получит ваш прайс - на нём копятся выработка, материал и деньги.',
    isDone: (db: Database) => hasLive(db, objects),
  },
  {
    key: 'output',
    title: 'Надиктуйте первую выработку',
    hint: '«Проложил сто метров кабеля, поставил десять розеток» - разберу и посчитаю по прайсу объекта.',
    isDone: (db: Database) => hasLive(db, outputs),
  },
  {
    key: 'purchase',
    title: 'Сфотографируйте чек с закупки',
    hint: 'Материал встанет на склад со средней ценой - маржа будет честной.',
    // Home names a receipt that waits to be posted by itself.
    isDone: (db: Database) => hasLive(db, purchases) || hasLive(db, llmJobs, IS_RECEIPT),
  },
  {
    key: 'report',
    title: 'Отправьте первый отчёт заказчику',
    hint: 'PDF или ссылка за период - заказчик видит работы и материал, вы - кто сколько должен.',
    // A draft does not count: the step ends with a report that has a time of sending.
    isDone: (db: Database) => hasLive(db, reports, isNotNull(reports.sent_at)),
  },
  {
    key: 'payment',
    title: 'Запишите оплату от заказчика',
    hint: 'Пришли деньги - отметьте: долг и аванс на объекте посчитаются сами.',
    isDone: (db: Database) => hasLive(db, cashOps, eq(cashOps.category, 'customer_payment')),
  },
] as const;

/**
 * Taken from the list itself, so a new step widens the type without a second edit.
 */
type StepKey = (typeof STEPS)[number]['key'];

/** On an object that a crew's member works on for its owner. */
const OWNERS_HINTS: Partial<Record<StepKey, string>> = {
  purchase: 'Материал встанет на объект, и заказчик увидит закупку у себя.',
  report:
    'Соберите работу за период и нажмите «Отправить заказчику»: долг появится, когда он примет отчёт.',
};

/** The first work, told already: to tell it again would enter it twice. */
type BegunOutput = OutputDraftEntry | 'unread';

export interface GuideStep {
  key: StepKey;
  title: string;
  hint: string;
  /** The object on which to take the step; null for the step that makes one. */
  objectId: string | null;
  /**
   * Set on the output step alone: a draft that can be opened, or 'unread' while there is a
   * recording but no draft.
   */
  begun?: BegunOutput;
}

/**
 * Holds a JSON list of step keys; renaming a key in the list of steps would bring its dismissed
 * step back.
 */
const DISMISSED = 'guide_dismissed';

export function nextGuideStep(
  db: Database,
  balances: ReadonlyMap<string, ObjectBalance> = objectBalances(db),
): GuideStep | null {
  const dismissed = jsonList(getSetting(db, DISMISSED));
  // The dismissal is tested first, which spares a dismissed step its query.
  const next = STEPS.find(step => !dismissed.includes(step.key) && !step.isDone(db));
  if (!next) return null;
  const objectId = next.key === 'object' ? null : guidedObject(db, next.key, balances);
  // A step without an object ends the guide for now; later steps are not tried in its place.
  if (next.key !== 'object' && objectId === null) return null;
  const isOwners = isBrigadeObject(db, objectId);
  // There the owner does it, and entered twice the money would count twice.
  if (next.key === 'payment' && isOwners) return null;
  const {key, title} = next;
  // Steps without wording of their own for an owner's object fall back to the general hint.
  const hint = (isOwners && OWNERS_HINTS[key]) || next.hint;
  const begun = key === 'output' ? begunOutput(db) : null;
  // What was begun brings its own title and hint, which replace those of the step.
  return begun ? {key, objectId, ...begun} : {key, title, hint, objectId};
}

function begunOutput(db: Database): Pick<GuideStep, 'title' | 'hint' | 'begun'> | null {
  // Only the first draft of the pool is offered; the step is done as soon as one output is booked.
  const [begun] = outputDraftPool(db);
  if (begun) {
    const hint = `${draftTitle(begun)}. Проверьте и проведите - тогда она попадёт в учёт.`;
    return {title: 'Проведите первую выработку', hint, begun};
  }
  // Reached when the pool is empty, so a live voice job here means a recording that has given no
  // draft.
  if (!hasLive(db, llmJobs, eq(llmJobs.kind, 'voice_output'))) return null;
  const hint = 'Запись ещё не разобрана. Она сохранена - диктовать ещё раз не нужно.';
  return {title: 'Первая выработка надиктована', hint, begun: 'unread'};
}

/**
 * Whose bill the payment is for, or whose work was last done and isn't paid yet; else where the user last worked, or
 * the newest object that is open.
 */
function guidedObject(
  db: Database,
  step: StepKey,
  balances: ReadonlyMap<string, ObjectBalance>,
): string | null {
  // Without a sent report, for example when that step was dismissed, a payment is led to the
  // object last worked on.
  const billed = step === 'payment' && lastBilledObject(db);
  if (billed) return billed;
  // One row for each object, the latest work date first: with work on 10 March at one and on 11
  // March at another, the second leads.
  const worked = db
    .select({id: outputs.object_id})
    .from(outputs)
    .where(isNull(outputs.deleted_at))
    .groupBy(outputs.object_id)
    .orderBy(desc(max(outputs.work_date)))
    .all();
  if (worked.length === 0) return listObjects(db)[0]?.id ?? null;
  // An object without a balance is not due. One that has an owner counts as due whatever its
  // balance says.
  const isDue = (balance?: ObjectBalance) => balance && (balance.owner || waitsForBill(balance));
  // Only the report step looks for an object that is due; other steps take the first. If none is
  // due the result is null, and the guide stays silent.
  return worked.find(({id}) => step !== 'report' || isDue(balances.get(id)))?.id ?? null;
}

/**
 * Looks at the time of sending, not at the period billed, so a late bill for an old month comes
 * first.
 */
function lastBilledObject(db: Database): string | null {
  const billed = db
    .select({objectId: reports.object_id})
    .from(reports)
    .where(and(isNull(reports.deleted_at), isNotNull(reports.sent_at)))
    .orderBy(desc(reports.sent_at))
    .limit(1)
    .get();
  return billed?.objectId ?? null;
}

export function dismissGuideStep(db: Database, key: StepKey, deps: ServiceDeps): void {
  // Entries that are not strings are dropped on the way. A key dismissed twice is stored twice,
  // which changes nothing, as the list is only searched for it.
  const dismissed = jsonList(getSetting(db, DISMISSED)).filter(step => typeof step === 'string');
  setJsonSetting(db, DISMISSED, [...dismissed, key], deps);
}
