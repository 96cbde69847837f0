import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Quantity} from '#/domain';
import {
  daysSince,
  isAboutSame,
  kopecksToInput,
  localNoon,
  nearestKopeck,
  roundQty,
  siteMeant,
  sitesCalled,
  totalQty,
} from '#/domain';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {isBrigadeObject} from '#/ledger/crews/links';
import {recordOrigins} from '#/ledger/crews/origins';
import {capturedOn, discardJob, listJobs, liveJob} from '#/ledger/jobs/jobs';
import {leftToEnter} from '#/ledger/output/draft-pool';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {getObject, listObjects} from '#/ledger/objects/objects';
import {getOutputForEdit, splitOutput} from '#/ledger/output/output-edits';
import type {OutputMaterial} from '#/ledger/output/outputs';
import {getOutputDetails, qtyByMaterial} from '#/ledger/output/outputs';
import {isOtherRoom} from '#/ledger/output/same-room';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {listObjectPrices} from '#/ledger/prices/object-price-list';
import {carriedSoFar} from '#/ledger/stock/given-material';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {Dictation, ToldLine, ToldSoFar} from './dictation';
import {
  cardOf,
  correctedQty,
  isCorrected,
  isInPacks,
  LAST_BILLS,
  openDictation,
  storeDraft,
  toldSoFar,
} from './dictation';
import type {RightPlace, VoiceWriteoffLine} from './draft';
import {changedWork, included, isByNorm, isDoneElsewhere, isWholeRecord} from './draft';
import {withWorks, withWriteoff} from './followed-writeoffs';
import {allSites} from './other-object';
import {shareMaterial, toldAlong} from './shared-material';
import {priceAtToldSum} from './told-for-all';
import type {ToldEntry} from './told-money';
import {toldDay, toldMoney} from './told-money';

/** What a correction may speak of, and what is to be there. */
export interface ToldBefore extends ToldSoFar {
  is: Pick<ToldSoFar, 'qty' | 'price' | 'room' | 'day' | 'object_id' | 'object'>;
  /** Where it isn't the one that he was heard with. */
  work?: PriceLine;
  /** It has the figure that he says was wrong. */
  hasFigure: boolean;
  /** How much speaks for it. */
  likelihood: number;
}

const MOST_OFFERED = 4;

const isCorrection = (item: {is_correction?: boolean}) => item.is_correction === true;

/** The first of those that are as near. */
const nearest = (qty: Quantity, figures: readonly Quantity[]): Quantity =>
  figures.reduce((best, one) => (Math.abs(one - qty) < Math.abs(best - qty) ? one : best));

type Room = string | null | undefined;

const isSameRoom = (one: Room, other: Room): boolean =>
  Boolean(one) === Boolean(other) && !isOtherRoom(one, other);

/** Each once, however many works it has. */
const recordsIn = (room: Room, told: readonly ToldSoFar[]) =>
  told.filter(
    (one, at) =>
      (!room || isSameRoom(one.room, room)) && told.findIndex(({id}) => id === one.id) === at,
  );

