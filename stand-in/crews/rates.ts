/*
 * Lists and sets what a crew is paid per type of work, and turns those rates into prices. A rate
 * is an agreement on a member, a work type and optionally an object; it is written through `agree`
 * and read through inForce or wasInForce, with NO_PAY standing in where there is none. Prices are
 * all worked out in priceBy, so the lists, crewPrice and crewPriceAt follow the same rounding.
 */
import {z} from 'zod';
import {inRussian} from '#/domain';
import type {Rate} from '#/server/formats/team/crews';
import {RateMode} from '#/server/formats/team/crews';
import {AnyUuid, Count} from '#/server/formats/team/values';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {MIB, readQuery} from '../frame/incoming';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import {agree, inForce, INHERIT_NEEDS_OBJECT, wasInForce} from './agreements';
import type {Crew} from './crew';
import {ownCrew} from './crew';
import type {PriceLine} from './owner-books';
import {OwnerBooks} from './owner-books';

type Pay = Pick<Rate, 'mode' | 'value'>;

const NO_PAY: Pay = {mode: 'none', value: 0};
/**
 * Shares are in hundredths of a percent: 10_000 is 100 % and 2_550 is 25.5 %.
 */
const WHOLE_SHARE = 10_000;
/**
 * In kopecks, which makes it the 1 000 000 ₽ of the message below.
 */
const HIGHEST_PRICE = 100_000_000;

export const CrewPrice = Count.refine(
  price => price <= HIGHEST_PRICE,
  'Цена бригады - не больше 1 000 000 ₽',
);

/**
 * The meaning of `value` depends on the mode: a share stops at WHOLE_SHARE, while a fixed price
 * may go up to HIGHEST_PRICE. It must be sent for `none` and `inherit` too, though it isn't used
 * there.
 */
const RateChange = z
  .object({work_type_id: AnyUuid, mode: z.enum([...RateMode.options, 'inherit']), value: CrewPrice})
  .refine(({mode, value}) => mode !== 'share' || value <= WHOLE_SHARE, 'Доля - не больше 100 %');

/**
 * `inherit` is a choice for one object, so a change without object_id may not contain it. A single
 * such rate fails the whole body.
 */
const RateChanges = z
  .object({object_id: AnyUuid.optional(), rates: z.array(RateChange)})
  .refine(
    ({object_id, rates}) => object_id || rates.every(rate => rate.mode !== 'inherit'),
    INHERIT_NEEDS_OBJECT,
  );

const RatesQuery = z.object({object: AnyUuid.optional()});

export const rates: Family = {
  routes: [
    route('GET /razu/spaces/:space/members/:member/rates', {
      access: 'account',
      read: incoming => readQuery(incoming, RatesQuery),
      answer: (call, {object}) => ({
        rates: listRates(call.store, ownCrew(call), object),
      }),
    }),
    route('PUT /razu/spaces/:space/members/:member/rates', {
      access: 'account',
      maxBytes: MIB,
      json: RateChanges,
      answer(call, {object_id: object, rates}) {
        const crew = ownCrew(call);
        let changed = 0;
        for (const {work_type_id: subject, mode, value} of rates) {
          // `inherit` passes null, that is, no pay of its own, whereas `none` is an explicit rate
          // of no pay. Using NO_PAY drops whatever value came along with `none`, so it is stored
          // as 0.
          const pay = mode === 'inherit' ? null : mode === 'none' ? NO_PAY : {mode, value};
          if (agree(call, {member: crew.id, subject, object}, pay)) changed++;
        }
        return {changed, rates: listRates(call.store, crew, object)};
      },
    }),
  ],
};

/** What the crew gets for a unit of the line today; null without a rate. */
export function crewPrice(store: Store, member: string, line: PriceLine): number | null {
  return priceBy(payFor(store, member, line.work_type_id, line.object_id).value, line.price);
}

/** What it got for it at an earlier moment, of the price that the line is given with. */
export function crewPriceAt(
  store: Store,
  member: string,
  line: PriceLine,
  at: string,
): number | null {
  const topic = {member, subject: line.work_type_id, object: line.object_id};
  return priceBy(wasInForce(store, topic, at, NO_PAY), line.price);
}

/** On the line's object alone. */
export function fixCrewPrice(
  services: Services,
  member: string,
  line: PriceLine,
  value: number,
): void {
  const pay: Pay = {mode: 'fixed', value};
  agree(services, {member, subject: line.work_type_id, object: line.object_id}, pay);
}

/**
 * Without an object this asks for the crew's general rate on the work type.
 */
function payFor(store: Store, member: string, workType: string, object?: string) {
  return inForce(store, {member, subject: workType, object}, NO_PAY);
}

/**
 * A fixed price needs no owner's price, but a share of an unknown one is null. `none` also gives
 * null rather than 0, which lets callers tell "no rate" from "free".
 */
function priceBy({mode, value}: Pay, base: number | null): number | null {
  if (mode === 'fixed') return value;
  if (mode === 'none' || base === null) return null;
  // Adding half of WHOLE_SHARE before the floor rounds halves up: 50 % of 101 is (505_000 + 5_000)
  // / 10_000 = 51.
  return Math.floor((base * value + WHOLE_SHARE / 2) / WHOLE_SHARE);
}

function listRates(store: Store, crew: Crew, object: string | undefined): Rate[] {
  const books = new OwnerBooks(store, crew.space_id);
  const lines = (object ? [object] : crew.objects).flatMap(id => books.priceList(id));
  // One row per work type, taken from the last line that has it. The other lines aren't lost: each
  // row lists every line of its type under `objects`.
  const oneOfEachWork = new Map(lines.map(line => [line.work_type_id, line])).values();
  return [...oneOfEachWork]
    .map(line => ({
      ...(object ? objectRate(store, crew, line) : generalRate(store, crew, line)),
      objects: lines
        .filter(other => other.work_type_id === line.work_type_id)
        .map(other => figuresOf(store, crew, other)),
    }))
    .sort((a, b) => inRussian(a.name, b.name));
}

/**
 * Here the base is the work type's default price, since a general rate isn't tied to an object's
 * price list.
 */
function generalRate(store: Store, crew: Crew, {work}: PriceLine): Omit<Rate, 'objects'> {
  const {value: pay, updated_at} = payFor(store, crew.id, work.id);
  return {
    work_type_id: work.id,
    name: work.name,
    unit: work.unit,
    owner_price: work.default_price,
    base_price: work.default_price,
    base_source: 'work_type',
    ...pay,
    brigade_price: priceBy(pay, work.default_price),
    updated_at,
  };
}

function objectRate(store: Store, crew: Crew, line: PriceLine): Omit<Rate, 'objects'> {
  const general = generalRate(store, crew, line);
  // `origin` is what inForce tells besides the pay. It is spread after the general rate so that
  // its updated_at replaces the general one.
  const {value: pay, ...origin} = payFor(store, crew.id, line.work_type_id, line.object_id);
  // Starts from the general rate and overrides it with the object's price and pay; the general
  // mode and value survive as default_mode and default_value.
  return {
    ...general,
    base_price: line.price,
    base_source: 'object',
    ...pay,
    brigade_price: priceBy(pay, line.price),
    ...origin,
    default_mode: general.mode,
    default_value: general.value,
  };
}

function figuresOf(store: Store, crew: Crew, line: PriceLine): Rate['objects'][number] {
  return {
    object_id: line.object_id,
    object_work_id: line.id,
    base_price: line.price,
    base_source: 'object',
    brigade_price: crewPrice(store, crew.id, line),
  };
}
