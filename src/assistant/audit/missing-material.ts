import type {SQL} from 'drizzle-orm';
import {and, eq, isNull, lte, notExists, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {
  consumptionNorms,
  materials,
  objectWorks,
  outputItems,
  outputs,
  writeoffs,
} from '#/db/schema/ledger';
import {teamVersions} from '#/db/schema/team';
import {getConsumablesMode} from '#/db/settings';
import {storageOrder} from '#/db/storage-order';
import {daysBeside, groupBy, writeoffDay} from '#/domain';
import {withCrewsMaterial} from '#/ledger/crews/terms';

interface Work {
  id: string;
  object_id: string;
  work_date: string;
}

/**
 * Recorded work that wrote nothing off, though norms that are older than it ask for material, and none of
 * that was written off on its object and day in another way, nor by hand on a day beside it that has no work
 * of its own. Whoever has seen what they ask for has left it out on purpose, and a crew may bring its own.
 * Only the device that the work was entered on knows.
 */
export function workWithoutMaterial(db: Database): Work[] {
  const wanted = wantedMaterial(db);
  if (wanted.length === 0) return [];
  const spent = spentMaterial(db, wanted);
  const worked = workedDays(db);
  const isSpent = (objectId: string, materialId: string, day: string) =>
    spent.has(keyOf(objectId, materialId, day)) ||
    daysBeside(day).some(
      other => !worked.get(objectId)!.has(other) && spent.has(keyOf(objectId, materialId, other)),
    );
  const works = new Map<string, Work>();
  const served = new Set<string>();
  for (const {material_id, ...work} of wanted) {
    works.set(work.id, work);
    if (isSpent(work.object_id, material_id, work.work_date)) served.add(work.id);
  }
  const missing = [...works.values()].filter(({id}) => !served.has(id));
  const notOurs = withCrewsMaterial(
    db,
    missing.map(({id}) => id),
  );
  return missing.filter(({id}) => !notOurs.has(id));
}

const keyOf = (...parts: (string | null)[]) => parts.join('|');

interface Use {
  object_id: string;
  material_id: string;
  date: string;
}

/** What was written off by hand on days without work, and not for the work of a day beside them either. */
export function materialWithoutWork<Spent extends Use>(db: Database, byHand: Spent[]): Spent[] {
  const worked = workedDays(db);
  const hasWork = ({object_id}: Use, day: string) => worked.get(object_id)?.has(day) ?? false;
  const lone = byHand.filter(use => !hasWork(use, use.date));
  const beside = lone.filter(use => daysBeside(use.date).some(day => hasWork(use, day)));
  const spent = spentMaterial(db, beside);
  const isOfWork = (use: Use) =>
    daysBeside(use.date).some(
      day => hasWork(use, day) && !spent.has(keyOf(use.object_id, use.material_id, day)),
    );
  return lone.filter(use => !isOfWork(use));
}

/** What the norms ask for, a row for each material of work that wrote nothing off. */
function wantedMaterial(db: Database): (Work & {material_id: string})[] {
  const writtenOff = db
    .select({id: writeoffs.id})
    .from(writeoffs)
    .where(and(eq(writeoffs.output_id, outputs.id), isNull(writeoffs.deleted_at)));
  const {id, object_id, work_date, material_checked} = outputs;
  const {entity, record_id, made_here} = teamVersions;
  const enteredElsewhere = db
    .select({record_id})
    .from(teamVersions)
    .where(and(eq(entity, 'outputs'), eq(record_id, id), eq(made_here, 0)));
  const isUnchecked = and(eq(material_checked, false), notExists(enteredElsewhere));
  const works = db
    .select({id, object_id, work_date})
    .from(outputs)
    .where(and(isNull(outputs.deleted_at), isUnchecked, notExists(writtenOff)))
    .orderBy(storageOrder(outputs))
    .all();
  if (works.length === 0) return [];
  // Only norms that an output turns into a write-off: a tool is used, and some consumables go by the month.
  const byMonth = getConsumablesMode(db) === 'monthly_sum';
  const isTaken = and(
    isNull(materials.deleted_at),
    eq(materials.is_reusable, false),
    byMonth ? eq(materials.is_consumable, false) : undefined,
  );
  const {work_type_id, material_id, created_at} = consumptionNorms;
  const asked = db
    .selectDistinct({output: outputs.id, material_id})
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(consumptionNorms, eq(work_type_id, objectWorks.work_type_id))
    .innerJoin(materials, and(eq(materials.id, material_id), isTaken))
    .where(
      and(
        isOneOf(
          outputs.id,
          works.map(work => work.id),
        ),
        isNull(outputItems.deleted_at),
        isNull(consumptionNorms.deleted_at),
        lte(created_at, outputs.created_at),
      ),
    )
    .all();
  const askedBy = groupBy(asked, norm => norm.output);
  return works.flatMap(work =>
    (askedBy.get(work.id) ?? []).map(norm => ({...work, material_id: norm.material_id})),
  );
}

function workedDays(db: Database): Map<string, Set<string>> {
  const worked = db
    .select({id: outputs.object_id, days: packed(sql`distinct ${outputs.work_date}`)})
    .from(outputs)
    .where(isNull(outputs.deleted_at))
    .groupBy(outputs.object_id)
    .all();
  return new Map(worked.map(({id, days}) => [id, new Set(days)]));
}

/** The values of a group: fetching them row by row takes several times as long. */
export function packed<Value = string>(values: SQL) {
  return sql`json_group_array(${values})`.mapWith((text: string) => JSON.parse(text) as Value[]);
}

/** Where and when any of that material was written off. */
function spentMaterial(
  db: Database,
  wanted: readonly {object_id: string; material_id: string}[],
): Set<string> {
  const valuesOf = (column: 'object_id' | 'material_id') => [
    ...new Set(wanted.map(row => row[column])),
  ];
  const rows = db
    .select({
      object_id: writeoffs.object_id,
      material_id: writeoffs.material_id,
      work_date: outputs.work_date,
      for_date: writeoffs.for_date,
      created_at: writeoffs.created_at,
    })
    .from(writeoffs)
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        isNull(writeoffs.deleted_at),
        isNull(outputs.deleted_at),
        isOneOf(writeoffs.object_id, valuesOf('object_id')),
        isOneOf(writeoffs.material_id, valuesOf('material_id')),
      ),
    )
    .all();
  return new Set(
    rows.map(({object_id, material_id, work_date, ...writeoff}) =>
      keyOf(object_id, material_id, work_date ?? writeoffDay(writeoff)),
    ),
  );
}