/** What a correction says, whichever record it speaks of. */
function saidIn(db: Database, dictation: Dictation, line: ToldLine) {
  const {object, result, start, isCrewObject} = dictation;
  const {room: wrongRoom = null, day: wrongDay = null, wrong} = line.corrects ?? {};
  const isUncounted = isInPacks(db, line);
  const was = isUncounted ? null : (line.corrects?.was ?? null);
  const {spoken = null, room = result.room} = line;
  const isPrice = spoken !== null;
  const isWhole = isWholeRecord(line);
  const isAlone = result.items.every(isCorrection);
  const [called, ...others] = sitesCalled(result.site, allSites(db));
  const site = others.length === 0 ? called : undefined;
  // «Вчера было не на даче, а у Ольги»: where it belongs says nothing of where it stands.
  const isOnlySite =
    was === null && correctedQty(line) === 0 && !isPrice && Boolean(result.site) && isAlone;
  return {
    was,
    isTotal: line.isTotal === true,
    isMaterial: 'material_id' in line,
    /** «Полтора было не 35, а 25», of two cables that were laid as one work. */
    used: start.writeoffs
      .filter(other => was && other.corrects?.was === was && other.qty === line.qty)
      .flatMap(other => toldSoFar(db, dictation, other)),
    qty: isWhole || isUncounted ? 0 : correctedQty(line),
    spoken,
    inBooks: {
      room: wrongRoom ?? room,
      day: wrongDay ?? result.work_date,
      site: site ?? object,
      // Each object has its own prices.
      isOnlyThere: isPrice && others.length === 0,
      isSiteNamed: site !== undefined,
    },
    right: {
      room,
      day: wrongDay && result.work_date,
      // Material goes where its work does.
      site: isPrice || 'material_id' in line ? undefined : site,
      price: isCrewObject ? null : spoken,
      /** For all of it, and not for one. */
      isSum: Boolean(line.spokenSum) && correctedQty(line) === 0,
    },
    // «Были на котельной, а не на даче» names no volume, and takes none away.
    isQtyRight: isWhole || isUncounted || isPrice || Boolean(wrongDay || wrong) || isOnlySite,
    isOnlySite,
    isRoomWrong: Boolean(wrongRoom),
    // The room of today's work says nothing of yesterday's.
    isRoomMeant: Boolean(line.work_match) && !isPrice && (Boolean(line.room) || isAlone),
  };
}

type Said = ReturnType<typeof saidIn>;

const latest = ({day, told_at}: ToldSoFar) => day + told_at;

/** «Вчера было не 26, а 28», of 14 and 12 that were told one by one: one of them has two more. */
function rightQty(one: ToldSoFar, told: readonly ToldSoFar[], said: Said) {
  const {was, qty, spoken, isTotal, isMaterial, inBooks} = said;
  const there = told.filter(other => other.object_id === one.object_id && other.card === one.card);
  const ofDay = there.filter(other => other.day === one.day);
  // A room may have taken several days, of which he names none.
  const isOfDays = isTotal || (inBooks.room && one.room && !inBooks.day);
  const isOfRoom = ({room}: ToldSoFar) =>
    isTotal ? !isOtherRoom(room, one.room) : isSameRoom(room, one.room);
  const ofDays = (isOfDays ? there : ofDay).filter(isOfRoom);
  const used = said.used.filter(({id}) => id === one.id).map(other => [other]);
  const all = isTotal ? there : ofDay;
  const sums = [...used, [one], ofDay.filter(isOfRoom), ofDays, all].map(totalQty);
  // «В двести десятом плитка была по две двести»: what he names besides, the price is right for.
  const stood = was ?? (spoken === null ? null : qty);
  const hasFigure = stood !== null && sums.includes(stood);
  // Who doesn't name the old figure is rarely far from it, and no sum of other rooms is that of the one he names.
  const mayBe = hasFigure || !inBooks.room ? sums : sums.slice(0, -1);
  // «Выключателей не четыре», of ten sockets and switches that were told as one work: only he knows the rest.
  const isPart =
    was !== null && !isMaterial && sums.every(sum => was < sum && !isAboutSame(was, sum));
  const more = isPart ? 0 : qty - nearest(was ?? qty, mayBe);
  const hasAsMuch = (other: ToldSoFar) => other.qty + more > 0;
  return {
    hasFigure,
    isPart,
    right: roundQty(one.qty + more),
    // What the total has more belongs to the last day, and what it has less to the last that had as much.
    isLast:
      isTotal &&
      hasAsMuch(one) &&
      ofDays.filter(hasAsMuch).every(other => latest(other) <= latest(one)),
  };
}

