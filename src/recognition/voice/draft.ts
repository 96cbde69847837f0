import type {CalledAlso, Counted, Money, Quantity} from '#/domain';
import {
  countedOn,
  inPieces,
  formatRub,
  kopecksToInput,
  nearestKopeck,
  normalizeName,
  normalizeUnit,
  parseRubles,
  qtyWithUnit,
  roundQty,
} from '#/domain';
import {namedDay} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {isForBill} from '#/ledger/jobs/voice-output-result';
import type {TakenByNorm} from '#/ledger/output/corrected-material';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {priceNow} from '#/ledger/output/draft-pool';
import type {TypedWork} from '#/ledger/prices/typed-work';
import {typedWork} from '#/ledger/prices/typed-work';
import type {Material} from '#/ledger/stock/materials';
import {cardMeant, matchMaterial, namesThing} from '#/recognition/matching';
import type {BuyRow} from '#/ledger/buying/buy-list';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';
import {voiceBuyDrafts} from '#/recognition/voice-buys';
import {changedLine} from '#/ui/kit/line-key';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import {atToldSum, isForAll, nameToldFor, sumTold} from './told-for-all';

export interface VoiceLine {
  /** Its place among the recognised lines. */
  key: number;
  include: boolean;
  /** The name as it was recognised. */
  said: string;
  /** In which the quantity counts: as it was said, until it is typed anew. */
  unit: string;
  /** As typed. */
  qty: string;
  /** Where not all of it was done in one. */
  room?: string;
  /** It holds what was told on the days before, too. */
  isTotal?: boolean;
  /** What the books made of it when they were last asked: it follows them until he changes it. */
  follows?: {qty: string; price?: string};
  /** Switched off because the books have it already. */
  isRecorded?: boolean;
  /** It corrects what another telling had, and is booked there. */
  corrects?: {
    /** As he says. */
    was?: Quantity | null;
    /** Where it wasn't done. */
    room?: string | null;
    /** On which it wasn't done. */
    day?: string | null;
    /** The record that he went to correct. */
    record?: string;
    /** Its owner has accepted it, and it stays as it is. */
    isLeft?: boolean;
  };
}

export interface VoiceWorkLine extends VoiceLine {
  /** The chosen line of the object's price list, which may have left it since. */
  work_match: string | null;
  /** As typed. */
  price: string;
  /** What the price list said when the price was taken from it. */
  listed?: string;
  confidence: number;
  /** The form that adds the work to the price list is open. */
  adding: boolean;
  /** What was typed in it. */
  newWork?: TypedWork;
  /** The price that the user said aloud. */
  spoken: Money | null;
  /** What he named instead for all of it. */
  spokenSum?: Money;
  /** What the books have of that sum already: the rest is for what stands here. */
  bookedSum?: Money;
  /** The quantity in his words, where it was counted anew. */
  asSaid?: string;
  /** The spoken price is to become the object's. */
  updatePrice: boolean;
  /** It was done on top of what he told before. */
  isFurther?: boolean;
}

type ToldUse = Counted & {reason: string};

export interface VoiceWriteoffLine extends VoiceLine {
  /** May have been merged into another since. */
  material_id: string | null;
  reason: string;
  /** In his words, where the card counts otherwise. */
  told?: ToldUse;
  /** Nobody has named it: the works take it by the norm of this material. */
  normOf?: string;
  /** Since then the quantity doesn't follow the works any more. */
  isTyped?: boolean;
  /** What was taken in its place by itself. */
  usual?: string;
  /** What recorded work has taken, though this was used. */
  insteadOf?: readonly TakenByNorm[];
  /** The works for which the quantity was said or typed, once they are others. */
  qtyFor?: readonly WorkVolume[];
  /** He has put it in, but there isn't as much of it: the customer's own, or bought and not booked yet. */
  isLacking?: boolean;
}

/** What no dictated day books, by the answer's name for it. */
export type ToldMoney = 'paid' | 'bought';

