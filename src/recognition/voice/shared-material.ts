import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {mapById, namesOf, qtyOn, roundQty, totalQty, usableFor} from '#/domain';
import {takenInstead} from '#/ledger/output/corrected-material';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import type {OutputMaterial} from '#/ledger/output/outputs';
import {qtyByMaterial} from '#/ledger/output/outputs';
import {listMaterials} from '#/ledger/stock/materials';
import {matchScore} from '#/recognition/matching';
import {pricedWorks} from './what-is-meant';

interface ToldMaterial extends OutputMaterial {
  /** The part that it was named with. */
  part?: number;
}

/**
 * Where the works of a day become records of their own, each part takes what its works ask for by the norms, and the
 * last one that asks for a material has what is left of it. What no norm asks for goes to the part that was named with
 * it, else to the work that is called most like it.
 */
export function shareMaterial(
  db: Database,
  objectId: string,
  parts: readonly (readonly WorkVolume[])[],
  told: readonly ToldMaterial[],
  used: readonly OutputMaterial[],
): OutputMaterial[][] {
  const left = qtyByMaterial(used);
  if (parts.length === 1) {
    return [Array.from(left, ([material_id, qty]) => ({material_id, qty}))];
  }
  const cards = mapById(listMaterials(db));
  const sums = qtyByMaterial(told);
  const instead = takenInstead(sums, draftWriteoffs(db, parts.flat()), cards);
  const asked = parts.map(works => {
    const norms = draftWriteoffs(db, works).map(line => {
      const card = cards.get(instead.get(line.material_id) ?? line.material_id);
      return [card?.id ?? line.material_id, (card && qtyOn(card, line)) ?? line.qty] as const;
    });
    return new Map(norms);
  });
  // What was named with its room is all that it took of the kind: the rest by norm is of the other rooms.
  const named = told.flatMap(line => (line.part === undefined ? [] : {...line, part: line.part}));
  for (const {material_id: id, part} of named) {
    const own = asked[part]!;
    const card = cards.get(id);
    const like = [...own.keys()].flatMap(norm => cards.get(norm) ?? []);
    for (const norm of card ? usableFor(card.unit)(card.name, like) : []) own.delete(norm.id);
  }
  const byNorm = new Set(asked.flatMap(norms => [...norms.keys()]));
  const works = pricedWorks(db, objectId);
  const likest = (id: string): number => {
    const name = namesOf(cards.get(id) ?? {name: ''}).join(' ');
    const likeness = parts.map(part => {
      const own = works.filter(work => part.some(line => line.object_work_id === work.id));
      return Math.max(0, ...own.map(work => matchScore(name, namesOf(work).join(' '))));
    });
    return likeness.indexOf(Math.max(...likeness));
  };
  for (const {material_id: id, part, qty} of told) {
    if (part === undefined && byNorm.has(id)) continue;
    const own = asked[part ?? likest(id)];
    own?.set(id, roundQty((own.get(id) ?? 0) + qty));
  }
  return asked.map((own, i) => {
    const taken = Array.from(left, ([material_id, there]) => {
      const asks = asked.slice(i).map(part => ({qty: part.get(material_id) ?? 0}));
      const [wanted, all] = [own.get(material_id) ?? 0, totalQty(asks)];
      const qty = all > wanted ? shareOf(there, wanted, all) : there;
      left.set(material_id, roundQty(there - qty));
      return {material_id, qty};
    });
    return taken.filter(({qty}) => qty > 0);
  });
}

/** Of less than the works ask for, each has its part; nobody uses half a box. */
export function shareOf(there: Quantity, wanted: Quantity, all: Quantity): Quantity {
  if (there >= all) return wanted;
  const share = (there * wanted) / all;
  return Number.isInteger(there) ? Math.round(share) : roundQty(share);
}
