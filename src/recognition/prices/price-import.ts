import type {Database} from '#/db/database';
import type {IncomingRow, ReviewRow, ReviewSource} from '#/domain';
import {
  buildReview,
  headingOf,
  lineKey,
  mapById,
  similarMaterials,
  unitsAgree,
  usedIn,
} from '#/domain';
import {alsoByJoinedNames, nameableWorks} from '#/ledger/prices/works-by-name';
import {cardsByName, nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {Material} from '#/ledger/stock/materials';
import {cardMeant} from '#/recognition/matching';
import type {PriceImportResult} from '#/server/formats/price-import';
import {unitMeant} from '#/widgets/materials/material-fields';
import {headingInName} from './file-heading';
import {earlierLines, materialLine, workOrigins} from './price-lines';

/** The names of the source files by their numbers. */
export type SourceNames = Readonly<Record<number, string>>;

/** One import, while the user checks it. */
export interface ImportPlan {
  rows: readonly ReviewRow[];
  materials: readonly ImportMaterial[];
  norms: PriceImportResult['norms'];
  warnings: readonly string[];
  files: SourceNames;
}

export interface ImportMaterial {
  /** Its place among the recognised ones. */
  key: number;
  include: boolean;
  /** The card's, where it has one. */
  name: string;
  unit: string;
  confidence: number;
  existingId: string | null;
  /** It had no card, and the user is asked whether one that is called alike is meant. */
  isAsked?: boolean;
  /** As the document has it, and so as its norms mean it. */
  recognised: {name: string; unit: string};
}

/** «шт.» and «п.м.» of a document would stand beside the cards in «шт» and «м» as other materials. */
export function plainUnit(written: string): string {
  const unit = written.trim().replace(/\.$/, '');
  return unitMeant(unit) ?? (unit || 'шт');
}

/** As a purchase would make the card: no norm goes by the sack. */
export function inCardUnit({name, unit}: {name: string; unit: string}) {
  return {name, unit: usedIn({name, unit}) ?? plainUnit(unit)};
}

function incomingFromImport(works: PriceImportResult['works'], files: SourceNames): IncomingRow[] {
  const headed = new Set(works.flatMap(own => (headingOf(asRow(own)) ? (own.src ?? []) : [])));
  return works.map((work, index) => {
    const {src = [], variants} = work;
    const [source] = src;
    const isPlain = src.length === 1 && source !== undefined && !headed.has(source);
    const row = {
      ...asRow(work),
      key: `w${index}`,
      ...(src.length > 0 && {src}),
      ...(variants?.length && {variants}),
      ...(isPlain && {section: headingInName(files[source])}),
    };
    return {...row, lines: [lineKey(row)]};
  });
}

function asRow({work_match, src: _, variants: __, ...work}: PriceImportResult['works'][number]) {
  return {...work, key: '', id: work_match};
}

/** Sets the rows against the default price list as it is now. */
export function planRows(
  db: Database,
  rows: readonly IncomingRow[],
  source: ReviewSource,
): ReviewRow[] {
  return buildReview(rows, alsoByJoinedNames(db, nameableWorks(db)), source, workOrigins(db));
}

export function planImport(
  db: Database,
  result: PriceImportResult,
  files: SourceNames = Object.fromEntries(result.files?.map(({n, name}) => [n, name]) ?? []),
): ImportPlan {
  return {
    rows: planRows(db, incomingFromImport(result.works, files), 'file'),
    materials: planMaterials(db, result),
    norms: result.norms,
    warnings: result.warnings,
    files,
  };
}

function planMaterials(db: Database, {materials}: PriceImportResult): ImportMaterial[] {
  const own = nameableMaterials(db);
  const byId = mapById(own);
  const cards = cardsByName(db, inCardUnit);
  const earlier = earlierLines(db);
  return materials.map(({material_match, confidence, ...recognised}, key) => {
    const [named = ''] = cards.named(recognised);
    const inUnit = cardsInUnit(own, inCardUnit(recognised));
    // Of a name in the other alphabet, which the user sees beside the one that was read.
    const spelledAlike = () => cardMeant(null, recognised.name, inUnit);
    const meant = byId.get(earlier.get(materialLine(recognised)) ?? '');
    const card = meant ?? byId.get(material_match ?? '') ?? byId.get(named) ?? spelledAlike();
    const isAsked = !card && similarMaterials(recognised.name, inUnit).length > 0;
    const material = {key, include: true, confidence, recognised, ...(isAsked && {isAsked})};
    return asIt(material, card ?? null);
  });
}

/** Those that the material can be, whatever they are called. */
export const cardsInUnit = <Card extends {unit: string}>(
  cards: readonly Card[],
  {unit}: Pick<ImportMaterial, 'unit'>,
): Card[] => cards.filter(card => unitsAgree(card.unit, unit));

/** The material as the card that is meant; without one, as a new one. */
export function asIt(
  material: Omit<ImportMaterial, 'name' | 'unit' | 'existingId'>,
  card: Pick<Material, 'id' | 'name' | 'unit'> | null,
): ImportMaterial {
  const {name, unit} = card ?? inCardUnit(material.recognised);
  return {...material, name, unit, existingId: card?.id ?? null};
}

export function holdsNothing({works, materials}: PriceImportResult): boolean {
  return works.length === 0 && materials.length === 0;
}
