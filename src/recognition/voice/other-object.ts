import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Said, Site} from '#/domain';
import {
  asSaid,
  capitalized,
  inPassing,
  isForWarehouse,
  kopecksToInput,
  nameScore,
  orCustomers,
  siteMeant,
  siteOf,
  sitesCalled,
  sitesLike,
  speaksOf,
  spentInPassing,
} from '#/domain';
import {openBills} from '#/ledger/bills/billing';
import {isBrigadeObject} from '#/ledger/crews/links';
import {liveJob, redirectJob} from '#/ledger/jobs/jobs';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import {listCashOps} from '#/ledger/money/cash';
import {unsettledObjects} from '#/ledger/money/unsettled';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjects} from '#/ledger/objects/objects';
import {allSites, isFlat, isStranger, siteOfTelling, siteTold} from '#/ledger/output/told-site';
import {
  addKnownWorkToObject,
  listObjectPrice,
  missingObjectWorks,
  objectWorksByIds,
} from '#/ledger/prices/object-price-list';
import {cardMeant} from '#/recognition/matching';
import type {Dictation} from './dictation';
import {storeDraft} from './dictation';
import {pricedWorks} from './what-is-meant';
import type {ToldMoney, VoiceConfirmDraft, VoiceWorkLine} from './draft';
import {withUsual} from './followed-writeoffs';

/**
 * Takes a dictated day to another object, with all that was corrected. Its works go on by the price list of that
 * one, but for a price that somebody has typed; what the list lacks is to be chosen there.
 */
export function moveDictation(
  db: Database,
  {job, result}: Dictation,
  draft: VoiceConfirmDraft,
  objectId: string,
  deps: ServiceDeps,
): void {
  // Back on the object of the recording, a work that another one lacked is known again.
  const chosen = ({key, work_match}: VoiceWorkLine) =>
    work_match ?? result.items[key]?.work_match ?? '';
  const before = new Map(
    objectWorksByIds(db, draft.items.map(chosen)).map(line => [line.object_work_id, line]),
  );
  const names = draft.items.map(line => before.get(chosen(line))?.name ?? line.said);
  const told = draft.items.map((line, i) => ({work_name: names[i]!, work_match: chosen(line)}));
  listToldWorks(db, objectId, told, deps);
  const workThere = worksThere(db, objectId);
  const items = draft.items.map((line, i) => {
    const old = before.get(chosen(line));
    const work = workThere(old?.work_type_id, names[i]!);
    const isListed = !old || line.price === kopecksToInput(old.price);
    return {
      ...line,
      work_match: work?.object_work_id ?? null,
      price: work && isListed ? kopecksToInput(work.price) : line.price,
      listed: work ? kopecksToInput(work.price) : undefined,
    };
  });
  const worked = draft.items.map(line => ({...line, work_match: chosen(line) || null}));
  const writeoffs = withUsual(db, objectId, {...draft, items: worked});
  db.transaction(tx => {
    if (!liveJob(tx, job.id)) return;
    redirectJob(tx, job.id, objectId);
    storeDraft(tx, job.id, {...draft, items, writeoffs, isPlaced: true}, deps);
  });
}

/** What a work of another object is in the price list of this one: of the same kind, or called so. */
export function worksThere(db: Database, objectId: string) {
  const there = listObjectPrice(db, objectId).map(line => ({...line, id: line.object_work_id}));
  return (type: string | undefined, name: string) =>
    there.find(({work_type_id}) => work_type_id === type) ?? cardMeant(null, name, there);
}

/** Puts told works on the object that only the default price list has by these names, or another object. */
export function listToldWorks(
  db: Database,
  objectId: string,
  told: readonly {work_name: string; work_match: string | null}[],
  deps: ServiceDeps,
): void {
  if (isBrigadeObject(db, objectId)) return;
  const missing = missingObjectWorks(db, objectId).flatMap(({work_type_id: id, ...work}) =>
    work.price > 0 ? {...work, id} : [],
  );
  const works = [...pricedWorks(db, objectId), ...missing];
  const listed = objectWorksByIds(
    db,
    told.flatMap(({work_match}) => work_match ?? []),
  );
  const typeOf = new Map(listed.map(line => [line.object_work_id, line.work_type_id]));
  const meant = new Set(
    told.map(({work_name, work_match}) => {
      return cardMeant(null, work_name, works)?.id ?? typeOf.get(work_match ?? '');
    }),
  );
  for (const {id, price} of missing) {
    if (meant.has(id)) addKnownWorkToObject(db, objectId, id, price, deps);
  }
}

