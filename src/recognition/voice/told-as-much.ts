/*
 * Finds where a work's old volume was repeated after that volume has been corrected. The volumes
 * before and after the correction are compared work by work; for one that changed, the next record
 * on the same object is read along with the telling behind it. That record is returned only if it
 * still holds the old volume and was told as «ещё столько же», so one whose volume differs is left
 * out. The first work that fits is given, or undefined.
 */
import {and, asc, eq, gt, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputItems, outputs} from '#/db/schema/ledger';
import {storedJson} from '#/db/stored-json';
import type {Quantity} from '#/domain';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {qtyByWork} from '#/ledger/output/norm-material';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import type {Output, OutputLine} from '#/ledger/output/outputs';
import {isAsMuch} from './spoken-of';
import {everywhere} from './told-so-far';

/** The first record of the work after this one on its object. */
function nextOf(db: Database, {object_id, work_date, created_at}: Output, work: string) {
  const {id, llm_raw, ...its} = outputs;
  const {output_id, object_work_id, qty, deleted_at} = outputItems;
  // Records of one day are ordered by when they were entered, so a second telling of the same day
  // counts as later.
  const isSameDay = and(eq(its.work_date, work_date), gt(its.created_at, created_at));
  const isLater = or(gt(its.work_date, work_date), isSameDay);
  const isOfWork = and(eq(object_work_id, work), isNull(deleted_at), isNull(its.deleted_at));
  // The lines of the work within one record are summed, and the sum is rounded because it is
  // compared with `===`: 0.1 + 0.2 would otherwise miss 0.3.
  return db
    .select({id, llm_raw, day: its.work_date, qty: sql<Quantity>`round(total(${qty}), 3)`})
    .from(outputs)
    .innerJoin(outputItems, eq(output_id, id))
    .where(and(eq(its.object_id, object_id), isOfWork, isLater))
    .groupBy(id)
    .orderBy(asc(its.work_date), asc(its.created_at))
    .limit(1)
    .all()[0];
}

/** Where he has told a corrected work as «ещё столько же» next time, and that still has the volume that was wrong. */
export function toldAsMuch(
  db: Database,
  {output, items}: Pick<OutputForEdit, 'output' | 'items'>,
  corrected: readonly OutputLine[],
) {
  const now = qtyByWork(corrected);
  return [...qtyByWork(items)].flatMap(([work, was]) => {
    // A work that is gone from the corrected lines counts as unchanged, so taking a line out leads
    // to nothing here.
    const is = now.get(work) ?? was;
    const next = is === was ? undefined : nextOf(db, output, work);
    const {data: result} = VoiceOutputResultSchema.safeParse(storedJson(next?.llm_raw));
    // Corrected from 5 to 7, a next record of 5 goes on, while one of 6 had a volume of its own. A
    // record without a readable telling ends here, too.
    if (!next || !result || next.qty !== was) return [];
    const cards = everywhere(db, work);
    // `key` is the place of the line in the telling, by which `isAsMuch` finds that no volume was
    // named there.
    const isTold = result.items.some(
      ({work_match, is_further: isFurther}, key) =>
        cards.includes(work_match ?? '') && isAsMuch({result}, {key, isFurther}),
    );
    return isTold ? {id: next.id, day: next.day, work, was, is} : [];
  })[0];
}