/** A dictated day while the user checks it; the job keeps it from one visit to the next. */
export interface VoiceConfirmDraft {
  items: readonly VoiceWorkLine[];
  writeoffs: readonly VoiceWriteoffLine[];
  /** The last day that the date field named. */
  date: string;
  photos: readonly string[];
  note: string;
  /** The room that the books gave for work that was done on top of other: it follows them, too. */
  followedRoom?: string;
  buys: readonly VoiceBuyDraft[];
  /** When the user went to enter what was told of payments and purchases. */
  wentToEnter?: Readonly<Record<string, string>>;
  /** The records that it told again, and holds nothing of any more. */
  leftOut?: readonly string[];
  /** Payments, purchases, a promise to the customer or leftovers that went home were told, and no work. */
  isMoneyOnly?: boolean;
  /** The payments that he enters once the day is booked, as told. */
  paidLater?: readonly string[];
  /** He has taken it to its object himself, or left it there when he was asked. */
  isPlaced?: boolean;
}

type Corrected = Partial<Pick<VoiceWorkLine, 'corrects' | 'work_match' | 'spoken'>>;

/** Of a correction; only a new price needs its work to be chosen first. */
export const leadsToRecord = ({corrects, work_match, spoken}: Corrected): boolean =>
  corrects !== undefined && (Boolean(work_match) || spoken === null);

type StoredDraft = Pick<VoiceConfirmDraft, 'items' | 'writeoffs'> & Partial<VoiceConfirmDraft>;

export function isConfirmDraft(stored: unknown): stored is StoredDraft {
  const {items, writeoffs} = (stored ?? {}) as Record<string, unknown>;
  return Array.isArray(items) && Array.isArray(writeoffs);
}

type UsableCard = CalledAlso & {id: string; unit: string} & Partial<
    Pick<Material, 'preset_key' | 'avg_price' | 'stock_qty' | 'created_at'>
  >;

/** Of the shipped cards, those that were used: the only «Розетка» of a new user may be a network socket. */
const isInUse = ({preset_key, avg_price, stock_qty}: UsableCard): boolean =>
  !preset_key || Boolean(avg_price) || Boolean(stock_qty);

/** What there is to choose from now; the result names what there was at the recording. */
export interface LiveLists {
  works: readonly {id: string; price: Money}[];
  materials: readonly UsableCard[];
  buyable: readonly (CalledAlso & {id: string; unit: string})[];
  /** What is to be bought already. */
  listed?: readonly BuyRow[];
  objectId?: string;
  /** What was bought has got its card since. */
  toldAt?: string;
  /** What a pack of a material holds that has no size in its name. */
  packOf: (materialId: string) => Quantity | null;
  /** What he has put in, where there is as much of it: `meant` is the card of that name. */
  inStock?: (
    said: {name: string; unit: string; qty: Quantity},
    meant: UsableCard | null,
  ) => UsableCard | null;
  /** What a work that was told in sheets of its material comes to. */
  covered?: (workId: string | null, told: Counted) => Counted;
}

const saidOf = (told: Counted, {qty}: Counted): string =>
  qty === told.qty ? '' : `вы сказали ${qtyWithUnit(told.qty, told.unit)}`;

/** With what he has said of a material, as its card counts it. */
export function countedUse(
  {qty: said, unit: toldUnit, reason}: ToldUse,
  {qty, unit}: Counted,
): Pick<VoiceWriteoffLine, 'unit' | 'qty' | 'reason' | 'told'> {
  const told = {qty: said, unit: toldUnit, reason};
  const inWords = [reason, saidOf(told, {qty, unit})].filter(Boolean).join(', ');
  return {unit, qty: qtyToInput(roundQty(qty)), reason: inWords, ...(qty !== said && {told})};
}

const FREE =
  /бесплатн|(?:^|\s)(?:за)?даром|в подарок|за так(?![а-я])|денег не взя|в (?:ту же|эту(?: же)?) цену|вход(?:ит|ят) в цену/i;

/** What was told with other days has its number behind the words. */
const OF_SEVERAL_DAYS = / \(\d+\/\d+\)$/;

