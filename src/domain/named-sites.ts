import {normalizeName} from './audit-names';
import type {ObjectStatus} from './enumerations';
import {withoutEnding, withoutFleeting, wordsIn} from './told-words';

/** What declension changes: «Ивановича» is no «Ивановна». */
const CASE_ENDING = /^(?:[ое]го|[аеиоуыэюяйьмх]{0,3})$/;

/** Whether two words are one name of a person or a place in different cases. */
function isOneName(a: string, b: string): boolean {
  if (a[0] !== b[0]) return false;
  let same = 0;
  while (same < a.length && a[same] === b[same]) same += 1;
  const isDeclined = same > 1 && [a, b].every(word => CASE_ENDING.test(word.slice(same)));
  return isDeclined || withoutFleeting(withoutEnding(a)) === withoutFleeting(withoutEnding(b));
}

/** How many of the words name a person or a place that bears `name`. */
export function nameScore(said: string, name: string): number {
  const named = wordsIn(name);
  return wordsIn(said).filter(word => named.some(other => isOneName(word, other))).length;
}

/** «Мише» and «Миша за два дня» name the same one, «Коле отдал» and «за замок отдал» don't. */
export function namesSame(some: string, others: string): boolean {
  const isWithin = (one: string, other: string) =>
    nameScore(one, other) > 0 && nameScore(one, other) === wordsIn(one).length;
  return isWithin(some, others) || isWithin(others, some);
}

/** What an object is called by. */
export interface Site {
  id: string;
  name: string;
  customer_name: string | null;
  address: string | null;
  status: ObjectStatus;
}

const wordsOf = ({name, customer_name, address}: Site) => [name, customer_name, address].join(' ');

/** «В 12-й квартире», or «в квартире 12», is «кв. 12»; «Москворецкая 5» has none. */
export const withFlat = (said: string): string =>
  said.replaceAll(/(\d+)(?:-\p{L}+)?\s+кв\p{L}*|(?<!\p{L})кв\p{L}*\.?\s*(\d+)/giu, 'кв. $1$2');

/** «Улица» and «дом», which only some write in an address. */
const OF_ADDRESS = /(?<!\p{L})ул(?:ица)?(?!\p{L})\.?|(?<=[\s,])д(?:ом)?\.?\s*(?=\d)/giu;

/** «Мира 8, кв. 12» and «мира 8 кв 12» have the same, and «Мира 1 25» has another than «Мира 12 5». */
export const siteKey = (name: string): string =>
  normalizeName(name.replace(OF_ADDRESS, '').replace(/(\d)[\s,]+(?=\d)/g, '$1/')).replace(
    /(?<!\d)\.|\.(?!\d)/g,
    '',
  );

const numbersIn = (text: string): string[] => text.match(/\d+/g) ?? [];

const patronymicsIn = (text: string): string[] =>
  text.match(/\p{Lu}\p{L}+?(?=(?:[ое]вич|[ое]вн|ичн)\p{L}{0,2}(?!\p{L}))/gu) ?? [];

/** «Садовая 5, кв. 33» is no «Садовая 5, кв. 17», but «Садовая 5» may be. */
const areApart = (some: readonly string[], others: readonly string[]): boolean =>
  some.some(one => !others.includes(one)) && others.some(one => !some.includes(one));

/**
 * How many of the words and numbers are the object's: «на Мира 8» is neither «Мира 5» nor «Кафе на Мира», and Сергей
 * Иванович no Сергей Николаевич. «На 21» names none but the house.
 */
function likeness(called: string, site: Site): number {
  const [said, own] = [withFlat(called), wordsOf(site)];
  const names = nameScore(said, own);
  if (names === 0 && wordsIn(said).length > 0) return 0;
  if ([numbersIn, patronymicsIn].some(partsIn => areApart(partsIn(said), partsIn(own)))) return 0;
  return names + numbersIn(said).filter(number => numbersIn(own).includes(number)).length;
}

/** Whether he names the object or its customer. */
export const speaksOf = (said: string, site: Site): boolean => likeness(said, site) > 0;

/** «Не у Павла, а у Галины»: he names both, and hers is right. */
export const isNamedWrong = (said: string, right: Said, site: Site): boolean =>
  Boolean(right) && speaksOf(said, site) && !speaksOf(right!, site);

/** «Не Марина, а Тимур», «не на Садовую, а на Мира»: the same of the place or the customer that is right. */
export const isWrongSite = (
  said: string,
  right: {place: Said; customer: Said},
  site: Site,
): boolean =>
  isNamedWrong(said, right.customer, {...site, name: '', address: null}) ||
  isNamedWrong(said, right.place, {...site, customer_name: null});

const PLACES = /(?:^|\s)(?:[Нн]а|[Вв]о?)\s+(\p{Lu}\p{L}{2,})/gu;
/** «У Вали», or «у тёти Вали». */
const PEOPLE = /(?:^|\s)[Уу]\s+(?:\p{Ll}+\s+)?(\p{Lu}\p{L}{2,})/gu;

/** «У Кати (Екатерины)»: by the short name that the books have, and at another object of his by the full one. */
function asKnown<Place extends Site>(called: string, sites: readonly Place[]) {
  const names = Array.from(called.matchAll(/(\S+)\s*\((.+?)\)/g), ([both, short, full]) => {
    return {both, short: short!, full: full!, known: sites.filter(site => speaksOf(short!, site))};
  });
  return (site: Place): string =>
    names.reduce((said, {both, short, full, known}) => {
      const isHis = (one: Place) => !one.customer_name || one.customer_name === site.customer_name;
      const isFull = !known.includes(site) && (known.length === 0 || known.some(isHis));
      return said.replace(both, isFull ? full : short);
    }, called);
}

