import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {forRow} from '#/db/domain-error';
import type {Quantity, ReviewRow} from '#/domain';
import {
  groupBy,
  isSettled,
  namesakeKey,
  reviewChanges,
  unitsAgree,
  workKey,
  workNameKey,
} from '#/domain';
import {liveNorms, secondNorms, upsertNorm} from '#/ledger/prices/norms';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {setWorkTypePrice, unitToStore} from '#/ledger/prices/work-types';
import {nameableWorks, worksByName} from '#/ledger/prices/works-by-name';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {listMaterials} from '#/ledger/stock/materials';
import {idsSince} from '#/ledger/successors';
import {renamed} from '#/ui/forms/follow';
import type {ImportMaterial, ImportPlan} from './price-import';
import {inCardUnit, plainUnit} from './price-import';
import {materialLine, rememberLines} from './price-lines';
import {refusedRows, restOfRows} from './refused-rows';
import {knownWork} from './review-row';

interface ReviewOutcome {
  /** New works. */
  added: number;
  /** Default prices that have changed. */
  replaced: number;
  updates: PriceUpdate[];
  /** The works that each recognised name has come to mean, by `workNameKey`. */
  workIds: ReadonlyMap<string, readonly string[]>;
  /** Accepted rows that couldn't be saved, each with the reason. */
  refused: ReviewRow[];
}

export interface ImportOutcome extends Omit<ReviewOutcome, 'workIds' | 'refused'> {
  /** New cards. */
  materials: number;
  norms: number;
  /** Norms that weren't saved, as the work takes the same material by another one already. */
  doubled?: DoubledNorm[];
  /** What couldn't be saved or still has no answer, to go on with. */
  rest: ImportPlan | null;
}

export interface DoubledNorm {
  work: string;
  material: string;
  /** What the work takes already. */
  known: string;
}

/** An import that took several goes, as one. */
export function joinOutcomes(earlier: ImportOutcome, later: ImportOutcome): ImportOutcome {
  return {
    added: earlier.added + later.added,
    replaced: earlier.replaced + later.replaced,
    materials: earlier.materials + later.materials,
    norms: earlier.norms + later.norms,
    doubled: [earlier, later].flatMap(({doubled = []}) => doubled),
    updates: [...earlier.updates, ...later.updates],
    rest: later.rest,
  };
}

type SavedMaterial = ImportMaterial & {id: string};

export function applyImport(db: Database, checked: ImportPlan, deps: ServiceDeps): ImportOutcome {
  return db.transaction(tx => {
    // Works and materials may have been merged while the user was checking, on another device, too.
    const {rows, materials} = checked;
    const plan = {...checked, ...renamed({rows, materials}, idsSince(tx))};
    const {workIds, refused, ...works} = applyReviewTx(tx, plan.rows, deps);
    const {saved, created} = saveMaterials(tx, plan.materials, deps);
    const norms = saveNorms(tx, plan.norms, workIds, saved, deps);
    return {...works, materials: created, ...norms, rest: restOf(plan, refused, saved)};
  });
}

/** Writes what the user has accepted. A row that the price list no longer fits is left for him to see. */
export function applyReviewTx(
  tx: Database,
  rows: readonly ReviewRow[],
  deps: ServiceDeps,
): ReviewOutcome {
  const refs = nameableWorks(tx);
  const refused = refusedRows(rows, refs);
  const left = new Set(refused.map(({key}) => key));
  const saved = rows.filter(({key}) => !left.has(key));
  const {updates, creates} = reviewChanges(saved);
  const works = worksByName(tx);

  const nameOf = new Map(refs.map(ref => [ref.id, ref.name]));
  for (const {work_type_id, price} of updates) setWorkTypePrice(tx, work_type_id, price, deps);
  const created = new Map(
    creates.map(({name, unit, price}) => {
      const work = {name, unit: unitToStore(unit), default_price: price};
      return [workKey(work), works.add(work, deps)];
    }),
  );
  const settled = saved.filter(isSettled);
  const meant = settled.flatMap(row => {
    const id = row.isWanted === false ? undefined : meaningOf(row, created);
    return id ? (row.incoming.lines ?? []).map(line => [line, id] as const) : [];
  });
  rememberLines(tx, new Map(meant), deps);
  return {
    added: creates.length,
    replaced: updates.length,
    updates: updates.map(update => ({...update, name: nameOf.get(update.work_type_id) ?? ''})),
    workIds: workIdsOf(settled, created),
    refused,
  };
}

const writtenKey = ({incoming}: ReviewRow) => workNameKey(incoming.written ?? incoming.name);

function meaningOf(row: ReviewRow, created: ReadonlyMap<string, string>): string | undefined {
  return knownWork(row)?.id ?? (row.accept ? created.get(workKey(row)) : undefined);
}