/** What is to be there if he means this one, and how much speaks for that. */
function asSaid(one: ToldSoFar, told: readonly ToldSoFar[], said: Said) {
  const {was, spoken, inBooks, right} = said;
  const figure = rightQty(one, told, said);
  const isSame = said.qty === 0 ? was === null : figure.right === one.qty && !figure.isPart;
  const isOtherRoomRight = Boolean(right.room) && !isSameRoom(one.room, right.room);
  // Where no figure is wrong, the room was. Where that is right, too, none of it was done.
  const isMoved = isOtherRoomRight && (said.isRoomWrong || (isSame && said.isRoomMeant));
  const isElsewhere = one.object_id !== inBooks.site.id;
  const isOfDay = !inBooks.day || one.day === inBooks.day;
  const isDone = said.isQtyRight || isMoved || isElsewhere || !isOfDay;
  const known = figure.right >= 0 ? figure.right : one.qty;
  const price = right.price && right.isSum ? nearestKopeck(right.price / one.qty) : right.price;
  const fitting = [
    !isElsewhere && !said.isOnlySite,
    Boolean(inBooks.room) && isSameRoom(one.room, inBooks.room),
    one.day === inBooks.day,
    figure.isLast,
    spoken !== null && one.price !== spoken,
  ].filter(Boolean).length;
  return {
    is: {
      qty: said.qty > 0 ? known : isDone ? one.qty : 0,
      price: price ?? one.price,
      room: (isMoved && right.room) || one.room,
      day: right.day || one.day,
      object_id: right.site?.id ?? one.object_id,
      object: right.site?.name ?? one.object,
    },
    hasFigure: figure.hasFigure,
    likelihood: (figure.hasFigure ? 10 : 0) + fitting,
  };
}

/**
 * All that a correction of the work or the material may speak of, the likeliest first: what has the figure that he
 * says was wrong, then what is of the object, the room and the day that he names. The first is `clear` where no other
 * is as likely.
 */
export function toldBefore(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
): {known: ToldBefore[]; clear?: ToldBefore} {
  const lately = toldWithin(db, dictation, line);
  const {clear} = lately;
  // Plaster dries for weeks: a room that was measured anew has older works, too.
  const isRoom = clear?.work && clear.hasFigure && (line.room ?? dictation.result.room);
  return clear && !isRoom ? lately : toldWithin(db, dictation, line, LAST_BILLS);
}

function toldWithin(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
  days?: number,
): {known: ToldBefore[]; clear?: ToldBefore} {
  const said = saidIn(db, dictation, line);
  const {inBooks, spoken} = said;
  const told = toldSoFar(db, dictation, line, days).filter(
    ({object_id}) => !inBooks.isOnlyThere || object_id === inBooks.site.id,
  );
  // Another room may have used as much as was wrong in this one.
  const ofRoom = told.filter(
    one => said.isMaterial && line.room && isSameRoom(one.room, inBooks.room),
  );
  const meant = ofRoom.length > 0 ? ofRoom : told;
  const all = isWholeRecord(line) ? recordsIn(line.corrects?.room, told) : meant;
  const own: ToldBefore[] = all.map(one => ({...one, ...asSaid(one, all, said)}));
  const isFit = ({hasFigure}: ToldBefore) => hasFigure || said.was === null;
  const others = own.some(isFit) ? [] : ofOtherWork(db, dictation, line, said, days);
  // What stands on its right object by now comes after what is still to go there.
  const order = (one: ToldBefore) => [one.object_id !== one.is.object_id, latest(one)].join();
  const known = [...own, ...others].sort(
    (a, b) => b.likelihood - a.likelihood || (order(a) < order(b) ? 1 : -1),
  );
  const [first, second] = known;
  // A price for which only the object speaks may be that of all its work.
  const isNamed = first && first.likelihood > (spoken === null ? 0 : 2);
  // Another customer may have the same figure for another work.
  const isHeard =
    own.includes(first!) || (own.length === 0 && first?.object_id === inBooks.site.id);
  const isClear =
    first && isFit(first) && isNamed && isHeard && first.likelihood !== second?.likelihood;
  const offered = known.slice(0, MOST_OFFERED).map(one => {
    const {is, qty, price, waiting} = one;
    const isPriceOpen = !waiting && is.price === price && is.qty !== qty && is.qty > 0;
    const agreed = isPriceOpen ? priceAtToldSum(db, one, is.qty) : null;
    return agreed ? {...one, is: {...is, price: agreed}} : one;
  });
  return {known: offered, clear: isClear ? offered[0] : undefined};
}

