import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {groupBy, roundQty, summedQty} from '#/domain';
import {normedWork, staleQtyText, usedForVolumes} from '#/ledger/output/corrected-material';
import type {WorkVolume} from '#/ledger/output/norm-material';
import type {OwnerRequest, RequestMaterial} from '#/server/formats/team/requests';
import {cardsOfLines} from '#/team/owner/apply/material-choice';
import {workLines} from '#/team/owner/apply/request-terms';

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
