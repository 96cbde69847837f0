import {and, eq, gt, inArray, isNotNull, isNull, lte, notExists, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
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
import {unindexed} from '#/db/unindexed';
import type {Quantity} from '#/domain';
import {
  dayFrom,
  daysBeside,
  forgottenWorkId,
  groupBy,
  isAboutSame,
  mapById,
  totalQty,
  usedForNorm,
  writeoffDay,
} from '#/domain';
import {recordOrigins} from '#/ledger/crews/origins';
import {withCrewsMaterial} from '#/ledger/crews/terms';
import {readDismissed} from '#/ledger/dismissed-findings';
import {enteredElsewhere} from '#/ledger/entered-elsewhere';
import {listMaterials} from '#/ledger/stock/materials';

/** A material on an object's day. */
interface Use {
  object_id: string;
  date: string;
  material_id: string;
}

/** What a norm asks for, for some work. */
interface Wanted extends Use {
  id: string;
  qty: Quantity;
}

interface Work {
  id: string;
  object_id: string;
  work_date: string;
}

const BY_NORM = sql<Quantity>`sum(${outputItems.qty} * ${consumptionNorms.qty_per_unit})`;

const keyOf = ({object_id, date, material_id}: Use) => `${object_id}|${date}|${material_id}`;

const beside = (use: Use): Use[] => daysBeside(use.date).map(date => ({...use, date}));

/**
 * Recorded work that wrote nothing off, though norms that are older than it ask for material, and none of
 * that was written off on its object and day in another way, nor by hand on a day beside it that has no work
 * of its own, nor later for all work till then. Whoever has seen what they ask for has left it out on purpose,
 * and a crew may bring its own.
 */
export function workWithoutMaterial(db: Database, {hasWork, free, isFree} = readDays(db)): Work[] {
  const asked = wantedMaterial(db);
  if (asked.length === 0) return [];
  const wanted = withAlike(db, asked, free);
  const spent = spentByWork(db, wanted);
  // Of what lay on an object the user has said how much was used till that day.
  const hidden = new Set(readDismissed(db));
  const told = free.filter(use => hidden.has(forgottenWorkId(use)));
  const isSpent = (use: Use) =>
    isFree(use) ||
    spent.has(keyOf(use)) ||
    told.some(
      ({object_id, material_id, date}) =>
        object_id === use.object_id && material_id === use.material_id && date >= use.date,
    );
  const works = new Map(
    wanted.map(({id, object_id, date}) => [id, {id, object_id, work_date: date}]),
  );
  for (const use of wanted) {
    if (isSpent(use) || beside(use).some(other => !hasWork(other) && isSpent(other)))
      works.delete(use.id);
  }
  const served = servedLater(
    db,
    wanted.filter(({id}) => works.has(id)),
  );
  for (const id of served) works.delete(id);
  const notOurs = withCrewsMaterial(db, [...works.keys()]);
  return [...works.values()].filter(({id}) => !notOurs.has(id));
}

/** The works whose material a later record took with its own: a crew may tell on its last day what went into all. */
function servedLater(db: Database, lacking: readonly Wanted[]): Set<string> {
  const served = new Set<string>();
  const onAnyDay = (use: Use) => keyOf({...use, date: ''});
  const byMaterial = groupBy(lacking, onAnyDay);
  for (const taken of takenBeyondNorms(db, lacking)) {
    const earlier = (byMaterial.get(onAnyDay(taken)) ?? []).filter(
      ({id, date}) => date <= taken.date && !served.has(id),
    );
    if (isAboutSame(taken.qty, totalQty(earlier))) for (const {id} of earlier) served.add(id);
  }
  return served;
}

/** By how much records of work on these objects took more of these materials than their norms ask for, day by day. */
function takenBeyondNorms(db: Database, lacking: readonly Use[]): (Use & {qty: Quantity})[] {
  if (lacking.length === 0) return [];
  const {id, object_id, work_date: date} = outputs;
  const {material_id} = writeoffs;
  const norm = and(
    eq(consumptionNorms.work_type_id, objectWorks.work_type_id),
    eq(consumptionNorms.material_id, material_id),
    isNull(consumptionNorms.deleted_at),
  );
  const byNorm = db
    .select({qty: BY_NORM})
    .from(outputItems)
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(consumptionNorms, norm)
    .where(and(eq(outputItems.output_id, id), isNull(outputItems.deleted_at)));
  const qty = sql<Quantity>`sum(${writeoffs.qty}) - coalesce(${byNorm}, 0)`;
  const [objectIds, materialIds] = [
    lacking.map(use => use.object_id),
    lacking.map(use => use.material_id),
  ];
  return db
    .select({object_id, date, material_id, qty})
    .from(outputs)
    .innerJoin(writeoffs, and(eq(writeoffs.output_id, id), isNull(writeoffs.deleted_at)))
    .where(
      and(
        ...[isOneOf(object_id, objectIds), isNull(outputs.deleted_at)],
        isOneOf(unindexed(material_id), materialIds),
      ),
    )
    .groupBy(id, material_id)
    .having(gt(qty, 0))
    .orderBy(date)
    .all();
}

/** With what may have been used for it, of all that was written off by hand. */
function withAlike(db: Database, wanted: readonly Wanted[], free: readonly Use[]): Wanted[] {
  const cards = mapById(listMaterials(db));
  const byHand = [...new Set(free.map(use => use.material_id))].flatMap(id => cards.get(id) ?? []);
  const byNorm = groupBy(wanted, use => use.material_id);
  return Array.from(byNorm, ([id, uses]) => {
    const {name, unit} = cards.get(id)!;
    const alike = usedForNorm(unit)(name, byHand).filter(card => card.id !== id);
    return [id, ...alike.map(card => card.id)].flatMap(material_id =>
      uses.map(use => ({...use, material_id})),
    );
  }).flat();
}

/** Where the work may be: glue is written off at the end of the week. */
const DAYS_OFF = [1, -1, -2, -3, -4, -5, -6, -7];

/**
 * The days without work for which material was written off by hand, and not for work of the days before them. What a
 * crew has written off was for work that it enters itself, and of what another device has, that one asks.
 */
export function daysWithoutWork(
  db: Database,
  {hasWork, free, isFree} = readDays(db),
): Pick<Use, 'object_id' | 'date'>[] {
  const lone = free.filter(use => !use.isFromReport && !hasWork(use));
  // Day by day: the first one settles most, and to look up all takes several times as long.
  const forgotten = DAYS_OFF.reduce((left, by) => {
    const worked = left.map(use => ({...use, date: dayFrom(use.date, by)})).filter(hasWork);
    if (worked.length === 0) return left;
    const spent = spentByWork(db, worked);
    const isSpent = (use: Use) => isFree(use) || spent.has(keyOf(use));
    const unspent = new Set(worked.filter(use => !isSpent(use)).map(({id}) => id));
    return left.filter(({id}) => !unspent.has(id));
  }, lone);
  const ids = forgotten.map(({id}) => id);
  const origins = recordOrigins(db, ids);
  const theirs = enteredElsewhere(db, ['writeoffs'], isOneOf(teamVersions.record_id, ids)).all();
  const notOurs = new Set(theirs.map(({id}) => id));
  const own = forgotten.filter(({id}) => !origins.get(id)?.member_id && !notOurs.has(id));
  const days = groupBy(own, ({object_id, date}) => object_id + date);
  return Array.from(days.values(), ([{object_id, date}]) => ({object_id, date}));
}

/** The days with work, and what was written off without any. */
export function readDays(db: Database) {
  const free = usesWithoutOutput(db);
  const keys = new Set(free.map(keyOf));
  return {hasWork: workedDays(db), free, isFree: (use: Use) => keys.has(keyOf(use))};
}

/** What the norms ask for, a row for each material of work that wrote nothing off. */
function wantedMaterial(db: Database): Wanted[] {
  const writtenOff = db
    .select({id: writeoffs.id})
    .from(writeoffs)
    .where(and(eq(writeoffs.output_id, outputs.id), isNull(writeoffs.deleted_at)));
  const {id, object_id, work_date: date, material_checked} = outputs;
  const works = db
    .select({id, object_id, date})
    .from(outputs)
    .where(
      and(
        isNull(outputs.deleted_at),
        eq(material_checked, false),
        notExists(writtenOff),
        notExists(enteredElsewhere(db, ['outputs'], eq(teamVersions.record_id, id))),
      ),
    )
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
    .select({output: outputs.id, material_id, qty: BY_NORM})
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
    .groupBy(outputs.id, material_id)
    .all();
  const askedBy = groupBy(asked, norm => norm.output);
  return works.flatMap(work =>
    (askedBy.get(work.id) ?? []).map(({material_id, qty}) => ({...work, material_id, qty})),
  );
}

function workedDays(db: Database): (day: Use) => boolean {
  const worked = db
    .select({id: outputs.object_id, days: packed(sql`distinct ${outputs.work_date}`)})
    .from(outputs)
    .where(isNull(outputs.deleted_at))
    .groupBy(outputs.object_id)
    .all();
  const daysOf = new Map(worked.map(({id, days}) => [id, new Set(days)]));
  return ({object_id, date}) => daysOf.get(object_id)?.has(date) ?? false;
}

/** What was written off on objects by hand or for a bill. Tools aren't among it: they wear out on any day. */
function usesWithoutOutput(db: Database): (Use & {id: string; isFromReport: boolean})[] {
  const {id, object_id, material_id, for_date, created_at, from_report} = writeoffs;
  const used = db
    .select({id: materials.id})
    .from(materials)
    .where(eq(materials.is_reusable, false));
  const use = sql`json_array(${id}, ${object_id}, ${material_id}, ${for_date}, ${created_at}, ${from_report})`;
  type Row = [
    id: string,
    object: string,
    material: string,
    for_date: string | null,
    at: string,
    report: 0 | 1,
  ];
  const [spent] = db
    .select({uses: packed<Row>(use)})
    .from(writeoffs)
    .where(
      and(
        isNull(writeoffs.deleted_at),
        isNull(writeoffs.output_id),
        isNotNull(object_id),
        inArray(unindexed(material_id), used),
      ),
    )
    .all();
  return spent!.uses.map(([id, object_id, material_id, for_date, created_at, report]) => {
    const date = writeoffDay({for_date, created_at});
    return {id, object_id, date, material_id, isFromReport: report === 1};
  });
}

/** The keys of those that the work of their day took. */
function spentByWork(db: Database, uses: readonly Use[]): Set<string> {
  const asked = uses.map(({object_id, date, material_id}) => [object_id, date, material_id]);
  const byWork = db.all<{at: number}>(sql`
    select distinct asked.key as at from json_each(${JSON.stringify(asked)}) asked
    cross join ${outputs} on ${outputs.object_id} = asked.value ->> 0
      and ${outputs.work_date} = asked.value ->> 1 and ${isNull(outputs.deleted_at)}
    cross join ${writeoffs} on ${writeoffs.output_id} = ${outputs.id}
      and ${unindexed(writeoffs.material_id)} = asked.value ->> 2 and ${isNull(writeoffs.deleted_at)}`);
  return new Set(byWork.map(({at}) => keyOf(uses[at]!)));
}
