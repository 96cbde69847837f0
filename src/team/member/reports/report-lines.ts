/*
 * Builds a report's lines from two sources: the member's ledger tables and the groups that came
 * from the owner as stored JSON. Both are first reduced to name, unit, quantity and price, and
 * `lineOf` then gives them one shape with billed equal to fact. Nothing here writes to the
 * database or reckons a total.
 */
import {and, eq, isNull} from 'drizzle-orm';
import {z} from 'zod';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials, objectWorks, outputItems, purchaseItems, workTypes} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {storedJson} from '#/db/stored-json';
import type {ReportLine, ReportLineKind} from '#/domain';
import type {CrewEntity} from '#/ledger/crews/links';
import type {AcceptedItem} from '#/ledger/crews/potential';
import {Decimal, Kopecks} from '#/server/formats/team/values';
import type {ComposedEntry} from './compose';

function lineOf(kind: ReportLineKind, {name, unit, qty, price}: AcceptedItem): ReportLine {
  const figures = {qty_fact: qty, qty_billed: qty, price_fact: price, price_billed: price};
  return {kind, name, unit, ...figures, is_adjusted: false};
}

/** As the member's own books have the records, or as the owner has accepted them. */
export function memberLines(db: Database, entries: readonly ComposedEntry[]): ReportLine[] {
  // Counted entries split in two: those without accepted items are read from the tables by local
  // id, the others bring their items along, so that no entry is taken both ways. Lines from the
  // tables come first.
  const itemsOf = (entity: CrewEntity, read: (db: Database, ids: string[]) => AcceptedItem[]) => {
    const counted = entries.filter(entry => entry.entity === entity && entry.counted);
    const asTheyStand = counted.filter(({accepted}) => !accepted).map(({localId}) => localId);
    return [...read(db, asTheyStand), ...counted.flatMap(({accepted}) => accepted?.items ?? [])];
  };
  return [
    ...itemsOf('outputs', workItems).map(item => lineOf('work', item)),
    ...itemsOf('purchases', boughtItems).map(item => lineOf('material', item)),
  ];
}

/**
 * `deleted_at` is that of the item alone: the query does not look at whether the work or its type
 * has been deleted.
 */
function workItems(db: Database, outputIds: string[]): AcceptedItem[] {
  const {qty, price, output_id, deleted_at} = outputItems;
  return db
    .select({name: workTypes.name, unit: workTypes.unit, qty, price})
    .from(outputItems)
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(and(isOneOf(output_id, outputIds), isNull(deleted_at)))
    .orderBy(storageOrder(outputItems))
    .all();
}

function boughtItems(db: Database, purchaseIds: string[]): AcceptedItem[] {
  const {qty, price, purchase_id, deleted_at} = purchaseItems;
  return db
    .select({name: materials.name, unit: materials.unit, qty, price})
    .from(purchaseItems)
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(and(isOneOf(purchase_id, purchaseIds), isNull(deleted_at)))
    .orderBy(storageOrder(purchaseItems))
    .all();
}

/**
 * A label of blanks only is trimmed to an empty string, which `acceptedLines` then replaces just
 * like a null one.
 */
const Label = z.string().trim().nullish();

const Groups = z.array(
  z.object({
    kind: z.string(),
    counted: z.boolean(),
    lines: z.array(z.object({name: Label, unit: Label, qty: Decimal, price: Kopecks.nullish()})),
  }),
);

/** The lines that the owner counts, from his stored groups. */
export function acceptedLines(stored: string | null): ReportLine[] {
  // One malformed group fails the whole parse and leaves no lines, rather than some of them. In a
  // counted group of kind 'work', a line with only qty 8 and price 5400 becomes 8 'шт' of 'Работа'
  // at 54 ₽; another kind counts as material, and a null price as 0.
  const groups = Groups.safeParse(storedJson(stored)).data ?? [];
  return groups
    .filter(group => group.counted)
    .flatMap(({kind, lines}) =>
      lines.map(({name, unit, qty, price}) =>
        lineOf(kind === 'work' ? 'work' : 'material', {
          name: name || (kind === 'work' ? 'Работа' : 'Материал'),
          unit: unit || 'шт',
          qty,
          price: price ?? 0,
        }),
      ),
    );
}
