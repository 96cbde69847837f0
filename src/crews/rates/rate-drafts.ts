/*
 * Turns stored crew rates into editable drafts and back into the changes to be saved. toDraft
 * writes a value out as text, valueOf reads it again for the preview, the count and the save, and
 * changedRates keeps the rows that differ from what is stored. Shares are whole hundredths of a
 * percent and sums whole kopecks, so comparisons are exact. In object mode a rate whose source
 * isn't the object counts as inherited from the crew, whatever mode it carries. The functions
 * share no state and return new drafts instead of altering the old ones.
 */
import {DomainError} from '#/db/domain-error';
import type {Money} from '#/domain';
import {formatRub, kopecksToInput, parsePercent, parseRubles, qtyWithUnit} from '#/domain';
import type {RateChange} from '#/server/client/team/crew-calls';
import type {Rate} from '#/server/formats/team/crews';

export type DraftMode = RateChange['mode'];

/** A rate as it stands in the form. */
export interface RateDraft {
  /**
   * Joins a draft to its stored rate in changedRates; the order of the rows doesn't matter there.
   */
  work_type_id: string;
  mode: DraftMode;
  /**
   * As typed, so it may be no number yet; toDraft and withMode leave it empty for a mode without
   * one.
   */
  text: string;
}

/** A hundred percent, in hundredths. */
const WHOLE = 10_000;

/**
 * In kopecks: 9 999 999,99 ₽.
 */
const LARGEST_SUM: Money = 9_999_999_99;

/**
 * Both ends are allowed, and null from the parser stays null.
 */
const upTo = (most: number, typed: number | null): number | null =>
  typed !== null && typed >= 0 && typed <= most ? typed : null;

export const parseShare = (text: string): number | null => upTo(WHOLE, parsePercent(text));

export const parseSum = (text: string): Money | null => upTo(LARGEST_SUM, parseRubles(text));

/**
 * Narrows the mode as well, so valueOf is left with two cases to tell apart.
 */
export function hasNumber(mode: DraftMode): mode is 'share' | 'fixed' {
  return mode === 'share' || mode === 'fixed';
}

/**
 * Null means that the text is no valid number. Modes without a number give 0, which is valid, so
 * callers must compare with null and not test for truth.
 */
function valueOf({mode, text}: RateDraft): number | null {
  if (!hasNumber(mode)) return 0;
  return mode === 'share' ? parseShare(text) : parseSum(text);
}

export function parseRate(draft: RateDraft): RateChange {
  const {work_type_id, mode} = draft;
  const value = valueOf(draft);
  if (value !== null) return {work_type_id, mode, value};
  throw new DomainError(
    mode === 'share' ? 'Доля - число от 0 до 100 %, до сотых' : 'Сумма в рублях, до копеек',
  );
}

/** Half a kopeck goes to the crew. */
export function brigadePrice(mode: DraftMode, value: number, base: Money | null): Money | null {
  // A fixed sum holds even where the owner has no price.
  if (mode === 'fixed') return value;
  if (mode !== 'share' || base === null || base < 0) return null;
  // Adding half of WHOLE before the floor rounds to the nearest kopeck: for 50 % of 3 it is (15
  // 000 + 5 000) / 10 000 = 2.
  return Math.floor((base * value + WHOLE / 2) / WHOLE);
}

/** The owner's price, of which a share is taken. */
export function ownerBase(rate: Rate): Money | null {
  // A base price of 0 counts as set and is not replaced by owner_price.
  return rate.base_price ?? rate.owner_price;
}

/**
 * Null is a known source here; undefined means that the rate came without the field. An empty list
 * gives false, since every() alone would say true.
 */
export function perObjectSupported(rates: readonly Rate[]): boolean {
  return rates.length > 0 && rates.every(rate => rate.source !== undefined);
}

/** An empty list says nothing against the server's rates by object. */
export function isObjectMode(rates: readonly Rate[], object: string | undefined): boolean {
  return Boolean(object) && (rates.length === 0 || perObjectSupported(rates));
}

export function percentText(value: number): string {
  return qtyWithUnit(value / 100, '%');
}

/**
 * Without a default mode the crew has no price, and a default share without a base shows the
 * percent alone.
 */
