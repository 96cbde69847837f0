import type {CalledAlso} from './name-search';
import {areTwoPrices} from './room-prices';
import {trimEnd} from './trim-end';

/** A known work that a typed, dictated or imported name is matched against. */
export interface KnownWork extends CalledAlso {
  id: string;
  unit: string;
}

export interface WorkRef extends KnownWork {
  price: number;
}

interface WorkToMatch {
  id?: string | null;
  name: string;
  unit: string | null;
  /** Of works that are equally like it, the one that bears this heading is meant. */
  heading?: string;
}

/** A known work as one of several of its name: «Потолок» of «Грунтовка (Потолок)». */
export interface HeadedWork<Ref extends KnownWork = WorkRef> {
  heading: string;
  work: Ref;
}

export type WorkMatch<Ref extends KnownWork = WorkRef> =
  | {kind: 'same'; ref: Ref}
  | {kind: 'similar'; ref: Ref; score: number; unitDiffers: boolean}
  | {kind: 'none'};

/** The lowest score at which a name counts as similar. */
export const SIMILAR_MIN = 0.75;

const STEM_LENGTH = 5;

const ABBREVIATIONS = new Map([
  ['уст-ка', 'установка'],
  ['уст', 'установка'],
  ['монт', 'монтаж'],
  ['прокл', 'прокладка'],
  ['подкл', 'подключение'],
  ['демонт', 'демонтаж'],
  ['выкл', 'выключатель'],
  ['розет', 'розетка'],
  ['кабел', 'кабель'],
  ['d', 'диаметр'],
  ['ø', 'диаметр'],
  ['диам', 'диаметр'],
]);