export function recognisedDraft(
  result: VoiceOutputResult,
  {
    works,
    materials,
    buyable,
    listed,
    objectId,
    toldAt = '~',
    packOf,
    inStock,
    covered = (_, told) => told,
  }: LiveLists,
  recordedOn: string,
): VoiceConfirmDraft {
  // «Ламинат и плинтус за всё пятнадцать тысяч» is the price of neither.
  const isOneOfSeveral = result.items.length > 1 || OF_SEVERAL_DAYS.test(result.transcript);
  const isShared = isOneOfSeveral && /за вс[её]|вместе/i.test(result.transcript);
  const items = result.items.map(({unit: toldUnit, qty: told, ...item}, key) => {
    const count = (some: Quantity) => {
      const said = {qty: some, unit: toldUnit};
      // «По три тысячи за лист» is no price of a square metre.
      return inPieces(item.spoken_price ? said : covered(item.work_match, said));
    };
    const {qty, unit} = count(told);
    const was = item.was_qty ? count(item.was_qty).qty : null;
    // The answer has the price of the day of the recording.
    const work = works.find(({id}) => id === item.work_match);
    const work_match = work?.id ?? (item.is_correction ? item.work_match : null);
    // Models write 0 for what nobody has said, too.
    const isOtherwiseWrong = [item.was_qty, item.was_room, item.was_date].some(Boolean);
    const mayBeFree = item.is_correction ? !isOtherwiseWrong : qty > 0;
    const isFree = mayBeFree && FREE.test(result.transcript);
    const named = isFree ? item.spoken_price : item.spoken_price || null;
    const isSum = named !== null && work && !isShared && isForAll(named, qty, work.price);
    const mayBeSum = !item.spoken_price && (qty > 0 || item.is_correction);
    const sum = isSum ? named : mayBeSum ? sumTold({...item, qty: told}) : null;
    // What is corrected has its volume in the books.
    const spoken = sum === null ? named : nearestKopeck(sum / (qty || 1));
    const isPriceOnly = spoken !== null && qty === 0;
    const isCorrection = item.is_correction || isPriceOnly;
    const corrects = isCorrection
      ? {was, room: item.was_room ?? null, day: item.was_date ?? null}
      : undefined;
    return {
      key,
      include: !leadsToRecord({corrects, work_match, spoken}),
      ...(corrects && {corrects}),
      ...(item.is_further && {isFurther: true}),
      ...(item.is_total && {isTotal: true}),
      ...(item.room && (corrects || item.room !== result.room) && {room: item.room}),
      work_match,
      said: work_match ? item.work_name : nameToldFor({...item, qty, unit}, result.transcript),
      unit,
      qty: qtyToInput(roundQty(qty)),
      price: kopecksToInput(work?.price ?? item.price),
      ...(work && {listed: kopecksToInput(work.price)}),
      confidence: item.confidence,
      adding: work_match === null && spoken !== null,
      spoken,
      ...(sum !== null && {spokenSum: sum}),
      asSaid: saidOf({qty: told, unit: toldUnit}, {qty, unit}),
      updatePrice: false,
    };
  });
  const named = result.writeoffs.map(line =>
    cardMeant(line.material_match, line.material_name, materials),
  );
  // What he has just bought gets a card of its own, though one like it may be in use.
  const bought = result.bought?.flatMap(({items = []}) => items) ?? [];
  const since = materials.filter(({created_at = ''}) => created_at > toldAt);
  const anew = bought.filter(
    line => !line.material_match && !matchMaterial(line.name, since).material,
  );
  const inUse = materials.filter(isInUse);
  const writeoffs = result.writeoffs.map(({material_name, reason, ...used}, key) => {
    const {material: like} = matchMaterial(material_name, [...inUse, ...anew]);
    const only = inUse.find(card => card === like) ?? null;
    // The line shows what was said and what is taken for it; another line may have it already.
    const meant = named[key] ?? (named.includes(only) ? null : only);
    const isPutIn = !used.is_correction && /^постав/i.test(reason);
    const there = isPutIn && inStock?.({...inPieces(used), name: material_name}, meant);
    // «Четырнадцать розеток поставил»: they may be the customer's, unless he has some, or bought such that morning.
    const isBought = bought.some(({name}) => namesThing(material_name, name));
    const isLacking = isPutIn && !there && !(isBought ? meant : (named[key]?.stock_qty ?? 0) > 0);
    const card = there || meant;
    const counted = (said: Counted) => (card ? countedOn(card, said, () => packOf(card.id)) : said);
    const was = used.was_qty ? counted({...used, qty: used.was_qty}).qty : null;
    return {
      key,
      // Without a match, too: the booking asks for the material, as it does for a work. What the customer gave is 0.
      include: !used.is_correction && !isLacking && (used.qty > 0 || /^назва/i.test(reason)),
      ...(isLacking && {isLacking}),
      ...(used.is_correction && {corrects: {was}}),
      ...(used.is_total && {isTotal: true}),
      ...(used.room && {room: used.room}),
      material_id: card?.id ?? null,
      said: material_name,
      ...countedUse({...used, reason}, counted(used)),
    };
  });
  const buys = voiceBuyDrafts(result.buys, buyable, recordedOn, packOf, listed, objectId);
  const isMoneyTold =
    [result.paid, result.bought].some(told => told?.length) ||
    result.warnings.some(text => isForBill(text) || /ув[её]з/i.test(text));
  const date = namedDay(result.work_date, recordedOn);
  return {
    ...{items, writeoffs, date, photos: [], note: result.room ?? '', buys},
    ...(isMoneyTold && items.length === 0 && {isMoneyOnly: true}),
  };
}