/** Who names the old figure may leave out the work, or be heard with a wrong one; «в ванной было шесть» names its room. */
function ofOtherWork(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
  said: Said,
  days?: number,
): ToldBefore[] {
  const {room, site, isOnlyThere, isSiteNamed} = said.inBooks;
  const isOfRoom = said.was === null;
  const isKnown = line.work_match === undefined || line.corrects?.wrong;
  if (isKnown || (isOfRoom && (line.work_match || !room))) return [];
  // Who doesn't name it may have chosen the neighbour's flat.
  const others = isOfRoom || isOnlyThere || isSiteNamed ? [] : listObjects(db);
  const prices = listObjectPrices(
    db,
    [site, ...others].map(({id}) => id),
  );
  const works = new Map([...prices.values()].flat().map(work => [work.object_work_id, work]));
  const told = toldSoFar(db, dictation, line, days, [...works.keys()]);
  return told
    .map(one => ({...one, ...asSaid(one, told, said), work: works.get(one.card)}))
    .filter(one => (isOfRoom ? isSameRoom(one.room, room) : one.hasFigure));
}

/** Whether he may mean the price of all such work here: not where he named another object, or a volume that was wrong. */
export function mayBeObjectPrice(
  db: Database,
  {object, result, isCrewObject}: Dictation,
  {spoken = null, spokenSum}: ToldLine,
  [first]: readonly ToldBefore[],
): boolean {
  const isHere = siteMeant(result.site, object, allSites(db)) === null;
  return spoken !== null && !spokenSum && first?.qty === first?.is.qty && !isCrewObject && isHere;
}

/**
 * The same correction goes on to other records: a room that took several days has one price, a day that was on another
 * object, or in another room, may have several. A room that was measured anew has each of its works, and one that had a
 * wrong name or object all its records.
 */
export const goesOn = (told: ToldBefore, known: readonly ToldBefore[], isRoom = false): boolean => {
  const {is, line, card, object_id, room, day, qty, price, likelihood, work} = told;
  const isPlace = Object.keys(rightPlace(told)).length > 0;
  const isPrice = price !== is.price;
  const others = known.filter(one => one.line !== line && one.object_id === object_id);
  const ofRoom = others.filter(one => room && isSameRoom(one.room, room));
  // One of its works may have been done in two portions.
  const isMeasuredSo = (one: ToldBefore) => one.qty === qty || (one.hasFigure && one.card !== card);
  if (qty !== is.qty) return Boolean(work) && ofRoom.some(isMeasuredSo);
  const isSameCase = (one: ToldBefore) =>
    one.likelihood === likelihood && (one.day === day || (isRoom && ofRoom.includes(one)));
  return (
    (isPrice && ofRoom.some(one => one.price === price)) || (isPlace && others.some(isSameCase))
  );
};

function rightPlace({room, day, object_id, is}: ToldBefore): RightPlace {
  return {
    ...(is.room !== room && {room: is.room ?? ''}),
    ...(is.day !== day && {workDate: is.day}),
    ...(is.object_id !== object_id && {siteId: is.object_id}),
  };
}

/** He speaks of a room as a whole. */
export const isWholeRoom = ({result}: Dictation, line: ToldLine): boolean =>
  isWholeRecord(line) && Boolean(line.corrects?.room ?? line.room ?? result.room);