function workIdsOf(rows: readonly ReviewRow[], created: ReadonlyMap<string, string>) {
  const byName = groupBy(rows, writtenKey);
  return new Map(
    [...byName].map(([name, same]) => [name, same.flatMap(row => meaningOf(row, created) ?? [])]),
  );
}

/** The norms of a work wait with it, and so do their materials. */
function restOf(
  plan: ImportPlan,
  refused: readonly ReviewRow[],
  saved: readonly SavedMaterial[],
): ImportPlan | null {
  const rows = restOfRows(plan.rows, refused);
  if (rows.length === 0) return null;
  const names = new Set(rows.map(writtenKey));
  const norms = plan.norms.filter(({work_name}) => names.has(workNameKey(work_name)));
  const byName = materialsByName(saved);
  const needed = new Set(norms.flatMap(norm => byName.get(materialKey(norm.material_name)) ?? []));
  const materials = [...needed].map(({id, isAsked: _, ...material}) => ({
    ...material,
    existingId: id,
  }));
  return {...plan, rows, norms, materials, warnings: []};
}

function saveMaterials(tx: Database, materials: ImportPlan['materials'], deps: ServiceDeps) {
  // A card that the review calls new may have been made since it opened.
  const cards = cardsByName(tx, inCardUnit);
  let created = 0;
  const cardOf = (material: ImportMaterial) => {
    const card = {...inCardUnit(material), is_consumable: false};
    const [known] = cards.named(card);
    if (known) return known;
    created++;
    return cards.add(card, deps);
  };
  const saved = materials
    .filter(({include}) => include)
    .map((material): SavedMaterial => ({
      ...material,
      id: material.existingId ?? cardOf(material),
    }));
  const meant = saved.map(({recognised, id}) => [materialLine(recognised), id] as const);
  rememberLines(tx, new Map(meant), deps);
  return {saved, created};
}

/** The norms of the list, each with the works and the material that it means. */
function meantNorms(
  db: Database,
  norms: ImportPlan['norms'],
  workIds: ReviewOutcome['workIds'],
  materials: readonly SavedMaterial[],
) {
  const byName = materialsByName(materials);
  const live = new Set([...nameableWorks(db), ...listMaterials(db)].map(({id}) => id));
  return norms.flatMap(({work_name, material_name, qty_per_unit}, index) => {
    const works = (workIds.get(workNameKey(work_name)) ?? []).filter(id => live.has(id));
    const material = byName.get(materialKey(material_name));
    if (!material || !live.has(material.id)) return [];
    // 0,01 of a coil is not 0,01 m.
    const {unit} = material.recognised;
    if (!unitsAgree(plainUnit(unit), material.unit)) return [];
    const {id: material_id, name} = material;
    return works.map(work_type_id => ({work_type_id, material_id, qty_per_unit, name, index}));
  });
}

/** What the user's own norms are that saving would change, by the place of the new one in the list. */
export function changedNorms(
  db: Database,
  {rows, materials, norms}: Pick<ImportPlan, 'rows' | 'materials' | 'norms'>,
): ReadonlyMap<number, Quantity> {
  if (norms.length === 0) return new Map();
  const known = materials.flatMap(own =>
    own.include && own.existingId ? {...own, id: own.existingId} : [],
  );
  const own = liveNorms(db);
  const workIds = workIdsOf(rows.filter(isSettled), new Map());
  return new Map(
    meantNorms(db, norms, workIds, known).flatMap(({index, ...norm}) => {
      const before = own.find(
        ({work_type_id, material_id}) =>
          work_type_id === norm.work_type_id && material_id === norm.material_id,
      );
      const isChanged = before && before.qty_per_unit !== norm.qty_per_unit;
      return isChanged ? [[index, before.qty_per_unit] as const] : [];
    }),
  );
}

function saveNorms(
  tx: Database,
  norms: ImportPlan['norms'],
  workIds: ReviewOutcome['workIds'],
  materials: readonly SavedMaterial[],
  deps: ServiceDeps,
): Pick<ImportOutcome, 'norms' | 'doubled'> {
  const read = meantNorms(tx, norms, workIds, materials);
  const second = secondNorms(tx, read);
  const added = read.filter(norm => !second.has(norm));
  for (const {name, index: _, ...norm} of added) forRow(name, () => upsertNorm(tx, norm, deps));
  const doubled = Array.from(second, ([{name: material}, {work_name: work, material_name}]) => {
    return {work, material, known: material_name};
  });
  return {norms: added.length, doubled};
}

const materialKey = (name: string) => namesakeKey({name, unit: ''});

/** The first material of each name; the document's names go before those of the cards. */
function materialsByName(materials: readonly SavedMaterial[]): Map<string, SavedMaterial> {
  const named = [
    ...materials.map(own => [materialKey(own.recognised.name), own] as const),
    ...materials.map(own => [materialKey(own.name), own] as const),
  ];
  return new Map(named.reverse());
}