/** What follows the price list goes on at the price that it has now. */
export function atPricesNow(
  items: readonly VoiceWorkLine[],
  works: readonly {id: string; price: Money}[],
): VoiceWorkLine[] {
  return items.map(line => {
    const now = works.find(({id}) => id === line.work_match)?.price;
    const price = priceNow(line, now);
    return price === line.price ? line : {...line, price, listed: price, updatePrice: false};
  });
}

/** An id that names nothing live counts as no match. */
export function liveId(live: readonly {id: string}[], id: string | null): string | null {
  return live.some(item => item.id === id) ? id : null;
}

export type ChangeLine<Line> = (key: number, changed: Partial<Line>) => void;

/**
 * Another volume leaves what was told for all of it. A work that is chosen or added is that of all lines that were told by
 * the same name and have none yet.
 */
export function changedWork(
  lines: readonly VoiceWorkLine[],
  key: number,
  changed: Partial<VoiceWorkLine>,
): VoiceWorkLine[] {
  const old = lines.find(line => line.key === key);
  const said = normalizeName(old?.said ?? '');
  const priced = old && atToldSum(old, changed.qty);
  return changedLine(lines, key, {...priced, ...changed}).map(line => {
    const isSame = line.work_match === null && normalizeName(line.said) === said;
    if (!changed.work_match || !isSame) return line;
    return {...line, ...changed, include: line.include && !line.corrects};
  });
}

/** Lines that would go by the price list, though another price was said. */
export function unheededPrices({items}: Pick<VoiceConfirmDraft, 'items'>): VoiceWorkLine[] {
  return included(items).filter(
    ({spoken, price, listed, updatePrice, bookedSum}) =>
      spoken !== null &&
      // He was asked before the books were compared.
      bookedSum === undefined &&
      !updatePrice &&
      price === listed &&
      kopecksToInput(spoken) !== listed,
  );
}

/** As he hears it again. */
export const spokenText = ({spoken, spokenSum}: Pick<VoiceWorkLine, 'spoken' | 'spokenSum'>) =>
  spokenSum
    ? `${formatRub(spokenSum)} за всё, по ${formatRub(spoken ?? 0)}`
    : formatRub(spoken ?? 0);