/** A price holds for all that a record has of a work. */
const isApart = (told: ToldBefore): boolean =>
  Object.keys(rightPlace(told)).length > 0 || (told.beside > 0 && told.is.price !== told.price);

/** A crew's pay, and material that came along from another object, belong to the whole record. */
const isBound = (db: Database, id: string): boolean =>
  Boolean(recordOrigins(db, [id]).get(id)?.member_id) || carriedSoFar(db, 'output', id).length > 0;

/** Whether it can be made so at once; otherwise the user sees to it where it stands. */
export function canCorrect(db: Database, told: ToldBefore): boolean {
  const {id, object_id, waiting} = told;
  const {siteId, workDate} = rightPlace(told);
  if (isApart(told) && !waiting && isBound(db, id)) return false;
  if (siteId) {
    // Nothing moves onto a crew's object, or off it.
    const isOwn = [siteId, object_id].every(place => !isBrigadeObject(db, place));
    return isOwn && !waiting && getObject(db, siteId)?.status === 'active';
  }
  // A draft has one day for all its works.
  return !workDate || !waiting || included(openDictation(db, id)?.start.items ?? []).length === 1;
}

/** Of the record's material, what its work has used that goes to another place than the rest. What may be of either stays. */
function usedForIt(db: Database, {id, line}: ToldBefore): OutputMaterial[] {
  const {output, items, writeoffs} = getOutputForEdit(db, id)!;
  const [own, others] = [true, false].map(isIt => items.filter(one => (one.id === line) === isIt));
  const {shares, unclear} = shareMaterial(db, output.object_id, [own!, others!], writeoffs);
  const isOpen = ({material_id}: OutputMaterial) =>
    others!.length > 0 && unclear.includes(material_id);
  return shares[0]!.filter(one => !isOpen(one));
}

/** The other works of the record, where he says that this one was done on another object. */
export const staysThere = (db: Database, {id, card, object_id, qty, waiting, is}: ToldBefore) =>
  waiting || is.object_id === object_id || is.qty !== qty
    ? []
    : getOutputDetails(db, id).items.filter(({object_work_id}) => object_work_id !== card);

/** What he corrects of a record that goes to its right object as a whole. */
export const goesAlong = (db: Database, dictation: Dictation, {id}: ToldBefore): ToldLine[] =>
  dictation.start.items.filter(
    line => line.corrects && toldBefore(db, dictation, line).clear?.id === id,
  );

/** The form of its record, with all filled in; a work that was done elsewhere than the rest has a record of its own. */
export function formToCorrect(
  db: Database,
  line: ToldLine,
  told: ToldBefore,
  deps: ServiceDeps,
  isWhole = isWholeRecord(line),
) {
  const {id, card: lineId, is, beside} = told;
  const to = rightPlace(told);
  if (!canCorrect(db, told)) return {to, taken: [], params: {editId: id}};
  if (isWhole) return {to, taken: [], params: {editId: id, ...to}};
  const isSplit = isApart(told);
  const editId = isSplit ? splitOutput(db, id, told.line, usedForIt(db, told), deps) : id;
  const qty = qtyToInput(isSplit ? is.qty : roundQty(is.qty + beside));
  const price = is.price !== told.price && {price: kopecksToInput(is.price ?? 0)};
  const rightId = line.corrects?.wrong && cardOf(line);
  const taken = 'material_id' in line ? [] : recordedAlong(db, editId, line, told);
  const part = qtyToInput(is.qty);
  const along = taken.join();
  return {to, taken, params: {editId, ...to, lineId, rightId, qty, along, part, ...price}};
}

function recordedAlong(db: Database, id: string, line: ToldLine, told: ToldBefore) {
  const {output, writeoffs} = getOutputForEdit(db, id)!;
  const used = qtyByMaterial(writeoffs);
  const works = toldWorks(output);
  const keys = toldAlong(works, line, told, ({material_match}) => used.get(material_match ?? ''));
  return keys.flatMap(key => works.writeoffs[key]!.material_match ?? []);
}

