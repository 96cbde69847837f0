import {namesakeKey, similarMaterials} from '#/domain';
import type {OwnerRequest} from '#/server/formats/team/requests';
import type {ApplyError} from '#/team/owner/apply/outcomes';
import type {MaterialLine} from '#/team/owner/apply/request-terms';
import {entersBooks, materialLines, termsOf} from '#/team/owner/apply/request-terms';

const MOST_OFFERED = 3;

interface Named {
  name: string;
  unit: string;
}

type Listed = Named & {id: string};

/** A line of a request for which the owner may pick one of his materials. */
export interface ChoiceLine extends Named {
  key: number;
}

export interface Candidates<Material> {
  materials: Material[];
  /** All bear the line's own name, so that only their stock tells them apart. */
  areNamesakes: boolean;
}

export function candidatesOf<Material extends Named>(
  line: Named,
  live: readonly Material[],
): Candidates<Material> {
  const key = namesakeKey(line);
  const namesakes = live.filter(material => namesakeKey(material) === key);
  if (namesakes.length > 1) return {materials: namesakes, areNamesakes: true};
  const ofUnit = live.filter(one => one.unit === line.unit && !namesakes.includes(one));
  return {
    materials: similarMaterials(line.name, ofUnit).slice(0, MOST_OFFERED),
    areNamesakes: false,
  };
}

const choiceLine = ({key, name, unit}: MaterialLine) => ({key, name: name ?? '', unit: unit ?? ''});

/** The lines of a purchase for his books that name no material of the owner's. */
export function newMaterialLines(req: OwnerRequest): ChoiceLine[] {
  if (req.kind !== 'purchase' || !entersBooks(req)) return [];
  return materialLines(req).flatMap(line => (line.ref ? [] : choiceLine(line)));
}

/** The lines for which a choice may let a failed application through. */
export function choiceLines(req: OwnerRequest, live: readonly Listed[]): ChoiceLine[] {
  if (req.kind === 'purchase') {
    return newMaterialLines(req).filter(line => candidatesOf(line, live).areNamesakes);
  }
  // What he has handed out is known by its card as long as there is one.
  const isKnown = ({given, ref}: MaterialLine) => given && live.some(({id}) => id === ref);
  return materialLines(req).flatMap(line => (isKnown(line) ? [] : choiceLine(line)));
}

/** The materials that the owner has picked, by the keys of their lines. */
export type Picks = Readonly<Record<number, {existing: string}>>;

/** On a request that waits: the lines whose meaning the owner has told before. */
export function knownLines(req: OwnerRequest, live: readonly Listed[], known: Picks): ChoiceLine[] {
  if (termsOf(req).terms === 'member') return [];
  const lines = req.kind === 'purchase' ? newMaterialLines(req) : choiceLines(req, live);
  return lines.filter(({key}) => key in known);
}

/** None where only the stock is short, unless that is the stock of a material that he has picked. */
export function offeredChoices(
  req: OwnerRequest,
  live: readonly Listed[],
  {needsChoice}: Pick<ApplyError, 'needsChoice'>,
  picks: Picks,
): ChoiceLine[] {
  return needsChoice || Object.keys(picks).length > 0 ? choiceLines(req, live) : [];
}
