import {and, eq, isNull, like, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import type {Said, Site} from '#/domain';
import {
  asSaid,
  inPassing,
  isForWarehouse,
  isWrongSite,
  nameScore,
  OBJECT_STATUSES,
  siteMeant,
  siteOf,
  sitesLike,
  speaksOf,
  withFlat,
} from '#/domain';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjects} from '#/ledger/objects/objects';
import type {PlaceId} from '#/ledger/stock/places';
import {roomsOn} from './same-room';

/** A finished one is called about leaks, and pays late. */
export const allSites = (db: Database): BuildingObject[] => listObjects(db, OBJECT_STATUSES);

/** Flat 5 is neither house 5 nor flat 25. */
const numbersOf = (place: string): string[] => withFlat(place).match(/(кв\. )?\d+/g) ?? [];

/** The objects on which work stands that he told of by that name; «на даче» has neither names nor numbers, only words. */
export function sitesCalledSo(db: Database, said: Said, id?: string): ReadonlySet<string> {
  const place = withFlat(asSaid(said ?? ''));
  const numbers = numbersOf(place);
  const [names, words] = [/\p{Lu}\p{L}{2,}/gu, /\p{L}{3,}/gu].map(part => place.match(part) ?? []);
  const isNamed = names!.length + numbers.length > 0;
  const called = isNamed ? names! : words!;
  if (!isNamed && called.length === 0) return new Set();
  // What was told there of other places is no name of this one.
  const site = sql<string>`iif(json_valid(${outputs.llm_raw}), ${outputs.llm_raw} ->> '$.site', '')`;
  // To read each answer of ten years takes longer than to look for the word in it.
  const mayBe = [
    ...called.map(word => word.slice(0, -1)),
    ...numbers.map(number => number.replace('кв. ', '')),
  ].map(part => sql`instr(${outputs.llm_raw}, ${part}) > 0`);
  const isThere = and(id ? eq(outputs.object_id, id) : undefined, isNull(outputs.deleted_at));
  const there = db
    .selectDistinct({id: outputs.object_id, site})
    .from(outputs)
    .where(and(isThere, ...mayBe))
    .all()
    .filter(({site}) => {
      const known = numbersOf(site ?? '');
      // Лена has nothing to do with «на Ленина».
      return (
        called.every(word => nameScore(word, site ?? '') > 0) &&
        numbers.every(number => known.includes(number))
      );
    });
  return new Set(there.map(one => one.id));
}

export const wasCalledSo = (db: Database, said: Said, {id}: {id: string}): boolean =>
  sitesCalledSo(db, said, id).has(id);

/** Ольга is called Оля, too, once he has told of «Оля (Ольга)»: «не Оля дала, а Игорь» has only that name of hers. */
export function withShortNames<Place extends Site>(db: Database, sites: readonly Place[]): Place[] {
  const {kind, result_json} = llmJobs;
  // Most answers have brackets, and few of them a name there.
  const isNamed = sql`${result_json} GLOB '* ([^a-zа-яё0-9]*'`;
  const told = db
    .select({answer: result_json})
    .from(llmJobs)
    .where(and(like(kind, 'voice%'), isNamed))
    .all();
  const names = new Set(
    told.flatMap(({answer}) => answer!.match(/\p{Lu}\p{L}+ \(\p{Lu}[\p{L} ]+\)/gu) ?? []),
  );
  return sites.map(site => {
    const his = [...names].filter(name => speaksOf(name, {...site, name: '', address: null}));
    return {...site, customer_name: [site.customer_name, ...his].join(' ') || null};
  });
}

/** «Не Марина дала, а Тимур», or «за дачу, а не за офис». */
export const DENIES = /(?<!\p{L})не\s/iu;

/** «Не от тёти Светы, а от Игоря»; «не на Сбер» is no customer. */
const DENIED = /(?<!\p{L})[Нн]е (?!(?:на|во?) )(?:\p{Ll}+ ){0,2}(\p{Lu}\p{L}+)/gu;

/**
 * Whether he denies one whom none of `known` is called like, short names included: Света may be the Светлана of the books,
 * or any other customer.
 */
export const deniesStranger = (said: string, known: readonly Site[]): boolean =>
  Array.from(said.matchAll(DENIED)).some(
    ([, name = '']) => !known.some(site => speaksOf(name, site)),
  );

/** «Не на Садовую, а на Мира»: where it can't stand. */
export function wrongPlaces(db: Database, words: Said, right: PlaceId): PlaceId[] {
  const said = inPassing(words ?? '');
  const sites = DENIES.test(said) ? withShortNames(db, allSites(db)) : [];
  const site = sites.find(({id}) => id === right);
  if (!site) return [];
  const named = {place: [site.name, site.address].join(' '), customer: site.customer_name};
  const isStrangers = speaksOf(said, site) && deniesStranger(words ?? '', sites);
  const wrong = sites.filter(one =>
    isStrangers ? one.id !== right : isWrongSite(said, named, one),
  );
  return [...wrong.map(({id}) => id), ...(isForWarehouse(said) ? [null] : [])];
}

export const isFlat = (name: string) => /кв\. \d/.test(withFlat(name));

/**
 * «На Вишнёвой у Тамары» is hardly the chosen object, whose work would go on another customer's bill: unless it is called
 * so, or was when work was told there before. «На квартире» is any.
 */
export function isStranger(
  db: Database,
  said: Said,
  chosen: {id: string},
  sites: readonly Site[],
): boolean {
  const place = withFlat(asSaid(said ?? ''));
  // In a new block each flat is a room.
  const isNamed =
    /\p{Lu}\p{L}{2}/u.test(place) ||
    (isFlat(place) && ![...roomsOn(db, chosen.id).values()].some(isFlat));
  return isNamed && sitesLike(said, sites).length === 0 && !wasCalledSo(db, said, chosen);
}

/**
 * Whose it is that he told of: the object that he named, finished or not, else the chosen one. Null while nobody knows
 * whom he means.
 */
export function siteTold(
  db: Database,
  said: Said,
  chosen: {id: string},
  sites: readonly Site[] = allSites(db),
): {id: string} | null {
  // He has booked work there under that name, whoever else is called so.
  if (wasCalledSo(db, said, chosen)) return chosen;
  return isStranger(db, said, chosen, sites) ? null : siteOf(said, chosen, sites);
}

/** A dictated day. */
interface Telling {
  /** On which it stands until another one is chosen. */
  object: {id: string};
  unknownSite?: string | undefined;
  result: {site?: Said};
}

/** The same of a whole day; `isPlaced` once he has said that it belongs where it stands. */
export function siteOfTelling(
  db: Database,
  {object, unknownSite, result: {site}}: Telling,
  {isPlaced}: {isPlaced?: boolean | undefined},
  sites: readonly Site[] = allSites(db),
): {id: string} | null {
  if (isPlaced) return object;
  // One that nobody knew may have been entered since.
  const isUnknown = unknownSite && !wasCalledSo(db, site, object);
  return isUnknown ? siteMeant(site, object, sites) : siteTold(db, site, object, sites);
}