/** Who has paid for all of a finished one pays for another, unless it is called by the customer alone. */
function payingSites(db: Database, chosen: {id: string}): BuildingObject[] {
  const unsettled = unsettledObjects(db);
  const isOpen = ({id, status}: Site) => status === 'active' || unsettled.includes(id);
  return orCustomers(allSites(db), chosen, isOpen);
}

/** «На Кирова 5 у Сергея» without whose it is. */
const placeTold = (said: Said): string =>
  asSaid(said ?? '')
    .replace(/^у (?:\p{Ll}+ )?\p{Lu}[\p{L} ]*? (?=(?:на|во?) [\p{Lu}\d])/u, '')
    .replace(/,? у (?:\p{Ll}+ )?\p{Lu}.*/u, '');

/** What a new object may be called: «на Кирова 5» names it, and «на Лесной» doesn't. */
export function nameTold(said: Said): string {
  const address = placeTold(said).replace(
    /^(?:[Нн]а|[Вв]о?) (?=(?:\d+ (?:лет )?)?\p{Lu}.*\d)/u,
    '',
  );
  if (/^(?:на|во?|у|к|для|за)\s/i.test(address)) return '';
  // «На Садовой 3» is «Садовая 3».
  return address.replace(/(?<=\p{L}{2})ой(?!\p{L})/gu, 'ая');
}

/** «У Наили», «у Андрея Петровича»: the endings of names behind «у», and those that they have alone. */
const ALONE = [
  [/([гкхжчшщ])и$/, '$1а'],
  [/ы$|ой$/, 'а'],
  [/авла$/, 'авел'],
  [/и$/, 'я'],
  [/([аеи])я$/, '$1й'],
  [/я$/, 'ь'],
  [/а$/, ''],
] as const;

/** Whose a new object may be: «у Оли (Ольги)» is Ольга's. */
export function customerTold(said: Said): string {
  const [, short = '', full = short] =
    /(?<!\p{L})[Уу] (?:\p{Ll}+ )?(\p{Lu}\p{L}+(?: \p{Lu}\p{L}+)*)(?: \((\p{Lu}[\p{L} ]+)\))?/u.exec(
      said ?? '',
    ) ?? [];
  return full
    .split(' ')
    .map(word => {
      const [ending, alone] = ALONE.find(([ending]) => ending.test(word)) ?? [/$/, ''];
      return word.replace(ending, alone);
    })
    .join(' ');
}

/** Models take «заказчик отдал» for a name, too. */
const NO_NAME = /^(заказчи|хозя|клиент)/i;

export const isUnknownPayer = ({payer}: ToldSum, sites: readonly BuildingObject[]): boolean =>
  Boolean(payer) && !NO_NAME.test(payer!) && sitesLike(payer, sites).length === 0;

/** Told beside a customer, it stays in the name: the next day he says it alone. */
const STREET = /^([Нн]а|[Вв]о?) (\p{Lu}[\p{L} -]*)$/u;

/** «На даче» is what he will say the next time, too; a floor, a flat's number and «у заказчика» may be anybody's. */
function placeAsSaid(site: Said): string {
  const place = placeTold(site);
  const isAnybodys = /\d|,|\sи\s|(?<!\p{L})(?:объект|этаж)/iu.test(place);
  return isAnybodys || NO_NAME.test(place.replace(/^у\s/i, '')) ? '' : capitalized(place);
}

/** What a new object may be called, and whose it may be: his who has paid, if nobody else is named. */
export function newObjectTold(site: Said, payer?: Said): {name: string; customer: string} {
  const [, full = payer ?? ''] = /\((.+)\)/.exec(payer ?? '') ?? [];
  const customer = customerTold(site) || (NO_NAME.test(full) ? '' : full);
  const [, at, street] = STREET.exec(placeTold(site)) ?? [];
  const his = customer && street ? `${customer} ${at!.toLowerCase()} ${street}` : customer;
  return {name: nameTold(site) || his || placeAsSaid(site), customer};
}