/** Without the full name that the answer has added. */
export const asSaid = (called: string): string => called.replace(/ ?\(.*?\)/g, '');

/** «На складе» is where something lies. */
export const isForWarehouse = (said: Said): boolean => /на склад(?!е)/i.test(said ?? '');

/**
 * Those that have most of the words; of several, those in work. «На Мичурина у Сергея» isn't his flat in Лесная, and «на
 * Лесной у Кирилла» no other customer's: who names both a place and a person means an object that has both, as far as
 * the books know its customer.
 */
function likeliest<Place extends Site>(called: string, sites: readonly Place[]): Place[] {
  const saidOf = asKnown(called, sites);
  const hasAll = (names: RegExp, site: Place) =>
    Array.from(saidOf(site).matchAll(names)).every(([, name = '']) => speaksOf(name, site));
  const isOpen = called.search(PLACES) < 0 && sites.some(site => hasAll(PEOPLE, site));
  // Where an object is called by its customer alone, nobody knows its place yet.
  const isPlaced = ({name, customer_name, address}: Place) =>
    Boolean(address) || name !== customer_name;
  const isMeant = (site: Place) =>
    isOpen ||
    ((!isPlaced(site) || hasAll(PLACES, site)) && (!site.customer_name || hasAll(PEOPLE, site)));
  // Years of books have hundreds, of which he names few.
  const scored = sites
    .map(site => ({site, score: likeness(saidOf(site), site)}))
    .filter(({site, score}) => score > 0 && isMeant(site));
  const most = Math.max(1, ...scored.map(({score}) => score));
  const best = scored.flatMap(({site, score}) => (score === most ? site : []));
  const inWork = best.filter(({status}) => status === 'active');
  return inWork.length > 0 ? inWork : best;
}

export type Said = string | null | undefined;

/** «Новую краску», but not «на новую», is no place, and «лампа для света» none of Света; «Юрий» is a name. */
const OF_THINGS =
  /(?<!(?:^|\s)(?:на|во?|у)\s)(?:^(?!\p{Lu}\p{L}*ий(?!\p{L}))|(?<!\p{L})(?=\p{Ll}))\p{L}+(?:[ыио]й|[ая]я|[ую]ю|[ое]е|[ыи]е|[ыи]х|[ое]го)(?!\p{L})|(?<!\p{L})свет(?:а|у|ом|е)?(?!\p{L})/gu;

/**
 * Free words name shops, banks, sums and things, too: «в Леруа на дачу» is no new place, and «новую канистру» none in
 * Новая улица.
 */
export const inPassing = (words: string): string =>
  words.replaceAll(OF_THINGS, '').toLowerCase().replaceAll(/\d+/g, '');

/** What was bought «в магазине» is for no customer's shop, but an advance may have come from there. */
export const spentInPassing = (words: string): string =>
  inPassing(words).replaceAll(/(?<!\p{L})в (?:\p{L}+ом )?магазине?(?!\p{L})/gu, '');

/**
 * «На Парковой, на Садовой»: for each place that he told of in one breath, the objects that it may be. «У Ольги, Чехова
 * 9, кв. 2» is one.
 */
const sitesNamed = <Place extends Site>(said: Said, sites: readonly Place[]): Place[][] =>
  (said ?? '').split(/,(?=\s*(?:на|во?|у)\s)|\sи\s/).map(part => likeliest(part, sites));

/** Those that he has clearly named, by their names, customers or addresses. */
export const sitesCalled = <Place extends Site>(said: Said, sites: readonly Place[]): Place[] => [
  ...new Set(sitesNamed(said, sites).flatMap(named => (named.length === 1 ? named : []))),
];

/** Which he may have meant, the chosen one among them: «у Ольги» may be her flat or her dacha. */
export const sitesLike = <Place extends Site>(said: Said, sites: readonly Place[]): Place[] => [
  ...new Set(sitesNamed(said, sites).flat()),
];

/** The object that he named, where it is another than the chosen one. */
export function siteMeant<Place extends Site>(
  said: Said,
  chosen: {id: string},
  sites: readonly Place[],
): Place | null {
  const [meant, ...more] = sitesCalled(said, sites);
  return meant && more.length === 0 && meant.id !== chosen.id ? meant : null;
}

/**
 * Of one that isn't open only the customer can be meant in passing: years of books have many flats. Where nobody knows
 * whose the chosen one is, he may as well be its own.
 */
export function orCustomers<Place extends Site>(
  sites: readonly Place[],
  chosen: {id: string},
  isOpen: (site: Place) => boolean,
): Place[] {
  const isKnown = sites.some(({id, customer_name}) => id === chosen.id && customer_name);
  const closed = (site: Place) => (isKnown ? {...site, name: '', address: null} : []);
  return sites.flatMap(site => (isOpen(site) || site.id === chosen.id ? site : closed(site)));
}

/** Of which he speaks: the chosen one, unless he names another; null where that may be one of several. */
export function siteOf(
  said: Said,
  chosen: {id: string},
  sites: readonly Site[],
): {id: string} | null {
  const likely = orCustomers(sites, chosen, ({status}) => status === 'active');
  const like = sitesLike(said, likely);
  const isHere = like.length === 0 || like.some(({id}) => id === chosen.id);
  return siteMeant(said, chosen, sites) ?? (isHere ? chosen : null);
}
