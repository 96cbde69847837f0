import {and, between, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {llmJobs} from '#/db/schema/records';
import {teamPayouts} from '#/db/schema/team';
import type {Money} from '#/domain';
import {
  aboutSum,
  dayFrom,
  daysBeside,
  daysBetween,
  inPassing,
  isAboutSum,
  isWrongSite,
  kopecks,
  localDay,
  nearestKopeck,
  sitesLike,
  speaksOf,
  sumKopecks,
  withoutSum,
} from '#/domain';
import {openBills} from '#/ledger/bills/billing';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {crewNamed} from '#/ledger/crews/crew-named';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, jobContext, jobResult, listJobs, namedDay} from '#/ledger/jobs/jobs';
import type {ToldSum, VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import type {BuildingObject} from '#/ledger/objects/objects';
import {receivedByObject} from '#/ledger/money/cash';
import {isOfOneCustomer} from '#/ledger/money/paid-before';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {
  allSites,
  DENIES,
  deniesStranger,
  withShortNames,
  wrongPlaces,
} from '#/ledger/output/told-site';
import type {NamedGoods} from '#/recognition/matching';
import {areSameGoods, namesThing} from '#/recognition/matching';
import {isOfReturn, ReceiptResultSchema} from '#/server/formats/receipts';
import type {ToldMoney, VoiceConfirmDraft} from './draft';
import type {Entered} from './entered-money';
import {paymentsOf, spentOn, spentOrBought, wordsOf} from './entered-money';
import {isDoneSince} from './entered-since';
import {isMisplacedWhole, MISPLACED, misplacedPurchases} from './misplaced-purchase';
import {isUnknownPayer, siteOfMoney} from './other-object';

/** Who names the sum that was wrong may have seen that on the next payment only. */
const CORRECTED_WITHIN = 60;

/** What he has decided on the money that he told of. */
export type MoneyDraft = Pick<VoiceConfirmDraft, 'wentToEnter' | 'paidLater' | 'isPlaced'>;

/** A payment or a purchase that was told beside the work. */
export interface ToldEntry extends ToldSum {
  /** By which the draft knows that the user went to enter it. */
  key: string;
  entered?: Entered;
  /** On which its form opens. */
  date: string;
  /** Of the same sum, but perhaps another customer's, or for other goods. */
  like?: Entered;
  /** As much from the same customer, which he may tell of once more; or he has paid again. */
  last?: Entered;
  /** What he says that it was before. */
  corrects?: Entered;
  /** By his words, that is another's payment, or for another object. */
  isMisplaced: boolean;
  /** The purchase that was read already and is to be checked. */
  waiting?: Job;
  /** That, where it was read from just these words. */
  own?: Job;
  /** Whom it pays: only a payout lowers what is owed to a crew. */
  crew?: string;
  /** What the told total holds that is in the books already. */
  before?: Money;
}

interface Heard extends ToldSum, Pick<ToldEntry, 'before'> {
  /** The object that it is for. */
  meant: {id: string} | null;
}

/** What an expense was for, as its customer may read it on his bill: the sum stands in a field of its own. */
export function noteOf({words, sum, was_sum, is_expense, service}: ToldSum): string {
  if (!is_expense) return words;
  return service || (sum && !was_sum ? withoutSum(words, sum) : words);
}

/** With a sum one of the goods tells enough, without it each has to be there. */
function isSpentOn({words, sum, items = []}: ToldSum, goods: readonly NamedGoods[]): boolean {
  const names = goods.map(({name}) => name).join(' ');
  const named = words.split(/,|\sи\s/).map(part => namesThing(part, names));
  // Painters call plaster «ротбанд», and a plumber's «трубы» may be any.
  const known = items.map(line => goods.some(one => areSameGoods(line, one)));
  if (sum) return [...named, ...known].includes(true);
  return !(known.length > 0 ? known : named).includes(false);
}

/** «Труба была не Виктору, а Тамаре» is no purchase of its own. */
const isAmended = ({items = []}: Pick<ToldSum, 'items'>): boolean =>
  items.some(line => line.is_correction);

/** With a sum it may be new, unless just so much stands where he says that it was wrong. */
function asCorrection(
  db: Database,
  one: ToldSum,
  {day, objectId, toldAt}: {day: string; objectId: string; toldAt: string},
): ToldSum {
  const {words, sum, items, is_return} = one;
  if (!items || is_return || !isMisplacedWhole(words, items)) return one;
  const wrongly = () =>
    wrongPlaces(db, words, siteOfMoney(db, 'bought', one, {id: objectId})?.id ?? null);
  const isNew =
    sum &&
    misplacedPurchases(db, {wrongly: wrongly(), sum, toldAt}, namedDay(one.day, day)).length === 0;
  return isNew ? one : {...one, sum: null, was_sum: sum ?? null, items: [MISPLACED]};
}

/** Its receipt was photographed, or told by itself, and isn't booked yet. */
function waitingPurchase(
  db: Database,
  told: Heard,
  days: readonly string[],
  besides: readonly string[],
): Job | undefined {
  return listJobs(db, ['done']).find(job => {
    const isNear = days.some(day => [day, ...daysBeside(day)].includes(capturedOn(job)));
    const isRead = isNear && job.kind !== 'voice_output';
    const {data} = isRead ? ReceiptResultSchema.safeParse(jobResult(job)) : {};
    if (!data) return false;
    // Only a paper can be of the day before.
    const isTold = job.kind === 'voice_receipt';
    if (isTold && !days.includes(namedDay(data.doc_date, capturedOn(job)))) return false;
    if (data.transcript && besides.includes(data.transcript)) return false;
    // It was opened from there, with his words.
    const isSame = data.transcript === told.words;
    // What changes another purchase is none that he could tell of anew.
    if (told.is_return || isOfReturn(data) || [told, data].some(isAmended)) return isSame;
    // As much was told for another object. A paper may have been photographed on any.
    const place = !isSame && isTold && jobContext(job)?.object_id;
    if (place && place !== told.meant?.id) return false;
    if (!told.sum) return isSame || isSpentOn(told, data.items);
    const total = data.total ?? sumKopecks(data.items.map(({amount}) => amount));
    return isAboutSum(total, told.sum);
  });
}

/** It was opened from there, and isn't what he told by itself. */
const isReadFrom = (words: string, job: Job): boolean =>
  ReceiptResultSchema.safeParse(jobResult(job)).data?.transcript === words;

/** Whether the payment is for the object that he names, or comes from whom he names, else from the customer here. */
function isPaidBy(
  {words, site: called, meant}: Heard,
  sites: readonly BuildingObject[],
  object_id: string | null,
): boolean {
  const customer = (id: string | null) => sites.find(site => site.id === id)?.customer_name || id;
  if (called && meant) return meant.id === object_id;
  const payers = meant ? [meant] : sitesLike(inPassing(words), sites);
  return payers.some(({id}) => customer(id) === customer(object_id));
}

/** All objects, with the short names of their customers; to look for those takes a while, and few sums need them. */
type Known = () => readonly BuildingObject[];

/** «Не Марина дала, а Тимур», or «за дачу, а не за офис»: where it stands is wrong. */
const isPaidWrongly = (
  {words, payer, site: called}: ToldSum,
  known: Known,
  {object_id}: Pick<Entered, 'object_id'>,
): boolean =>
  DENIES.test(words) &&
  known().some(
    site => site.id === object_id && isWrongSite(words, {place: called, customer: payer}, site),
  );

/** Those of the sum that stand where he says that it was wrong, on whatever day. */
function paidWrongly(db: Database, told: ToldSum, known: Known, day: string): Entered[] {
  const {words, payer, site: called} = told;
  if (!DENIES.test(words)) return [];
  const paid = (days: number) => paymentsOf(db, {...told, day, days});
  const named = paid(CORRECTED_WITHIN).filter(found => isPaidWrongly(told, known, found));
  const right = called ?? payer;
  if (named.length > 0 || !right || !deniesStranger(words, known())) return named;
  const others = known().flatMap(site => (speaksOf(right, site) ? [] : site.id));
  const near = paid(DAYS_APART - 1).filter(({object_id}) => others.includes(object_id ?? ''));
  // Of several nobody knows which one is hers.
  return near.length === 1 ? near : [];
}

const isPayoutTo = (db: Database, crew: string, {id}: Entered): boolean =>
  hasAny(db, teamPayouts, and(eq(teamPayouts.cash_op_id, id), eq(teamPayouts.member_id, crew)));

/** The payments that he has told of since. */
function paidSince(db: Database, day: string): ToldSum[] {
  const {kind, created_at, result_json} = llmJobs;
  const isSince = between(created_at, day, dayFrom(day, CORRECTED_WITHIN));
  // To check an answer is what costs, and few tell of any.
  const isOfPayments = sql`json_array_length(${result_json}, '$.paid') > 0`;
  const jobs = db
    .select()
    .from(llmJobs)
    .where(and(eq(kind, 'voice_output'), isSince, isOfPayments))
    .all();
  return jobs.flatMap(job => VoiceOutputResultSchema.safeParse(jobResult(job)).data?.paid ?? []);
}

/** «Всё отдал», or «рассчитался за всё», but not «всё же отдал». */
const ALL = /(?<!\p{L})вс[её](?![\p{L}-]|\s(?:же|равно|ещё)(?!\p{L}))/iu;

/** «За зал», or one of the bills. */
const OF_PART = /(?<!\p{L})(?:за|по)\s(?!вс[её](?!\p{L}))|(?:сч|отч)[её]т(?!\p{L})/iu;

/** What the object's card shows, unless the customer owes on others, too. */
function wholeDebt(db: Database, payer: ToldSum['payer'], objectId: string): Money | null {
  const here = {object_id: objectId};
  const isHis = (site: BuildingObject) =>
    site.id === objectId ||
    isOfOneCustomer(db, {object_id: site.id}, here) ||
    speaksOf(payer ?? '', site);
  const his = allSites(db).flatMap(site => (isHis(site) ? site.id : []));
  const owing = [...openBills(db, his).values()].filter(bills => bills.length > 0);
  return owing.length === 1 ? getObjectFinance(db, objectId).debt : null;
}

/** Who has paid his bill has paid what was left of it; of several nobody knows which, unless he has paid all. */
export function billPaid(
  db: Database,
  {is_bill, words, payer}: ToldSum,
  objectId = '',
): Money | null {
  const [bill, ...others] = (is_bill && openBills(db, [objectId]).get(objectId)) || [];
  if (!bill) return null;
  if (others.length === 0) return bill.rest;
  const isAll = ALL.test(words) && ![OF_PART, DENIES].some(part => part.test(words));
  return isAll ? wholeDebt(db, payer, objectId) : null;
}

/** Of a total that a customer has paid only the rest was paid anew. */
function newlyPaid(db: Database, told: Heard, day?: string): Heard {
  const {is_total, is_expense, sum, meant} = told;
  const before =
    is_total && !is_expense && sum && meant && receivedByObject(db, [meant.id], day).get(meant.id);
  if (!before) return told;
  return {...told, sum: kopecks(Math.max(0, sum - before)), before};
}

export type ToldForm = ToldMoney | 'payout' | 'returned' | 'corrected' | 'amended';

/** In which it is entered, or put right. */
export function formOf(entry: ToldEntry, told: ToldMoney): ToldForm {
  const {is_return, was_sum, entered, corrects, crew} = entry;
  if (is_return) return 'returned';
  if (isAmended(entry)) return 'amended';
  // Entered as a new one, it would stand there twice.
  if (told === 'bought' && was_sum && !entered && !corrects) return 'corrected';
  const isPayout = corrects ? corrects.category === 'brigade_payout' : crew;
  if (isPayout) return 'payout';
  // Gloves are bought, too, but stand there as an expense.
  return corrects && !corrects.purchase_id ? 'paid' : told;
}

/** What was told of payments or purchases, without what was entered from here. */
export function toldMoney(
  db: Database,
  {
    items,
    work_date,
    site,
    sums_elsewhere = [],
    ...result
  }: Pick<VoiceOutputResult, 'items' | 'work_date' | 'site' | 'sums_elsewhere' | ToldMoney>,
  told: ToldMoney,
  {day, objectId, toldAt = ''}: {day: string; objectId: string; toldAt?: string},
  {wentToEnter = {}, paidLater = [], isPlaced}: MoneyDraft,
): ToldEntry[] {
  // An answer without the field leaves it open what was meant where no work was heard.
  const isOpen = told === 'paid' && items.length === 0;
  // What was put off may have come in parts since.
  const byWhen = ({words}: ToldSum) => (paidLater.includes(words) ? undefined : day);
  const sums: ToldSum[] = result[told] ?? (isOpen ? [{words: ''}] : []);
  // By now he has said which object he calls so.
  const heard = sums
    .map(one => (isPlaced && one.site === site ? {...one, site: null} : one))
    .map(one => (told === 'bought' ? asCorrection(db, one, {day, objectId, toldAt}) : one));
  // Whose money it is takes a while to find out.
  const placed = heard.map(one => ({...one, meant: siteOfMoney(db, told, one, {id: objectId})}));
  const said: Heard[] =
    told === 'paid' ? placed.map(one => newlyPaid(db, one, byWhen(one))) : placed;
  const taken = new Set<string>();
  const sites = said.length > 0 ? allSites(db) : [];
  let withShort: readonly BuildingObject[] | undefined;
  const known = () => (withShort ??= withShortNames(db, sites));
  // Round sums are paid day by day, and a paper can be of the day before.
  const sameDays = told === 'bought' ? 1 : 0;
  // Without a day of its own it may be of that of the work, unless it is for another object.
  const opensOn = (one: Heard): string => {
    const isApart = one.meant && one.meant.id !== objectId;
    return namedDay(one.day ?? (isApart ? null : work_date), day);
  };
  const daysOf = (one: Heard) => [...new Set([namedDay(one.day, day), opensOn(one)])];
  // As much was told for another object, and stands there.
  const isElsewhere = (one: ToldSum, found: Entered) =>
    found.object_id !== objectId &&
    sums_elsewhere.some(
      ({sum, object_id}) => object_id === found.object_id && isAboutSum(sum, one.sum ?? 0),
    );
  // Two coils for two customers cost the same.
  const besides = (one: ToldSum) => said.filter(({words}) => words !== one.words);
  const toldBesides = (one: ToldSum) => besides(one).map(({words}) => words);
  const isOfAnother = (one: ToldSum, found: Entered) =>
    toldBesides(one).some(words => words === wordsOf(db, found)) ||
    (found.note !== noteOf(one) && besides(one).some(other => found.note === noteOf(other)));
  const since = {from: dayFrom(day, 1), to: dayFrom(day, CORRECTED_WITHIN)};
  // Who gives as much again has paid twice.
  const isToldAnew = ({date, note}: Entered) =>
    date > day && paidSince(db, since.from).some(({words}) => note?.includes(words));
  // What he has spent has no payer, only whom it was for.
  const standWrongly = (one: ToldSum) => {
    const right = one.site ?? site;
    const meant = one.is_expense ? {...one, site: right, payer: right} : one;
    return told === 'paid' ? paidWrongly(db, meant, known, namedDay(one.day, day)) : [];
  };
  const find = (one: Heard, crew?: string, isWrong = false) => {
    const on = namedDay(one.day, day);
    const corrected = one.day ? DAYS_APART - 1 : CORRECTED_WITHIN;
    const days = isWrong ? corrected : one.sum === null ? 0 : sameDays;
    const apart = ({date}: Entered) => daysBetween(date, on);
    // Who corrects a sum may have gone on to another object.
    const isMisplaced = (found: Entered) =>
      Boolean((one.site || !isWrong) && found.object_id) && one.meant?.id !== found.object_id;
    const isSure = (found: Entered) => {
      if (crew) return isPayoutTo(db, crew, found);
      const isSpent = told === 'bought' || one.is_expense;
      return isSpent
        ? wordsOf(db, found) === one.words ||
            (!isMisplaced(found) && isSpentOn(one, spentOn(db, found)))
        : isPaidBy(one, sites, found.object_id) && (isWrong || !isToldAnew(found));
    };
    // Others pay the same round sum, and his own may not be in the books yet.
    const mayBeWrong = (found: Entered) =>
      told === 'bought' || (one.is_expense && apart(found) <= 1);
    const isOfOther = (found: Entered) => !isWrong && isForNewWork(one, found);
    const read = told === 'bought' ? spentOrBought : paymentsOf;
    const later = paidLater.includes(one.words) ? since : undefined;
    const near = daysOf(one).flatMap(at => read(db, {...one, day: at, days, later, isWrong}));
    const others = standWrongly(one);
    const isNamedWrong = ({id}: Entered) => others.some(other => other.id === id);
    const [first] = [...near, ...others]
      .filter(({id}) => !taken.has(id) && !taken.has(`${id} ${one.sum}`))
      .filter(found => !isElsewhere(one, found))
      .filter(found => !isOfAnother(one, found))
      .map(found => ({found, isSure: isSure(found)}))
      .filter(
        ({found, isSure}) =>
          isSure || isNamedWrong(found) || (isWrong ? mayBeWrong(found) : mayBeHis(one, found)),
      )
      .sort(
        (a, b) =>
          Number(b.isSure) - Number(a.isSure) ||
          Number(isOfOther(a.found)) - Number(isOfOther(b.found)) ||
          apart(a.found) - apart(b.found),
      );
    return first;
  };
  const isHis = (one: Heard, {id, object_id}: Entered) =>
    !taken.has(id) && isPaidBy(one, sites, object_id);
  const lastPaid = (one: Heard) =>
    told === 'paid' && !one.is_expense
      ? paymentsOf(db, {...one, day: namedDay(one.day, day), days: DAYS_APART - 1})
          .filter(found => isHis(one, found))
          .sort((a, b) => (a.date < b.date ? 1 : -1))[0]
      : undefined;
  /** Few remember to the ruble what it was, but the day. Of a payer whom nobody knows the old sum has to tell. */
  const misremembered = (one: Heard, wrong: Money) => {
    if (told !== 'paid' || one.is_expense) return undefined;
    const isAnySum = !isUnknownPayer(one, sites);
    const sought = {sum: wrong, day: namedDay(one.day, day), days: 0, isAnySum};
    const ofDay = paymentsOf(db, sought).filter(found => !isAnySum || isHis(one, found));
    return ofDay.length === 1 ? ofDay[0] : undefined;
  };
  /** «Не восемь, а семь дала», or «не Сергей, а Ольга», told later and entered first. */
  const correctedLater = (one: Heard) => {
    if (told !== 'paid' || !one.sum) return undefined;
    const object_id = one.meant?.id ?? null;
    const corrections = paidSince(db, day).filter(
      other =>
        other.words !== one.words &&
        (other.was_sum === one.sum ||
          (other.sum === one.sum && isPaidWrongly(other, known, {object_id}))),
    );
    if (corrections.length === 0) return undefined;
    const sought = {...one, day: namedDay(one.day, day), days: 1, isAnySum: true};
    return paymentsOf(db, sought).find(({note, amount}) =>
      corrections.some(
        other => note?.includes(other.words) || (note === noteOf(other) && amount === other.sum),
      ),
    );
  };
  // Two visits of a day may cost the same.
  const isForNewWork = ({sum, is_expense}: ToldSum, {created_at}: Entered) =>
    told === 'paid' &&
    !is_expense &&
    created_at < toldAt &&
    items.some(({is_further, amount, spoken_price, qty}) => {
      return is_further || sum === (amount || nearestKopeck((spoken_price ?? 0) * qty));
    });
  // What was entered the day before was bought again; a paper of that day may have come today.
  const isOfDay = (one: Heard, found: Entered) =>
    daysOf(one).includes(found.date) ||
    (localDay(found.created_at) >= day && [null, one.words].includes(wordsOf(db, found)));
  // Other customers pay the same round sums, but whom nobody knows may be the wife of one.
  const mayBeHis = ({payer, words}: ToldSum, {object_id}: Entered) => {
    const isKnown = sites.some(site => speaksOf(payer ?? '', site));
    const site = sites.find(({id}) => id === object_id);
    return !isKnown || !site?.customer_name || speaksOf(inPassing(`${words} ${payer}`), site);
  };
  return said.flatMap(({sum = null, was_sum: wrong = null, ...rest}, index) => {
    // «Клей был не за две четыреста, а за две триста»: the line is corrected, with its sum.
    const was_sum = isAmended(rest) ? null : wrong;
    const one = {...rest, sum};
    const key = `${told} ${index}`;
    const since = wentToEnter[key];
    const others = [...said.filter((_, i) => i !== index), ...sums_elsewhere].flatMap(
      other => other.sum ?? [],
    );
    const isOfOld = rest.is_return || isAmended(rest);
    const changesPurchase = isOfOld || (told === 'bought' && was_sum !== null);
    const crew = rest.is_expense ? crewNamed(db, rest.words)?.id : undefined;
    const went = {told, others, crew, changesPurchase};
    const isDone = since && isDoneSince(db, since, {...one, note: noteOf({...one, was_sum})}, went);
    if (isDone || (rest.before && sum === 0)) return [];
    const before = isOfOld ? undefined : find(one, crew);
    // «Не тринадцать пятьсот, а тринадцать четыреста» is about the same, and still to be put right.
    const isWrong = told === 'paid' && was_sum !== null && before?.found.amount !== sum;
    const isAgain = before?.isSure && isForNewWork(one, before.found);
    const isKnown = before?.isSure && !isWrong && !isAgain && isOfDay(rest, before.found);
    const entered = isKnown ? before.found : correctedLater(one);
    // Of a purchase that cost more, another sum may name another line.
    const isPart = entered?.purchase_id && sum && aboutSum(sum)[1] < entered.amount;
    if (entered) taken.add(isPart ? `${entered.id} ${sum}` : entered.id);
    const like = sum === null || entered || isAgain ? undefined : before?.found;
    const last = entered || like ? undefined : lastPaid(one);
    const corrects =
      !entered && was_sum !== null
        ? (find({...rest, sum: was_sum}, crew, true)?.found ?? misremembered(one, was_sum))
        : undefined;
    const isNew = told === 'bought' && !entered && (isOfOld || was_sum === null);
    const waiting = isNew ? waitingPurchase(db, one, daysOf(rest), toldBesides(rest)) : undefined;
    const own = waiting && isReadFrom(rest.words, waiting) ? waiting : undefined;
    const known = corrects ?? like;
    const isMisplaced =
      known !== undefined &&
      standWrongly({...rest, sum: known.amount}).some(({id}) => id === known.id);
    const found = {entered, like, last, corrects, isMisplaced, waiting, own, crew};
    const {meant: _, ...entry} = rest;
    return {...entry, ...found, sum, was_sum: wrong, key, date: opensOn(rest)};
  });
}