/** Of the objects of who has paid, those that his words name, or whose bill it was. */
function sitesOfPayer(
  db: Database,
  {payer, is_bill}: ToldSum,
  paidFor: string,
  sites: readonly BuildingObject[],
): BuildingObject[] {
  // «Не Наталья, а Оля» names two, and only one has paid.
  const his = sitesLike(payer, sites);
  const flats = /квартир/i.test(paidFor)
    ? his.filter(({name, address}) => isFlat(`${name} ${address}`))
    : [];
  const called = flats.length > 0 ? flats : sitesLike(paidFor, his);
  const likely = called.length > 0 ? called : his;
  if (!is_bill || likely.length < 2) return likely;
  const bills = openBills(
    db,
    likely.map(({id}) => id),
  );
  const billed = likely.filter(({id}) => bills.get(id)?.length);
  return billed.length > 0 ? billed : likely;
}

/** Null for a payment by who has several objects, or none that is known. */
function siteOfPayment(
  db: Database,
  sum: ToldSum,
  paidFor: string,
  here: {id: string},
): {id: string} | null {
  const {words, payer, site: named} = sum;
  const all = allSites(db);
  // The payer tells whose it is only while the place leaves that open: «Лена отдала и за соседку».
  const isNamed = isStranger(db, named, here, all) || sitesCalled(named, all).length === 1;
  if (isNamed) return siteTold(db, named, here, all);
  const sites = payingSites(db, here);
  const [his, ...others] = sitesOfPayer(db, sum, paidFor, sites);
  if (his)
    return [his, ...others].find(({id}) => id === here.id) ?? (others.length > 0 ? null : his);
  const site = siteOf(paidFor, here, sites);
  const customer = sites.find(({id}) => id === site?.id)?.customer_name;
  const names = words.replaceAll(/\d+/g, '');
  const isKnown = sites.some(one => speaksOf(names, {...one, name: '', address: null}));
  if (!payer || NO_NAME.test(payer) || isKnown || !customer) return site;
  // An advance can come before its object is entered, unless he has paid here before.
  const hasPaid = listCashOps(db, {objectId: site?.id}).some(
    ({category, note}) => category === 'customer_payment' && nameScore(payer, note ?? '') > 0,
  );
  return hasPaid ? site : null;
}

/**
 * Where money that was told in passing is entered; null for the warehouse, and while nobody knows whom he has named. What
 * the user has spent stays here unless he clearly names another object: «Сергею за доставку» is no customer of years ago.
 */
export function siteOfMoney(
  db: Database,
  told: ToldMoney,
  sum: ToldSum,
  here: {id: string},
): {id: string} | null {
  const {site, words} = sum;
  if (told === 'paid' && !sum.is_expense) {
    return siteOfPayment(db, sum, site ?? inPassing(words), here);
  }
  const spentOn = site ?? spentInPassing(words);
  if (told === 'bought' && isForWarehouse(spentOn)) return null;
  if (site) return siteTold(db, site, here);
  // Who settles up on a finished one gives money back there.
  const sites = /верну/i.test(words) ? payingSites(db, here) : listObjects(db);
  return siteMeant(spentOn, here, sites) ?? (sum.is_for_none ? null : here);
}

/** Among work of several objects, of which each was named: clips for the warehouse, and petrol. */
export function isForNone(db: Database, told: ToldMoney, sum: ToldSum): boolean {
  const isSpent = told === 'bought' || sum.is_expense;
  const isOfOld = sum.is_return || sum.was_sum || sum.items?.some(line => line.is_correction);
  if (!isSpent || isOfOld || sum.site) return false;
  return siteOfMoney(db, told, {...sum, is_for_none: true}, {id: ''}) === null;
}

/**
 * The object on which the form of told money opens, or how he has called one that nobody knows. What was told with the
 * work of such a customer is his, and not the chosen one's.
 */
export function placeOfMoney(
  db: Database,
  dictation: Pick<Dictation, 'object' | 'unknownSite' | 'result'>,
  draft: Pick<VoiceConfirmDraft, 'isPlaced'>,
  told: ToldMoney,
  sum: ToldSum,
): {objectId?: string; site?: Said} {
  const {object, result} = dictation;
  const meant = siteOfTelling(db, dictation, draft);
  const site = siteOfMoney(db, told, sum, meant ?? object);
  if (site && (meant || site !== object)) return {objectId: site.id};
  const isOfNone = !site && (told === 'bought' || sum.is_for_none);
  return {site: sum.site ?? (meant || isOfNone ? null : result.site)};
}