export function inheritLabel(rate: Rate): string {
  const {default_mode: mode = 'none', default_value: value = 0} = rate;
  if (mode === 'none') return 'как у бригады: без цены';
  if (mode === 'fixed') return `как у бригады: ${formatRub(value)}`;
  const price = brigadePrice(mode, value, ownerBase(rate));
  return `как у бригады: ${percentText(value)}${price === null ? '' : ` = ${formatRub(price)}`}`;
}

export function toDraft(rate: Rate, objectMode = false): RateDraft {
  // In object mode the rate's own mode and value are dropped unless the object itself set them, so
  // an inherited number doesn't look like the object's own.
  const mode = objectMode && rate.source !== 'object' ? 'inherit' : rate.mode;
  const text = hasNumber(mode) ? kopecksToInput(rate.value) : '';
  return {work_type_id: rate.work_type_id, mode, text};
}

/**
 * The text survives a switch between share and fixed without conversion: 50 % becomes 50 ₽.
 */
export function withMode(draft: RateDraft, mode: DraftMode): RateDraft {
  return {...draft, mode, text: hasNumber(mode) ? draft.text : ''};
}

export function allShare(drafts: readonly RateDraft[], percent: number | string): RateDraft[] {
  // Rounding clears the floating-point tail: 1.1 * 100 is slightly over 110.
  const share = typeof percent === 'number' ? Math.round(percent * 100) : parseShare(percent);
  // The range is tested in the positive and then negated so that NaN is refused too; share < 0 ||
  // share > WHOLE would let it through.
  if (share === null || !(share >= 0 && share <= WHOLE)) {
    throw new DomainError('Свой процент - число от 0 до 100');
  }
  return drafts.map(draft => ({...draft, mode: 'share', text: kopecksToInput(share)}));
}

export function allInherit(drafts: readonly RateDraft[]): RateDraft[] {
  return drafts.map(draft => withMode(draft, 'inherit'));
}

export function changedRates(
  rates: readonly Rate[],
  drafts: readonly RateDraft[],
  objectMode = false,
): RateChange[] {
  const stored = new Map(rates.map(rate => [rate.work_type_id, rate]));
  // Parsing comes before the filter, so an invalid row throws even if the others are fine, and no
  // partial list is returned.
  return drafts.map(parseRate).filter(({work_type_id, mode, value}) => {
    const rate = stored.get(work_type_id);
    if (!rate) return true;
    // An inherited rate has nothing of its own to compare with: choosing a mode for it is a change
    // even if the number is the same, and leaving it inherited is none.
    if (objectMode && rate.source !== 'object') return mode !== 'inherit';
    return mode !== rate.mode || value !== rate.value;
  });
}

/** Null while a row holds no valid number. */
export function changedCount(
  rates: readonly Rate[],
  drafts: readonly RateDraft[],
  objectMode: boolean,
): number | null {
  // Checked first because changedRates would throw on such a row.
  if (drafts.some(draft => valueOf(draft) === null)) return null;
  return changedRates(rates, drafts, objectMode).length;
}

/**
 * Inherit is handled first: valueOf would give 0 for it and brigadePrice null, and the crew's
 * default would not be shown.
 */
export function ratePreview(draft: RateDraft, rate: Rate): string {
  if (draft.mode === 'inherit') return inheritLabel(rate);
  const value = valueOf(draft);
  if (value === null) return 'укажите число';
  const price = brigadePrice(draft.mode, value, ownerBase(rate));
  return price === null ? 'бригада цену не видит' : `бригаде ${formatRub(price)}`;
}

const BASE_SOURCES = {object: ' · на объекте', work_type: ' · вида работ'};

export function basePriceLine(rate: Rate): string {
  const base = ownerBase(rate);
  if (base === null) return 'ваша цена не задана';
  return `ваша цена ${formatRub(base)}${rate.base_source ? BASE_SOURCES[rate.base_source] : ''}`;
}

/**
 * A missing price of the owner is said in words, a missing price of the crew is left out.
 */
export function objectPriceLine(name: string, prices: Rate['objects'][number]): string {
  const {base_price: base, brigade_price: price} = prices;
  const own = base === null ? 'цены нет' : formatRub(base);
  return `${name}: ${own}${price === null ? '' : ` → бригаде ${formatRub(price)}`}`;
}
