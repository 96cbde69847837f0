import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {materials} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {
  inPassing,
  isNamedWrong,
  kopecksToInput,
  lineAmount,
  nearestKopeck,
  roundQty,
  siteMeant,
  sumKopecks,
  totalQty,
} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {waitingDays} from '#/ledger/jobs/jobs';
import {leftToEnter} from '#/ledger/output/draft-pool';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import type {BuildingObject} from '#/ledger/objects/objects';
import {isOtherRoom, ofRoom} from '#/ledger/output/same-room';
import {allSites, siteOfTelling, withShortNames, wrongPlaces} from '#/ledger/output/told-site';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {Dictation} from './dictation';
import type {ToldLine, ToldSoFar} from './told-so-far';
import {atWrongPlace, isCorrected} from './put-right';
import {
  cardOf,
  correctedQty,
  everywhere,
  isInPacks,
  isSameRoom,
  namesNoFigure,
  namesNothing,
  namesPrice,
  toldSoFar,
} from './told-so-far';
import type {VoiceConfirmDraft} from './draft';
import {withWorks} from './followed-writeoffs';
import {correctsPriceOnly} from './told-for-all';

/** What a correction may speak of, and the figures that are to be there, as far as he has told them. */
export interface ToldBefore extends ToldSoFar {
  is: Pick<ToldSoFar, 'qty' | 'price'>;
  /** It stands on that object, and in the room and on the day that he speaks of, as far as he names them. */
  isNear: boolean;
}

const MOST_OFFERED = 4;

/** «Вчера было не 26, а 28», of 14 and 12 that were told one by one: one of them has two more. */
function rightQty(
  db: Database,
  one: ToldSoFar,
  told: readonly ToldSoFar[],
  line: ToldLine,
  day: string | null | undefined,
): {qty: Quantity; hasFigure: boolean} {
  const was = line.corrects?.was ?? null;
  const there = told.filter(other => other.object_id === one.object_id && other.card === one.card);
  const ofDay = there.filter(other => other.day === one.day);
  const ofRoom = there.filter(other => isSameRoom(other.room, one.room));
  const ofRoomThatDay = ofRoom.filter(other => ofDay.includes(other));
  const sums = [[one], ofRoomThatDay, ofRoom, ofDay, there].map(totalQty);
  const said = correctedQty(line);
  const less = roundQty(one.qty + said - (was ?? 0));
  const hasFigure = was !== null && sums.includes(was) && less >= 0;
  // Without the old figure, or with a wrong one, the new one may be that of several days.
  const isOfDay = one.day === day;
  const mayBe = isOfDay ? ofRoomThatDay : ofRoom;
  const isOnly = mayBe.length === 1 && (was === null || isOfDay);
  const isPriceOnly = correctsPriceOnly({qty: said, was, price: line.spoken}, one.price);
  const isAlone = !hasFigure && said > 0 && !isPriceOnly && isOnly && !namesNothing(line);
  const qty = isAlone ? said : less;
  const isKnown = (hasFigure || isAlone) && !isInPacks(db, line);
  return {qty: isKnown ? qty : one.qty, hasFigure};
}

/** «Не у Альберта, а у Гули» names where it belongs, and is mostly told where it stands. */
function isMisplaced(db: Database, {start, object, result}: Dictation, line: ToldLine): boolean {
  const {room, day} = line.corrects ?? {};
  // Beside a price the object may just say where that was wrong.
  const isOfPrice = () => {
    if (!namesPrice(line)) return false;
    const right = siteMeant(result.site, object, allSites(db)) ?? object;
    return wrongPlaces(db, result.transcript, right.id).length === 0;
  };
  const isOtherwiseWrong = Boolean(room ?? day) || correctedQty(line) > 0 || isOfPrice();
  const isAlone = [...start.items, ...start.writeoffs].every(one => one.corrects);
  return Boolean(result.site) && !isOtherwiseWrong && isAlone;
}

/**
 * All that a correction of the work or the material may speak of, the likeliest first: by the object, the figure that he
 * says was wrong, the room and the day. The first is `clear` where no other is as likely, and it's no other customer's.
 * It is to stand on the `site` that he has named, else on the chosen one.
 */
