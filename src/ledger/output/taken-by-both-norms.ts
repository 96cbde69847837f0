/*
 * Finds records of work that still hold several write-offs of one material after its cards were
 * merged, and turns them into repeated entries with advice. One query picks the candidates by
 * record and material; each is then held against what the norms ask for now, drafted anew from the
 * record's items.
 */
import {and, eq, gte, inArray, isNotNull, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {packed} from '#/db/packed';
import {materials, outputItems, outputs, writeoffs} from '#/db/schema/ledger';
import type {Money, Quantity, RepeatedEntry} from '#/domain';
import {inLine, isFarOff, qtyWithUnit, sumKopecks, totalQty} from '#/domain';
import {draftWriteoffs} from './norm-material';

type Taken = [qty: Quantity, cost: Money];

/**
 * Material that work took twice, by the norms of two cards that are one by now: beside what the norm asks for stands about
 * as much again.
 */
export function takenByBothNorms(
  db: Database,
  {objectId, since}: {objectId?: string; since?: string},
): RepeatedEntry[] {
  const {output_id, material_id, merged_at, deleted_at, qty, cost} = writeoffs;
  const isMerged = and(isNotNull(merged_at), isNotNull(output_id), isNull(deleted_at));
  // This only narrows the search to records with a merged write-off of some material; the grouping
  // below still has to find it among at least two of the same one, as count(merged_at) skips
  // nulls.
  const merged = db.select({id: output_id}).from(writeoffs).where(isMerged);
  const {id, object_id, work_date: date} = outputs;
  const {name, unit} = materials;
  const taken = packed<Taken>(sql`json_array(${qty}, ${cost})`);
  const several = db
    .select({id, object_id, date, material_id, name, unit, taken})
    .from(outputs)
    .innerJoin(writeoffs, and(eq(output_id, id), isNull(deleted_at)))
    .innerJoin(materials, eq(materials.id, material_id))
    .where(
      and(
        ...[inArray(id, merged), isNull(outputs.deleted_at)],
        objectId ? eq(object_id, objectId) : undefined,
        since ? gte(date, since) : undefined,
      ),
    )
    .groupBy(id, material_id)
    .having(sql`count(*) > 1 AND count(${merged_at}) > 0`)
    .all();
  return several.flatMap(({id, object_id, date, material_id, name, unit, taken}) => {
    const isOfRecord = and(eq(outputItems.output_id, id), isNull(outputItems.deleted_at));
    const items = db.select().from(outputItems).where(isOfRecord).all();
    const asked = draftWriteoffs(db, items).find(line => line.material_id === material_id)?.qty;
    // Just one exact match is set aside, by its index, so of two equal write-offs of 10.5 the
    // second still counts as taken again. Without an exact match nobody can tell which one the
    // norm meant.
    const own = taken.findIndex(([qty]) => qty === asked);
    if (asked === undefined || own < 0) return [];
    const others = taken.filter((_, i) => i !== own);
    const again = totalQty(others.map(([qty]) => ({qty})));
    // With 10.5 asked for, 11 beside it is reported and 2 is not.
    if (isFarOff(again, asked)) return [];
    const [once, more] = [asked, again].map(much => qtyWithUnit(much, unit));
    // The amount is the cost of the others alone, since the norm's own share was rightly spent.
    return {
      ...{name: inLine(name, more), date, object_id, times: 2, isLine: true, records: [id]},
      amount: sumKopecks(others.map(([, cost]) => cost)),
      advice: `Карточки этого материала объединены, а в записи остались оба списания: ${once} и ${more}. Если ушло только ${once}, откройте запись и впишите столько.`,
      target: {screen: 'output', id, object_id},
    };
  });
}
