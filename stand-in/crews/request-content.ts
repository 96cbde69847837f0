import {isIsoDate} from '#/domain';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import {checkWorth, lineWorth, requestWorth} from './amounts';
import {OwnerBooks} from './owner-books';
import {crewPrice, crewPriceAt} from './rates';
import type {CrewRequest, Pricing, RatesOf} from './requests';
import {termsOn} from './terms';

type Item = CrewRequest['items'][number];

/** Refuses a day that doesn't exist, and lines that don't fit the kind or the owner's books. */
export function checkContent(store: Store, request: CrewRequest): void {
  const {kind, date, items, materials = [], proposals} = request;
  const books = new OwnerBooks(store, request.space_id);
  if (!isIsoDate(date)) throw new Refusal(422, 'Некорректная дата');
  if (kind === 'work') {
    for (const item of items) checkWork(books, request.object_id, item);
    for (const material of materials) checkMaterial(books, material);
  } else if (materials.length + proposals.length > 0) {
    throw new Refusal(422, 'Расход материала и новые работы бывают только в выработке');
  } else {
    for (const item of items) checkMaterial(books, item);
  }
  checkStorable(store, request);
}

/** Work has two worths: the crew's books take the one, the owner's the other. */
export function checkStorable(
  store: Store,
  request: CrewRequest,
  {prices} = pricingOf(store, request),
): void {
  const {kind, items, space_id} = request;
  checkWorth(items.map(({qty}, index) => ({qty, price: prices[index] ?? 0})));
  if (kind !== 'work') return;
  const books = new OwnerBooks(store, space_id);
  checkWorth(items.map(({qty, ref}) => ({qty, price: books.priceLine(ref!)!.price})));
}

function checkWork(books: OwnerBooks, object: string, {ref, price}: Item): void {
  // A removed line passes: the work may have been done before the owner removed it.
  if (!ref || books.priceLine(ref)?.object_id !== object) {
    throw new Refusal(422, 'Этой работы нет в прайсе объекта');
  }
  if (price !== undefined) throw new Refusal(422, 'Цену работы назначает заказчик');
}

function checkMaterial(books: OwnerBooks, {ref, name, unit}: Item): void {
  if (ref && !books.find('materials', ref))
    throw new Refusal(422, 'Материал не найден у заказчика');
  if (!ref && !(name && unit)) throw new Refusal(422, 'Укажите название и единицу материала');
}

export function pricingOf(store: Store, request: CrewRequest, rates: RatesOf = 'today'): Pricing {
  if (request.frozen) return request.frozen;
  const {kind, member_id, object_id, items, rates_before = {}} = request;
  const before = rates === 'before' ? rates_before : {};
  const books = new OwnerBooks(store, request.space_id);
  function priceOf({ref, price = 0}: Item): number | null {
    if (kind === 'work') {
      return before[ref!] ?? crewPrice(store, member_id, books.priceLine(ref!)!);
    }
    return kind === 'purchase' ? price : 0;
  }
  return {prices: items.map(priceOf), terms: termsOn(store, member_id, object_id).value};
}

/**
 * The rates of the work's day, whenever it is sent. Till that day is over they are those of the moment, which a
 * correction keeps.
 */
export function ratesOfDay(
  {store, clock}: Services,
  request: CrewRequest,
  last: CrewRequest | undefined,
): Record<string, number> {
  const {kind, member_id, items, date, space_id} = request;
  if (kind !== 'work') return {};
  const books = new OwnerBooks(store, space_id);
  const dayEnd = new Date(`${date}T23:59:59.999`).toISOString();
  const [at] = [dayEnd, clock.now()].sort();
  const prices = items.map(({ref}) => {
    const line = books.priceLine(ref!)!;
    return crewPriceAt(store, member_id, {...line, price: books.priceAt(line, at!)}, at!);
  });
  const kept = last?.date === date ? last.rates_before : {};
  return {...ratesIn(request, {prices}), ...kept};
}

/** Works that had no rate get the next one that is agreed. */
export function ratesIn(
  {kind, items}: CrewRequest,
  {prices}: Pick<Pricing, 'prices'>,
): Record<string, number> {
  if (kind !== 'work') return {};
  return Object.fromEntries(
    items.flatMap(({ref}, index) => (prices[index] == null ? [] : [[ref!, prices[index]]])),
  );
}

/** What the crew would get by the rates of before; undefined where they are today's. */
export function totalBefore(store: Store, request: CrewRequest): number | undefined {
  if (request.kind !== 'work' || request.frozen) return undefined;
  const [today, before] = (['today', 'before'] as const).map(rates =>
    requestWorth(
      crewLines(store, request, pricingOf(store, request, rates)).map(({amount}) => amount),
    ),
  );
  return before === today ? undefined : before;
}

/** The lines at the crew's prices, under the names that the owner's books give them. */
export function crewLines(store: Store, request: CrewRequest, {prices}: Pricing) {
  const books = new OwnerBooks(store, request.space_id);
  const cardOf = (ref: string) =>
    request.kind === 'work' ? books.priceLine(ref)!.work : books.find('materials', ref)!;
  return request.items.map((item, index) => {
    const {ref = null, qty} = item;
    const {name = null, unit = null} = ref ? cardOf(ref) : item;
    const price = prices[index] ?? null;
    return {ref, name, unit, qty, price, amount: price === null ? null : lineWorth(qty, price)};
  });
}