export function toldBefore(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
): {
  known: ToldBefore[];
  clear?: ToldBefore;
  site: Dictation['object'];
  /** What is booked of the work that he names one sum for. */
  booked?: Money;
} {
  const {object, result, isCrewObject} = dictation;
  const {room: wrongRoom, day: wrongDay} = line.corrects ?? {};
  const isWrong = isMisplaced(db, dictation, line) && atWrongPlace(db, dictation, line);
  const sites = allSites(db);
  const said = inPassing(result.transcript);
  const site = siteMeant(result.site, object, sites) ?? object;
  const named = isWrong
    ? withShortNames(db, sites).filter(one => isNamedWrong(said, result.site, one))
    : [site];
  const meant = named.length > 0 ? named : [object];
  const room = wrongRoom ?? line.room ?? result.room;
  const day = wrongDay ?? result.work_date;
  // Each object has its own prices.
  const isOnSite = (one: ToldSoFar) =>
    meant.some(({id}) => id === one.object_id) && (!isWrong || isWrong(one));
  const isThere = (one: ToldSoFar) => !namesPrice(line) || isOnSite(one);
  const recorded = toldSoFar(db, dictation, line).filter(isThere);
  const isInRoom = (one: ToldSoFar) => Boolean(room) && isSameRoom(one.room, room);
  const isOfDay = (one: ToldSoFar) => one.day === day;
  const isLike = (one: ToldSoFar) => isOnSite(one) && (isInRoom(one) || isOfDay(one));
  // Another customer's record may have the figure by chance. Who names none says that the object was wrong.
  const ofSite = correctedQty(line) > 0 ? 2 : 1;
  // A record that is wrong as a whole stands here once, however many works it has.
  const told = namesNothing(line)
    ? recorded.filter((one, at) => recorded.findIndex(({id}) => id === one.id) === at)
    : recorded;
  const ofSum = line.spokenSum && cardOf(line) ? recorded : [];
  const ofDay = line.isTotal ? [] : ofSum.filter(isOfDay);
  const all = ofRoom(ofDay.length > 0 ? ofDay : ofSum, one => one.room, room);
  const worthOf = ({qty, price}: ToldSoFar) => lineAmount(qty, price ?? 0);
  const booked = sumKopecks(all.map(worthOf));
  const found = told.map(one => {
    const {qty, hasFigure} = rightQty(db, one, told, line, day);
    // What the others don't have of a sum for all of the work is for this one.
    const rest = all.includes(one) ? (line.spokenSum ?? 0) - booked + worthOf(one) : 0;
    const spoken = line.spokenSum ? nearestKopeck(rest / (qty || 1)) : line.spoken;
    const isKnown = namesPrice(line) && (rest > 0 || !line.spokenSum);
    const isPriced = isKnown && !isCrewObject && one.beside === 0;
    // «Вчера» says more than the object on which he stands this morning.
    const asSaid = (isInRoom(one) ? 1 : 0) + (isOfDay(one) ? 2 : 0);
    const likelihood = (hasFigure ? 3 : 0) + (isOnSite(one) ? ofSite : 0) + asSaid;
    const price = isPriced ? spoken : one.price;
    const isNear = isLike(one) && (!day || isOfDay(one)) && !isOtherRoom(one.room, room);
    return {...one, is: {qty, price}, likelihood, isNear};
  });
  const latest = (one: ToldSoFar) => one.day + one.told_at;
  found.sort((a, b) => b.likelihood - a.likelihood || (latest(a) < latest(b) ? 1 : -1));
  const [first, second] = found;
  // That another customer has a toilet, too, says nothing. What the total has less comes off the last day.
  const isClear =
    first &&
    (isOnSite(first) || (first.likelihood > 1 && !found.some(isLike))) &&
    (line.isTotal || booked > 0 || first.likelihood > (second?.likelihood ?? 0));
  const known = found.slice(0, MOST_OFFERED);
  return {known, clear: isClear ? first : undefined, site, ...(booked > 0 && {booked})};
}

/** The object to which the record belongs, where it can't be chosen there before it is in work again. */
export function finishedTarget(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
  told: Pick<ToldSoFar, 'object_id'> | undefined,
): BuildingObject | null {
  if (!told || !isMisplaced(db, dictation, line)) return null;
  const right = siteMeant(dictation.result.site, {id: told.object_id}, allSites(db));
  return right?.status === 'active' ? null : right;
}

/** «Не обои, а покраска» stays where it is. */
function hasWrongPlace(db: Database, dictation: Dictation, line: ToldLine, told: ToldSoFar) {
  const {room, day} = line.corrects ?? {};
  const isPlace = Boolean(line.work_match && (room ?? day ?? namesNoFigure(line)));
  return isPlace && atWrongPlace(db, dictation, line)(told);
}

/** The line, and the other works of its record that he moves to the same place: it takes them there together. */
export function movedTogether(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
  told: ToldSoFar,
): ToldLine[] {
  const isMoved = (one: ToldLine) => namesNoFigure(one) && hasWrongPlace(db, dictation, one, told);
  const placeOf = ({room, corrects}: ToldLine) => [room, corrects?.day].join();
  if (!isMoved(line)) return [line];
  const others = dictation.start.items.filter(
    one =>
      one.key !== line.key &&
      one.corrects !== undefined &&
      placeOf(one) === placeOf(line) &&
      isMoved(one) &&
      toldBefore(db, dictation, one).clear?.id === told.id,
  );
  return [line, ...others];
}

/** The works that would go to the right place or day, too, if the record went there: only the others were wrong. */
export function movedAlong(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
  told: ToldSoFar | undefined,
): string[] {
  if (!told || !hasWrongPlace(db, dictation, line, told)) return [];
  const works = getOutputForEdit(db, told.id)?.items.map(item => item.object_work_id) ?? [];
  const meant = movedTogether(db, dictation, line, told).flatMap(one =>
    everywhere(db, cardOf(one)),
  );
  const others = works.filter(work => !meant.includes(work));
  return objectWorksByIds(db, others).map(({name}) => name);
}

