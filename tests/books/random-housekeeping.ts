/*
 * Picks one of nine chores with equal odds and keeps the caller's id lists in step with the
 * database. An id joins its list once the record is made and leaves it once the record is deleted
 * or merged away. Other random acts draw from the same arrays, so they are changed in place.
 */
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {createObject} from '#/ledger/objects/objects';
import {upsertNorm} from '#/ledger/prices/norms';
import {createWorkType} from '#/ledger/prices/work-types';
import {deleteMaterial, deleteObject, deleteWorkType} from '#/ledger/trash/deletion';
import type {openBooks} from './books';
import type {Dice} from './random-bookkeeping';

/** What the books are kept of; housekeeping adds to it and takes away. */
interface Kept {
  works: string[];
  sites: string[];
  stocked: string[];
}

/** Objects, materials and works come, go and are merged. Gives the next of it. */
export function housekeeping(
  {db, deps, material}: ReturnType<typeof openBooks>,
  dice: Dice,
  {works, sites, stocked}: Kept,
  stockUp: (materialId: string) => void,
): () => {name: string; run: () => void} {
  // Materials that have a norm but were not bought here. They stay out of `stocked`, so random
  // purchases, write-offs and moves don't draw them.
  const spares: string[] = [];
  let names = 0;
  const name = (kind: string) => `${kind} ${++names}`;
  /** Leaves some, for there must be something to keep books of. */
  const without = (all: string[], act: (id: string) => void) => {
    const id = dice.pick(all);
    // With three left nothing is done; with four, one goes and three stay.
    if (all.length <= 3) return;
    act(id);
    // Comes after `act`, so that a refused deletion keeps its id in the list.
    all.splice(all.indexOf(id), 1);
  };
  // The one that survives a merge. `without` calls this with four or more ids, so there is another
  // to pick.
  const other = (all: string[], id: string) => dice.pick(all.filter(one => one !== id));

  const chores: Record<string, () => unknown> = {
    'new object': () => sites.push(createObject(db, {name: name('Дом')}, deps)),
    'delete object': () => without(sites, id => deleteObject(db, id, deps)),
    'new work'() {
      works.push(
        createWorkType(db, {name: name('Работа'), unit: 'шт', default_price: 5_000}, deps),
      );
    },
    'merge works': () => without(works, id => mergeWorkTypes(db, other(works, id), id, deps)),
    'delete work': () => without(works, id => deleteWorkType(db, id, deps)),
    'new material'() {
      const id = material({name: name('Материал')});
      stockUp(id);
      stocked.push(id);
    },
    'merge materials': () =>
      without(stocked, id => mergeMaterials(db, other(stocked, id), id, deps)),
    'list a material'() {
      const id = material({name: name('Запас')});
      upsertNorm(db, {work_type_id: dice.pick(works), material_id: id, qty_per_unit: 0.5}, deps);
      spares.push(id);
    },
    'delete material': () => deleteMaterial(db, dice.pick(spares) ?? '', deps),
  };
  return () => {
    const chore = dice.pick(Object.keys(chores));
    return {name: chore, run: () => void chores[chore]!()};
  };
}