/** What was told of that material with the very figures of its work is put right along with it. */
export const toldOfTaken = (
  {start}: Dictation,
  {corrects, qty}: ToldLine,
  taken: readonly string[],
): VoiceWriteoffLine[] =>
  start.writeoffs.filter(
    one =>
      taken.includes(one.material_id ?? '') &&
      one.corrects &&
      one.corrects.was === corrects?.was &&
      one.qty === qty,
  );

/** Corrections that stand nowhere yet. */
export const openCorrections = <Line extends ToldLine>(
  db: Database,
  lines: readonly Line[],
): Line[] => lines.filter(line => line.corrects && !isCorrected(db, line));

/**
 * Whether all that was told stands in the books by now. What is there is done, also for who leaves it without a word;
 * of what no line has, as «всё как вчера», only the user knows.
 */
export function closeDone(db: Database, jobId: string, deps: ServiceDeps): boolean {
  // The record that he repeated for it has taken its place.
  if (!liveJob(db, jobId)) return true;
  const told = openDictation(db, jobId);
  if (!told || told.result.warnings.length > 0 || !isDoneElsewhere(told.start)) return false;
  const {job, object, result, start} = told;
  const at = {day: capturedOn(job), objectId: object.id};
  // Some weeks later it is the next one of the same round sum.
  const isEntered = ({words, entered, day}: ToldEntry) =>
    entered &&
    start.paidLater?.includes(words) &&
    Math.abs(daysSince(entered.date, localNoon(toldDay({day}, at.day)))) < DAYS_APART;
  const isDone =
    openCorrections<ToldLine>(db, [...start.items, ...start.writeoffs]).length === 0 &&
    (['paid', 'bought'] as const).every(what =>
      toldMoney(db, result, what, at, start).every(one => one.words === '' || isEntered(one)),
    );
  if (isDone) discardJob(db, jobId, deps);
  return isDone;
}

/** Whoever put a payment off may enter it without looking at what he told of it. */
export function closePutOff(db: Database, deps: ServiceDeps): void {
  for (const job of listJobs(db, ['done'])) {
    if (leftToEnter(job)) closeDone(db, job.id, deps);
  }
}

/** The telling that isn't booked yet is told anew. Gives the material that went along. */
export function correctDraft(
  db: Database,
  line: ToldLine,
  before: ToldBefore,
  deps: ServiceDeps,
): string[] {
  const {id, waiting, room, day, price, is} = before;
  const told = openDictation(db, id);
  if (!told || !waiting) return [];
  const {start} = told;
  const qty = qtyToInput(is.qty);
  const spoken = is.price ?? 0;
  const figures = {
    qty,
    ...(is.room !== room && {room: is.room ?? ''}),
    ...(is.price !== price && {spoken, price: kopecksToInput(spoken), updatePrice: false}),
  };
  const {key} = waiting;
  // What was not done at all would be refused with an empty volume.
  const isLeft = (line: ToldLine) => is.qty > 0 || line.key !== key;
  const isMaterial = 'material_id' in waiting;
  const usedThere = start.writeoffs.filter(one => !isByNorm(one) && !isOtherRoom(one.room, room));
  const used = new Map(usedThere.map(one => [one.key, correctedQty(one)]));
  const along = isMaterial ? [key] : toldAlong(told.result, line, before, (_, at) => used.get(at));
  const worked = isMaterial
    ? start
    : withWorks(db, start, changedWork(start.items, key, figures).filter(isLeft));
  const writeoffs = along.reduce((lines, at) => withWriteoff(lines, at, {qty}), worked.writeoffs);
  const changed = {...worked, writeoffs: isMaterial ? writeoffs.filter(isLeft) : writeoffs};
  storeDraft(db, id, is.day === day ? changed : {...changed, date: is.day}, deps);
  return start.writeoffs.flatMap(one => (along.includes(one.key) && one.material_id) || []);
}
