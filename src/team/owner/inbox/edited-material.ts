import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamInbox} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {groupBy, qtyWithUnit, roundQty, summedQty} from '#/domain';
import {normedWork, staleQtyText, usedForVolumes} from '#/ledger/output/corrected-material';
import type {WorkVolume} from '#/ledger/output/norm-material';
import type {OwnerRequest, RequestMaterial} from '#/server/formats/team/requests';
import {cardsOfLines} from '#/team/owner/apply/material-choice';
import {earlierRequests, workLines} from '#/team/owner/apply/request-terms';
import {leftOutMaterial} from './left-out-material';
import {viewsWhere} from './stored-requests';

interface EditedMaterial {
  materials: RequestMaterial[];
  /** Says which quantities stayed, though the work is another. */
  stale: string[];
}

/** The material of a crew's work as it is for other volumes: what a norm has worked out goes with them. */
export function editedMaterial(
  db: Database,
  req: OwnerRequest,
  qtys: readonly Quantity[],
): EditedMaterial {
  const lines = req.materials ?? [];
  const before: WorkVolume[] = workLines(req).map(({ref, qty}) => ({
    object_work_id: ref,
    qty: roundQty(qty),
  }));
  const volumes = before.map((work, index) => ({...work, qty: qtys[index] || work.qty}));
  if (lines.length === 0 || before.every(({qty}, index) => qty === volumes[index]!.qty)) {
    return {materials: lines, stale: []};
  }
  const cardOf = cardsOfLines(db, req.member_id);
  const byCard = groupBy(lines, line => cardOf(line) ?? `${line.name}|${line.unit}`);
  const used = summedQty(
    [...byCard].flatMap(([id, own]) => own.map(({qty}) => [id, qty] as const)),
  );
  const now = usedForVolumes(db, used, before, volumes);
  // All that the crew had went to the work where the norm asked for more: it follows the volume, too.
  const [asked, next] = [before, volumes].map(
    works => leftOutMaterial(db, {...req, materials: []}, works).held,
  );
  for (const {material_id: id, qty, needed} of asked!) {
    const line = next!.find(({material_id}) => material_id === id);
    if (line && qty < needed && qty === used.get(id)) now.set(id, line.qty);
  }
  const [work, changed] = [normedWork(db, before), normedWork(db, volumes)];
  return {
    materials: [...byCard].flatMap(([id, own]) => spread(own, now.get(id)!)),
    stale: [...byCard].flatMap(([id, [{name, unit}]]) => {
      const left = {qty: now.get(id)!, normOf: id};
      return staleQtyText({name, unit, is_reusable: false}, left, work, changed) ?? [];
    }),
  };
}

/** What the owner has handed over comes first, and what goes beyond it is the crew's own. */
function spread(lines: readonly RequestMaterial[], total: Quantity): RequestMaterial[] {
  let left = total;
  return lines.flatMap((line, index) => {
    const isLast = index === lines.length - 1;
    const qty = isLast ? left : Math.min(line.qty, left);
    left = roundQty(left - qty);
    return qty > 0 ? {...line, qty} : [];
  });
}

const usedText = ({name, unit, qty}: RequestMaterial) => `«${name}», ${qtyWithUnit(qty, unit)}`;

/**
 * What the work takes by now, where the crew has corrected its volumes and sent the same material again: the owner may
 * have added that, and the crew's phone doesn't know his norms.
 */
export function materialOfOldVolume(
  db: Database,
  req: OwnerRequest,
): {text: string; materials: RequestMaterial[]} | null {
  const {materials = []} = req;
  const earlier = earlierRequests(req);
  if (earlier.length === 0 || materials.length === 0) return null;
  const used = materials.map(usedText);
  const now = new Map(workLines(req).map(({ref, qty}) => [ref, qty]));
  for (const {lines, ...sent} of viewsWhere(db, isOneOf(teamInbox.request_id, earlier))) {
    const before = {...req, lines};
    const qtys = workLines(before).map(({ref}) => now.get(ref) ?? 0);
    if (sent.materials?.map(usedText).join() !== used.join()) continue;
    const corrected = editedMaterial(db, before, qtys).materials;
    const others = corrected.map(usedText).filter(text => !used.includes(text));
    if (others.length === 0) continue;
    const text = `Бригада исправила объём работ, а списание осталось прежним: ${used.join('; ')}. По вашим нормам теперь нужно: ${others.join('; ')}.`;
    return {text, materials: corrected};
  }
  return null;
}
