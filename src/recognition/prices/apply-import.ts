import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError, forRow} from '#/db/domain-error';
import type {ReviewRow} from '#/domain';
import {normalizeWorkName, reviewChanges, WorkIndex} from '#/domain';
import {upsertNorm} from '#/ledger/prices/norms';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {
  createWorkType,
  setWorkTypePrice,
  unitToStore,
  workTypeRefs,
} from '#/ledger/prices/work-types';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {listMaterials} from '#/ledger/stock/materials';
import {unitsAgree} from '#/recognition/voice-buys';
import type {ImportMaterial, ImportPlan} from './price-import';
import {cardUnit, inCardUnit, looseName} from './price-import';
import {knownWork} from './review-row';

export interface ReviewOutcome {
  /** New works. */
  added: number;
  /** Default prices that have changed. */
  replaced: number;
  updates: PriceUpdate[];
  /** The work that each recognised name has come to mean, by `normalizeWorkName`. */
  workIds: ReadonlyMap<string, string>;
}

export interface ImportOutcome extends Omit<ReviewOutcome, 'workIds'> {
  /** New cards. */
  materials: number;
  norms: number;
}

type SavedMaterial = ImportMaterial & {id: string};

export function applyImport(db: Database, plan: ImportPlan, deps: ServiceDeps): ImportOutcome {
  return db.transaction(tx => {
    const {workIds, ...works} = applyReviewTx(tx, plan.rows, deps);
    const {saved, created} = saveMaterials(tx, plan.materials, deps);
    return {...works, materials: created, norms: saveNorms(tx, plan.norms, workIds, saved, deps)};
  });
}

/**
 * Writes what the user has accepted, or nothing: a price list that has changed since the review
 * opened asks for a new review instead of being overwritten.
 */
export function applyReviewTx(
  tx: Database,
  rows: readonly ReviewRow[],
  deps: ServiceDeps,
): ReviewOutcome {
  const {updates, creates} = reviewChanges(rows);
  const refs = workTypeRefs(tx);
  const byId = new Map(refs.map(ref => [ref.id, ref]));
  const known = new WorkIndex(refs);

  const changed = updates.map(update => {
    const work = byId.get(update.work_type_id);
    if (!work) throw new DomainError('Работу удалили, пока шла проверка - откройте прайс заново');
    if (work.price !== update.old_price) {
      throw new DomainError(`Цену «${work.name}» уже поменяли - откройте проверку заново`);
    }
    forRow(work.name, () => setWorkTypePrice(tx, work.id, update.price, deps));
    return {...update, name: work.name};
  });
  const created = new Map<string, string>();
  for (const {name, unit, price} of creates) {
    const match = known.match({name, unit});
    if (match.kind === 'same') {
      throw new DomainError(`«${match.ref.name}» уже есть в прайсе - откройте проверку заново`);
    }
    const id = forRow(name, () =>
      createWorkType(tx, {name, unit: unitToStore(unit), default_price: price}, deps),
    );
    created.set(workKey({name, unit}), id);
  }
  return {
    added: creates.length,
    replaced: changed.length,
    updates: changed,
    workIds: workIdsOf(rows, created),
  };
}

function workKey({name, unit}: {name: string; unit: string}): string {
  return `${normalizeWorkName(name)}\0${unit}`;
}

function workIdsOf(rows: readonly ReviewRow[], created: ReadonlyMap<string, string>) {
  const ids = new Map<string, string>();
  for (const row of rows) {
    const id = knownWork(row)?.id ?? (row.accept ? created.get(workKey(row)) : undefined);
    const name = normalizeWorkName(row.incoming.name);
    if (id && !ids.has(name)) ids.set(name, id);
  }
  return ids;
}

function saveMaterials(tx: Database, materials: ImportPlan['materials'], deps: ServiceDeps) {
  // A card that the review calls new may have been made since it opened.
  const cards = cardsByName(tx, inCardUnit);
  let created = 0;
  const cardOf = ({name, unit}: ImportMaterial) => {
    const card = {name, unit: cardUnit(unit), is_consumable: false};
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
  return {saved, created};
}

function saveNorms(
  tx: Database,
  norms: ImportPlan['norms'],
  workIds: ReviewOutcome['workIds'],
  materials: readonly SavedMaterial[],
  deps: ServiceDeps,
): number {
  const byName = materialsByName(materials);
  const live = new Set([...workTypeRefs(tx), ...listMaterials(tx)].map(({id}) => id));
  let written = 0;
  for (const {work_name, material_name, qty_per_unit} of norms) {
    const work_type_id = workIds.get(normalizeWorkName(work_name));
    const material = byName.get(looseName(material_name));
    if (!work_type_id || !material || !live.has(work_type_id) || !live.has(material.id)) continue;
    // 0,01 of a coil is not 0,01 m.
    const {unit} = material.recognised;
    if (unit.trim() && !unitsAgree(cardUnit(unit), cardUnit(material.unit))) continue;
    const norm = {work_type_id, material_id: material.id, qty_per_unit};
    forRow(material.name, () => upsertNorm(tx, norm, deps));
    written++;
  }
  return written;
}

/** The first material of each name; the document's names go before those of the cards. */
function materialsByName(materials: readonly SavedMaterial[]): Map<string, SavedMaterial> {
  const named = [
    ...materials.map(own => [looseName(own.recognised.name), own] as const),
    ...materials.map(own => [looseName(own.name), own] as const),
  ];
  return new Map(named.reverse());
}