const LIST_NUMBER = /^\s*\d+(?:\.\d+)*[.)]\s+/;
const SEPARATORS = /[«»"'„“”`(){}[\]/\\|,;:!?№*=]+/g;
/** «<5 кг» and «>5 кг» are two works. */
const SIGNS = /[<>≤≥+]/g;
/** «3х2,5», whichever sign stands between the numbers. */
const TIMES = /(\d)\s*[×*xх]\s*(?=\d)/g;
const DIAMETER = /^(?:d|ø|диам)\.?(\d.*)$/;
const PIECE_BREAKS = /[.\-\u2010-\u2015−_]+/;
/** A size is no heading: «Сборка щита (до 24 модулей)». */
const TOLD_APART = /^(.+) \(([^()\d]+)\)$/;
const WORD = /^\p{L}+$/u;
/** Of a word that keeps three letters: «стен», «стены» and «стенам» are one. */
const ENDING =
  /(?<=\p{L}{3})(?:ами|ями|ов|ев|ей|ам|ям|ах|ях|ом|ем|ой|ый|ий|ая|яя|ое|ее|ые|ие|ую|юю|[аеиоуыэюяйь])$/u;

export function withoutListNumber(text: string): string {
  return text.replace(LIST_NUMBER, ' ').trim();
}

/** May be empty: `workNameKey` tells such names apart as well. */
export function normalizeWorkName(name: string): string {
  return name
    .toLowerCase()
    .replaceAll('ё', 'е')
    .replaceAll('шпатл', 'шпакл')
    .replace(LIST_NUMBER, ' ')
    .replace(TIMES, '$1х')
    .replace(SEPARATORS, ' ')
    .replace(SIGNS, ' $& ')
    .split(/\s+/)
    .flatMap(fullWords)
    .join(' ');
}

/** Two names with one key are one work, in one unit. */
export function workNameKey(name: string): string {
  return normalizeWorkName(name) || name.trim().replace(/\s+/g, ' ').toLowerCase();
}

export function workKey({name, unit}: {name: string; unit: string}): string {
  return `${workNameKey(name)}\0${unit}`;
}

function fullWords(written: string): string[] {
  const word = trimEnd(written, '.');
  const full = ABBREVIATIONS.get(word);
  if (full) return [full];
  const diameter = DIAMETER.exec(word)?.[1];
  const pieces = (diameter ?? word)
    .split(PIECE_BREAKS)
    .filter(piece => piece !== '')
    .map(piece => ABBREVIATIONS.get(piece) ?? piece);
  return diameter === undefined ? pieces : ['диаметр', ...pieces];
}

/** «Розетки» and «розетка» are one stem. */
function stemOf(word: string): string {
  return WORD.test(word) ? word.replace(ENDING, '').slice(0, STEM_LENGTH) : word;
}

function stemsOf(normalName: string): Set<string> {
  return new Set(normalName === '' ? [] : normalName.split(' ').map(stemOf));
}

/** What is done, which comes first in a work's name: «Штукатурка стен», «Штукатурка откосов». */
export function kindOfWork(name: string): string {
  return stemOf(normalizeWorkName(name).split(' ')[0] ?? '');
}

/** Dice coefficient, raised when one name's words all stand in the other. Only equal names reach 1. */
function likeness(common: number, sizeA: number, sizeB: number): number {
  if (common === 0) return 0;
  const dice = (2 * common) / (sizeA + sizeB);
  return common === Math.min(sizeA, sizeB) ? (1 + dice) / 2 : dice;
}

export function nameSimilarity(a: string, b: string): number {
  const stemsA = stemsOf(normalizeWorkName(a));
  const stemsB = stemsOf(normalizeWorkName(b));
  const common = [...stemsA].filter(stem => stemsB.has(stem)).length;
  return likeness(common, stemsA.size, stemsB.size);
}

/** Whether all words of the name stand in the other, so that it doesn't tell the two apart. */
export function isContainedIn(name: string, other: string): boolean {
  const stems = stemsOf(normalizeWorkName(other));
  return [...stemsOf(normalizeWorkName(name))].every(stem => stems.has(stem));
}

/** Whether the name is one of several that another unites: «Точка водоснабжения / канализации». */
export function isOneOfUnited(name: string, united: string): boolean {
  const parts = united.split('/').map(part => normalizeWorkName(part).split(' '));
  const choices = parts.map((words, index) => stemOf(words.at(index === 0 ? -1 : 0) ?? ''));
  const stems = stemsOf(normalizeWorkName(name));
  const chosen = choices.filter(choice => stems.has(choice));
  return chosen.length > 0 && chosen.length < choices.length;
}

/**
 * Known works prepared for matching many names: each known name is normalised once, not once a
 * name. Works met on the way can be added, and later names match them too.
 */
export class WorkIndex<Ref extends KnownWork> {
  private readonly works: {ref: Ref; stemCount: number}[] = [];
  private readonly byId = new Map<string, Ref>();
  private readonly byName = new Map<string, Ref[]>();
  private readonly byOtherName = new Map<string, Ref[]>();
  private readonly positionsByStem = new Map<string, number[]>();
  /** By the name that they share but for what stands in brackets behind it. */
  private readonly toldApart = new Map<string, HeadedWork<Ref>[]>();

  constructor(refs: readonly Ref[]) {
    for (const ref of refs) this.add(ref);
  }

  add(ref: Ref): void {
    const stems = stemsOf(normalizeWorkName(ref.name));
    const position = this.works.push({ref, stemCount: stems.size}) - 1;
    if (!this.byId.has(ref.id)) this.byId.set(ref.id, ref);
    append(this.byName, workNameKey(ref.name), ref);
    for (const name of ref.other_names ?? []) append(this.byOtherName, workNameKey(name), ref);
    const [, bareName, heading] = TOLD_APART.exec(ref.name) ?? [];
    if (bareName && heading) {
      append(this.toldApart, workNameKey(bareName), {heading, work: ref});
    }
    for (const stem of stems) append(this.positionsByStem, stem, position);
  }

  /** The work that the name and unit mean; of namesakes, the one added first. */
  named({name, unit}: Pick<WorkToMatch, 'name' | 'unit'>): Ref | null {
    return (unit && this.namesakes(name).find(ref => ref.unit === unit)) || null;
  }

  /** The unit of a work that was named without one, where the name leaves no choice. */
  unitOf(name: string): string | null {
    const [only, ...others] = this.namesakes(name);
    return only && others.length === 0 ? only.unit : null;
  }

  withId(id: string | null | undefined): Ref | null {
    return (id && this.byId.get(id)) || null;
  }

  /** The works like «Грунтовка (Стены)» for the name «Грунтовка». */
  headedWorks(name: string): readonly HeadedWork<Ref>[] {
    return this.toldApart.get(workNameKey(name)) ?? [];
  }

  match(item: WorkToMatch): WorkMatch<Ref> {
    const same = this.withId(item.id) ?? this.named(item);
    if (same) return {kind: 'same', ref: same};
    const namesakes = this.namesakes(item.name);
    if (namesakes[0]) return {kind: 'similar', ref: namesakes[0], score: 1, unitDiffers: true};

    return this.mostSimilar(item);
  }

  private namesakes(name: string): readonly Ref[] {
    const key = workNameKey(name);
    return this.byName.get(key) ?? this.byOtherName.get(key) ?? [];
  }

  private mostSimilar({name, unit, heading = ''}: WorkToMatch): WorkMatch<Ref> {
    const stems = stemsOf(normalizeWorkName(name));
    const isUnderHeading = (ref: Ref) =>
      heading !== '' && workNameKey(TOLD_APART.exec(ref.name)?.[2] ?? '') === workNameKey(heading);
    const common = new Uint16Array(this.works.length);
    for (const stem of stems) {
      for (const position of this.positionsByStem.get(stem) ?? []) common[position]!++;
    }
    let best: WorkMatch<Ref> = {kind: 'none'};
    let bestScore = 0;
    this.works.forEach(({ref, stemCount}, position) => {
      const score = likeness(common[position]!, stems.size, stemCount);
      if (score < SIMILAR_MIN || score < bestScore || (unit && ref.unit !== unit)) return;
      if (score === bestScore && !isUnderHeading(ref)) return;
      if (areTwoPrices(name, ref.name)) return;
      bestScore = score;
      best = {kind: 'similar', ref, score, unitDiffers: unit === null};
    });
    return best;
  }
}

function append<Key, Value>(lists: Map<Key, Value[]>, key: Key, value: Value): void {
  const list = lists.get(key);
  if (list) list.push(value);
  else lists.set(key, [value]);
}

/** Matches one work; for a list of names build one `WorkIndex` and ask it for each. */
export function matchWork<Ref extends KnownWork>(
  item: WorkToMatch,
  refs: readonly Ref[],
): WorkMatch<Ref> {
  return new WorkIndex(refs).match(item);
}