/** The spoken price becomes the object's, or the price list's holds. */
export function pricedAs(
  {spoken}: Pick<VoiceWorkLine, 'spoken'>,
  listed: string,
  updatePrice: boolean,
): Partial<VoiceWorkLine> {
  const price = updatePrice && spoken !== null ? kopecksToInput(spoken) : listed;
  return {updatePrice, listed, price};
}

/** In which a new work is added: «вынос мусора три тысячи» has no unit, and is one piece. */
export function unitToAdd({unit, qty}: Pick<VoiceWorkLine, 'unit' | 'qty'>): string {
  const isLumpSum = unit.trim() === '' && readQty(qty).value === 1;
  return isLumpSum ? 'шт' : (normalizeUnit(unit) ?? unit);
}

/** The form that adds a work. What is done for nothing once costs something the next time, and elsewhere. */
export function workToAdd(line: VoiceWorkLine, isProposal: boolean): TypedWork {
  const {said: name, spoken} = line;
  const price = spoken ?? (isProposal ? null : parseRubles(line.price)) ?? undefined;
  const typed = typedWork({name, unit: unitToAdd(line), price});
  return spoken === 0 ? {...typed, price: '0', alsoDefault: false} : typed;
}

/** A correction of that work is booked where the first figure stands. */
export function chosenWork(
  {include, corrects}: Pick<VoiceWorkLine, 'include' | 'corrects'>,
  {id, price}: {id: string; price: Money},
): Partial<VoiceWorkLine> {
  const listed = kopecksToInput(price);
  const taken = {work_match: id, price: listed, listed, adding: false, updatePrice: false};
  return {...taken, include: include && !corrects};
}

export function included<Line extends {include: boolean}>(lines: readonly Line[]): Line[] {
  return lines.filter(line => line.include);
}

/** There is more in it than the books have. */
export function hasUnbooked(draft: VoiceConfirmDraft): boolean {
  return hasWork(draft) || included(draft.buys).length > 0;
}

/** What is switched on, but for material that only a work needed which isn't there any more. */
export function writtenOff({writeoffs}: Pick<VoiceConfirmDraft, 'writeoffs'>): VoiceWriteoffLine[] {
  return included(writeoffs).filter(line => !isIdle(line));
}

export const isByNorm = ({normOf, isTyped}: VoiceWriteoffLine): boolean =>
  normOf !== undefined && !isTyped;

/** Its norm asks for nothing at the works as they are. */
export const isIdle = (line: VoiceWriteoffLine): boolean =>
  isByNorm(line) && readQty(line.qty).value === 0;

/** Something is worked or written off on its day. */
export function hasWork(draft: VoiceConfirmDraft): boolean {
  return included(draft.items).length + writtenOff(draft).length > 0;
}

/** All that is left to do with it is done elsewhere. */
export function isDoneElsewhere(draft: VoiceConfirmDraft): boolean {
  const {items, writeoffs, buys, isMoneyOnly = false} = draft;
  const lines = [...items, ...writeoffs];
  const isListed = lines.length === 0 && buys.some(line => line.isListed);
  const isElsewhere = isMoneyOnly || isListed || lines.some(line => line.corrects);
  return isElsewhere && !hasUnbooked(draft);
}

/** `waiting` counts the corrections that stand nowhere yet. */
export function mainButton(
  draft: VoiceConfirmDraft,
  hasDate: boolean,
  waiting = 0,
): {title: string; disabled: boolean} {
  if (isDoneElsewhere(draft)) return {title: 'Готово', disabled: waiting > 0};
  const hasBuys = included(draft.buys).length > 0;
  if (hasBuys && !hasWork(draft)) return {title: 'Добавить в «Купить»', disabled: false};
  const isSpentOnly = included(draft.items).length === 0 && hasWork(draft);
  const [alone, withBuys] = isSpentOnly
    ? ['Списать материал', 'Списать']
    : ['Провести выработку', 'Провести'];
  return {
    title: hasBuys ? `${withBuys} и добавить в «Купить»` : alone,
    disabled: !hasDate || !hasWork(draft),
  };
}
