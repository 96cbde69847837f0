import type {CalledAlso} from '#/domain';
import {
  namesOf,
  normalizeName,
  similarMaterials,
  SHORTEST_WORD,
  withoutEnding,
  withoutFleeting,
  wordsIn,
} from '#/domain';

export interface MaterialMatch<Material> {
  material: Material | null;
  /** 1 for the same name, less for the only one like it, 0 for none. */
  confidence: number;
}

const NO_MATCH = {material: null, confidence: 0};
/** Below `LOW_CONFIDENCE`: the user is always asked to look at it. */
const SIMILAR_CONFIDENCE = 0.6;

/** The one material that a recognised name can mean; of several, none is guessed. */
export function matchMaterial<Material extends CalledAlso>(
  name: string,
  materials: readonly Material[],
): MaterialMatch<Material> {
  const key = normalizeName(name);
  if (!key) return NO_MATCH;
  const same = materials.filter(card => namesOf(card).some(own => normalizeName(own) === key));
  if (same.length > 0) return theOnly(same, 1);
  return theOnly(similarMaterials(name, materials), SIMILAR_CONFIDENCE);
}

function theOnly<Material>(found: Material[], confidence: number): MaterialMatch<Material> {
  return found.length === 1 ? {material: found[0]!, confidence} : NO_MATCH;
}

/** The card that an answer names by its id, or by its very name. */
export function cardMeant<Material extends CalledAlso & {id: string}>(
  id: string | null,
  name: string,
  materials: readonly Material[],
): Material | null {
  const known = materials.find(card => card.id === id);
  if (known) return known;
  const {material, confidence} = matchMaterial(name, materials);
  return confidence === 1 ? material : null;
}

/** A line of a paper or a telling, with the card that it may mean. */
export interface NamedGoods {
  name: string;
  material_match: string | null;
}

/** Whether two lines may speak of the same material: two cards are never one, however alike their names are. */
export const areSameGoods = (one: NamedGoods, other: NamedGoods): boolean =>
  one.material_match && other.material_match
    ? one.material_match === other.material_match
    : matchMaterial(one.name, [other]).material !== null;

const MOST_CANDIDATES = 5;
const COMPARED_LETTERS = 4;

/** Without the ending of a short word: it is among the letters that are compared. */
const stem = (word: string): string =>
  word.length > COMPARED_LETTERS + 1 ? word : withoutEnding(word);

/** «штробил» and «штроба» are one word, and so are «на даче» and «Дача». */
export function similar(a: string, b: string): boolean {
  const [one, other] = [stem(a), stem(b)];
  const letters = Math.min(COMPARED_LETTERS, one.length, other.length);
  const isAlike = letters >= SHORTEST_WORD && one.slice(0, letters) === other.slice(0, letters);
  return isAlike || (one !== '' && withoutFleeting(one) === withoutFleeting(other));
}

const ADJECTIVE = /(?:[ыио]й|[ая]я|[ую]ю|[ое]е|[ыи]е|[ыи]х|[ое]го)$/;

/** Whether the very thing stands in a name, and not one like it: «плитка» is in no «Клей плиточный». */
export function namesThing(said: string, name: string): boolean {
  const root = (word: string) => stem(word).slice(0, COMPARED_LETTERS + 1);
  const named = wordsIn(name).map(root);
  return wordsIn(said).some(word => !ADJECTIVE.test(word) && named.includes(root(word)));
}

export function matchScore(said: string, workName: string): number {
  const named = wordsIn(workName);
  return wordsIn(said).filter(word => named.some(other => similar(word, other))).length;
}

/** The chosen work, then those that share the most words with what was said. */
export function workCandidates<Work extends CalledAlso & {id: string}>(
  said: string,
  works: readonly Work[],
  currentId: string | null | undefined,
): Work[] {
  const best = works
    .filter(work => work.id !== currentId)
    .map(work => ({work, score: matchScore(said, namesOf(work).join(' '))}))
    .filter(({score}) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MOST_CANDIDATES)
    .map(({work}) => work);
  const current = works.find(work => work.id === currentId);
  return current ? [current, ...best] : best;
}