/** Whether he may mean the price of all such work here: what was free once isn't always. */
export const mayBeObjectPrice = (
  db: Database,
  {object, result, isCrewObject}: Dictation,
  {spoken, spokenSum}: ToldLine,
): boolean =>
  Boolean(spoken) &&
  !spokenSum &&
  !isCrewObject &&
  siteMeant(result.site, object, allSites(db)) === null;

/** The form of its record, with the figures filled in. */
export function formToCorrect({id: editId, card: lineId, qty, price, beside, is}: ToldBefore) {
  return {
    ...{editId, lineId},
    ...(is.qty !== qty && {qty: qtyToInput(roundQty(is.qty + beside))}),
    ...(is.price !== price && {price: kopecksToInput(is.price ?? 0)}),
  };
}

/** What else he corrects of that record: opened once, it begins with all of that. */
export function correctedBesides(
  db: Database,
  dictation: Dictation,
  {items, writeoffs}: Pick<VoiceConfirmDraft, 'items' | 'writeoffs'>,
  line: ToldLine,
  {id, card}: ToldSoFar,
): {line: ToldLine; told: ToldBefore}[] {
  // Two figures of one work are added up there, and the second is known once the first is right.
  const taken = new Set([card]);
  return openCorrections<ToldLine>(db, [...items, ...writeoffs]).flatMap(one => {
    const told = one === line ? undefined : toldBefore(db, dictation, one).clear;
    if (told?.id !== id || taken.has(told.card)) return [];
    if (told.is.qty === told.qty && told.is.price === told.price) return [];
    taken.add(told.card);
    return [{line: one, told}];
  });
}

/** Corrections that stand nowhere yet. */
export const openCorrections = <Line extends ToldLine>(
  db: Database,
  lines: readonly Line[],
): Line[] => lines.filter(line => line.corrects && !isCorrected(db, line));

/** Told of the same object, and perhaps not even read. Of what only a payment is left, all else is booked. */
export const daysBefore = (db: Database, {job, object}: Dictation): Job[] =>
  waitingDays(db, object.id).filter(one => one.created_at < job.created_at && !leftToEnter(one));

/** But «обоев не было, а сегодня грунтовал» tells of two days. */
const NOT_THIS_BUT_THAT = /(?<!\p{L})не\s(?!был)[^.]*\sа\s/iu;

/**
 * «Не покраска, а шпаклёвка»: as much of it as the record has of the other, and in the same room, for as long as he types
 * nothing else.
 */
export function asMuchAsWrong(db: Database, dictation: Dictation): VoiceConfirmDraft {
  const {start, object, result, hasDraft} = dictation;
  if (!NOT_THIS_BUT_THAT.test(result.transcript)) return start;
  const site = siteOfTelling(db, dictation, start);
  const wrongOf = (lines: readonly ToldLine[]) => {
    const [wrong, ...others] = openCorrections(db, lines);
    if (!wrong || others.length > 0 || !isOther(wrong)) return undefined;
    const {clear} = toldBefore(db, dictation, wrong);
    // What waits may be what he means.
    const isSure = clear?.isNear || daysBefore(db, dictation).length === 0;
    const told = isSure && clear?.object_id === site?.id ? clear : undefined;
    return {wrong, told, unit: unitOf(db, wrong)};
  };
  const right = <Line extends ToldLine>(
    lines: readonly Line[],
    {wrong, told, unit: counted}: NonNullable<ReturnType<typeof wrongOf>>,
  ): readonly Line[] =>
    lines.map(line => {
      const isOpen = correctedQty(line) === 0 || line.qty === line.follows?.qty;
      const isRight = line.include && cardOf(line) && !line.normOf && !line.isFurther;
      if (!isRight || !isOpen) return line;
      const unit = unitOf(db, line);
      const qty = qtyToInput((unit === counted && told?.qty) || 0);
      return {...line, unit, qty, follows: {qty}, asSaid: `вместо «${wrong.said}»`};
    });
  const [work, material] = [start.items, start.writeoffs].map(wrongOf);
  const writeoffs = material ? right(start.writeoffs, material) : start.writeoffs;
  const items = work ? right(start.items, work) : start.items;
  const {followedRoom = hasDraft ? undefined : ''} = start;
  const note = work?.told?.room ?? '';
  const room = work && start.note === followedRoom && {note, followedRoom: note};
  return withWorks(db, {...start, ...room, writeoffs}, items, object.id);
}

/** Neither its figure was wrong nor its room or day. */
const isOther = (line: ToldLine): boolean =>
  Boolean(cardOf(line)) &&
  !(line.corrects?.room ?? line.corrects?.day) &&
  !namesPrice(line) &&
  correctedQty(line) === 0;

const unitOf = (db: Database, {work_match, material_id}: ToldLine): string | undefined =>
  work_match
    ? objectWorksByIds(db, [work_match])[0]?.unit
    : findRow(db, materials, material_id ?? '')?.unit;
