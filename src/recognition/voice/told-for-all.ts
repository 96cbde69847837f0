import type {Database} from '#/db/database';
import type {Money, Quantity} from '#/domain';
import {
  isCalledForAll,
  isRounding,
  kopecks,
  kopecksToInput,
  MOST_TIMES,
  nearestKopeck,
  normalizeUnit,
} from '#/domain';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {readQty} from '#/ui/numbers/typed-numbers';
import type {VoiceWorkLine} from './draft';
import {everywhere} from './told-so-far';

/** «Плитку восемь квадратов, за двадцать восемь тысяч» is no price of one, though the answer may have it there. */
export const isForAll = (spoken: Money, qty: Quantity, listed: Money): boolean =>
  qty > 1 && spoken > MOST_TIMES * listed && spoken <= MOST_TIMES * listed * qty;

/** «Короб, четыре тысячи за всё»; some models work the sum out from the price list. */
export const sumTold = ({
  qty,
  price,
  amount,
}: Record<'qty' | 'price' | 'amount', number>): Money | null =>
  amount > 0 && Math.abs(amount - qty * price) >= 1_00 ? amount : null;

const FOR_ALL_OF_IT = /(?<!\p{L})за (?:вс[юеё]|весь)(?!\p{L})/iu;

/**
 * The name of new work. One price «за всю плитку» is called so for the customer and the bills, too: else they charge what
 * it includes beside it, and the next customer's price list begins with it.
 */
export const nameToldFor = (
  {work_name, qty, unit}: Pick<VoiceOutputResult['items'][number], 'work_name' | 'qty' | 'unit'>,
  transcript: string,
): string => {
  const isSum = qty === 1 && normalizeUnit(unit) === 'компл' && FOR_ALL_OF_IT.test(transcript);
  return isSum && !isCalledForAll(work_name) ? `${work_name} полностью` : work_name;
};

/** What one of it costs at another volume. */
export function atToldSum(
  {spoken, spokenSum, bookedSum = 0, price}: VoiceWorkLine,
  volume = '',
): Partial<VoiceWorkLine> {
  const qty = readQty(volume).value ?? 0;
  if (!spokenSum || qty <= 0) return {};
  const now = nearestKopeck(Math.max(0, spokenSum - bookedSum) / qty);
  return {spoken: now, ...(price === kopecksToInput(spoken ?? 0) && {price: kopecksToInput(now)})};
}

/**
 * What is `left` of a line whose work the books have in part, for `booked`: that comes off the sum that was told for all
 * of it. Where more is booked, or nothing is new, a record is to be put right.
 */
export function atRestOfSum(
  told: VoiceWorkLine,
  left: VoiceWorkLine,
  booked: Money,
): {line: VoiceWorkLine; correction?: Omit<VoiceWorkLine, 'key'>} {
  const {spokenSum, spoken, price, bookedSum: before = 0} = told;
  if (!spokenSum || booked === 0) return {line: left};
  const bookedSum = kopecks(before + booked);
  const priced = {bookedSum, updatePrice: false, ...atToldSum({...told, bookedSum}, left.qty)};
  const line = left.include ? {...left, ...priced} : left;
  const isWrong = left.include ? bookedSum > spokenSum : !isRounding(bookedSum - spokenSum);
  if (!isWrong || price !== kopecksToInput(spoken ?? 0)) return {line};
  const correction = {...told, include: false, updatePrice: false, qty: '', corrects: {}};
  return {line, correction};
}

/** The recorded works that were booked at a sum that was told for all of them, as «шесть тысяч за всё». */
export function workAtToldSum(db: Database, {output, items}: OutputForEdit) {
  const told = toldWorks(output).items.filter(({qty}) => qty > 1);
  if (told.length === 0) return [];
  const works = objectWorksByIds(
    db,
    items.map(line => line.object_work_id),
  );
  return items.flatMap(({object_work_id, qty, price}) => {
    const work = works.find(line => line.object_work_id === object_work_id);
    const cards = everywhere(db, object_work_id);
    const sums = told.flatMap(({work_match, ...line}) => {
      // At the list's price it is no price for all, unless the list has got it from there.
      const isMeant = !work_match || (cards.includes(work_match) && price !== work?.price);
      const sum = line.spoken_price || sumTold(line);
      return isMeant && sum && nearestKopeck(sum / qty) === price ? sum : [];
    });
    return sums.slice(0, 1).map(sum => ({object_work_id, name: work?.name, qty, price, sum}));
  });
}

/** «По тысяче сто» names no number, and models count one: where he names no old one, only the price was wrong. */
export const correctsPriceOnly = (
  {qty, was, price = null}: {qty: Quantity; was?: Quantity | null; price?: Money | null},
  old: Money | null | undefined,
): boolean => qty === 1 && !was && price !== null && price !== old;
