import {and, desc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {objectWorks, outputItems, outputs, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {isFarOff, roundQty, totalQty} from '#/domain';
import type {CountedReport} from '#/ledger/bills/billing';
import {hasAgreedTo} from '#/ledger/bills/billing';
import {recordedLines} from '#/ledger/bills/held-work';
import {sentReportOf} from '#/ledger/bills/sent-report-warning';
import {crewRefusal} from '#/ledger/crews/guards';
import type {Norm} from '#/ledger/prices/norms';
import {draftWriteoffs, workTypes} from './norm-material';
import {asSaved, getOutputForEdit, updateOutput} from './output-edits';
import {spentSince} from './spent-without-work';

/** Recorded work that has taken a material by a norm as it was before. */
export interface TakenByNorm {
  id: string;
  was: Quantity;
  now: Quantity;
  /** The bill that the customer was sent of the material. */
  report: CountedReport | null;
}

/** After a slip in a norm was mended: what no customer has agreed to yet, and nobody has typed otherwise. */
export function takenByOldNorm(
  db: Database,
  {work_type_id, material_id, qty_per_unit}: Norm,
  before: Quantity,
): TakenByNorm[] {
  if (!isFarOff(before, qty_per_unit)) return [];
  const bills = (report: CountedReport) =>
    recordedLines(db, [report.id])
      .get(report.id)
      ?.some(line => line.source_id === material_id && line.qty_billed > 0);
  const isOfWork = eq(objectWorks.work_type_id, work_type_id);
  const records = db
    .selectDistinct({id: outputs.id, object_id: outputs.object_id, date: outputs.work_date})
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(writeoffs, eq(writeoffs.output_id, outputs.id))
    .where(and(isOfWork, eq(writeoffs.material_id, material_id), isNull(outputs.deleted_at)))
    .orderBy(desc(outputs.work_date))
    .all();
  /** By object: what was written off by hand later than the work, as a bill advises, was used by it. */
  const counted = new Map<string, Quantity>();
  const agreed = new Map<string, boolean>();
  const hasAgreed = ({id, objectId}: CountedReport): boolean => {
    const known = agreed.get(id) ?? hasAgreedTo(db, objectId, id);
    agreed.set(id, known);
    return known;
  };
  return records.flatMap(({id, object_id, date}) => {
    const report = sentReportOf(db, object_id, date);
    if (report && hasAgreed(report)) return [];
    // One that its owner has accepted, or closed, would have all others refused with it.
    if (crewRefusal(db, {entity: 'outputs', id}, object_id)) return [];
    const {items, writeoffs: used} = getOutputForEdit(db, id)!;
    const was = totalQty(used.filter(line => line.material_id === material_id));
    const isMeant = (line: {material_id: string}) => line.material_id === material_id;
    const asked = draftWriteoffs(db, items).find(isMeant)?.qty ?? 0;
    const typeOf = workTypes(db, items);
    const volume = totalQty(items.filter(line => typeOf.get(line.object_work_id) === work_type_id));
    // Other works of the record may take some by norms of their own.
    if (was !== roundQty(asked + volume * (before - qty_per_unit))) return [];
    const known = counted.get(object_id) ?? 0;
    const byHand = spentSince(db, object_id, material_id, date) - known;
    const taken = Math.max(0, Math.min(asked - was, byHand));
    counted.set(object_id, known + taken);
    const now = roundQty(asked - taken);
    return now === was ? [] : [{id, was, now, report: report && bills(report) ? report : null}];
  });
}

export function takeByNewNorm(
  db: Database,
  material_id: string,
  taken: readonly TakenByNorm[],
  deps: ServiceDeps,
): void {
  const next = separateMoments(deps);
  db.transaction(tx => {
    for (const {id, now} of taken) {
      const saved = asSaved(getOutputForEdit(tx, id)!);
      const others = saved.writeoffs.filter(line => line.material_id !== material_id);
      updateOutput(tx, id, {...saved, writeoffs: [...others, {material_id, qty: now}]}, next());
    }
  });
}
