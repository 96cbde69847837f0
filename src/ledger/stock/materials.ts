import type {SQL} from 'drizzle-orm';
import {and, asc, eq, exists, getTableColumns, isNull, lt, or, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment, sideStamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {prepared} from '#/db/prepared';
import {materials, materialStock, purchaseItems, purchases} from '#/db/schema/ledger';
import {brigadeMaterials, teamState} from '#/db/schema/team';
import type {CalledAlso, Money, Quantity, StockBalance} from '#/domain';
import {DEFAULT_REUSABLE_RESOURCE, namesakeKey, roundQty} from '#/domain';
import {identifyLines} from '#/ledger/bills/line-sources';
import {joinedNames} from '#/ledger/crews/material-names';
import {amountToStore, qtyToStore} from '#/ledger/limits';
import {materialsInTrash, reviveMaterial} from '#/ledger/trash/revive';

export type Material = typeof materials.$inferSelect;

export interface ListedMaterial extends Material, CalledAlso {
  is_low: boolean;
  own_qty: Quantity;
}

/** What the user writes on a material's card; stock and average price come from the records. */
export interface MaterialCard {
  name: string;
  unit: string;
  is_consumable: boolean;
  is_reusable?: boolean;
  /** Over how many objects the price of a reusable material is spread. */
  resource_objects?: number;
  low_stock_threshold?: Quantity | null;
  bill_price?: Money | null;
}

export const NO_BRIGADE_MATERIAL_PURCHASE =
  'Этот материал выдаёт заказчик - его не закупают. Купите свой материал под своим названием';

export const WRONG_BILL_PRICE = 'Проверьте цену для заказчика';

const MATERIAL_GONE = 'Материал не найден';
const MOST_RESOURCE_OBJECTS = 1000;

/** Of a card, all that no customer has brought, wherever it lies. */
export const OWN_QTY = sql<number>`round(${materials.stock_qty} - ${materials.customer_qty}, 3)`;

/**
 * Of a card, whether it is time to buy. What a trade only brought onto the list can't run out, nor what may lie in
 * the warehouse of another device.
 */
export const RUNS_LOW = sql<boolean>`(${materials.stock_qty} <= ${materials.low_stock_threshold} and exists (
  select 1 from ${purchaseItems} line join ${purchases} bought on bought.id = line.purchase_id
  where line.material_id = materials.id and line.deleted_at is null and (bought.object_id is null
    or not exists (select 1 from ${teamState} where other_device_until is not null))))`;

export function listMaterials(db: Database): ListedMaterial[] {
  const listed = db
    .select({...getTableColumns(materials), is_low: RUNS_LOW.mapWith(Boolean)})
    .from(materials)
    .where(isNull(materials.deleted_at))
    .orderBy(asc(materials.name))
    .all();
  const joined = joinedNames(db, listed);
  return listed.map(material => ({
    ...material,
    other_names: joined.get(material.id),
    own_qty: roundQty(material.stock_qty - material.customer_qty),
  }));
}

const cardOf = prepared(db =>
  db
    .select()
    .from(materials)
    .where(eq(materials.id, sql.placeholder('id'))),
);

export function getMaterialOrThrow(db: Database, materialId: string): Material {
  const material = materialForRevert(db, materialId);
  if (material.deleted_at) throw new DomainError(MATERIAL_GONE);
  return material;
}

/** Taking a record back reaches its material's card even in the trash. */
export function materialForRevert(db: Database, materialId: string): Material {
  const material = cardOf(db).get({id: materialId});
  if (!material) throw new DomainError(MATERIAL_GONE);
  return material;
}

function cardColumns(card: MaterialCard) {
  const name = card.name.trim();
  const unit = card.unit.trim();
  const {is_reusable = false, resource_objects = DEFAULT_REUSABLE_RESOURCE} = card;
  if (!name) throw new DomainError('Укажите название материала');
  if (!unit) throw new DomainError('Укажите единицу измерения');
  if (is_reusable && card.is_consumable) {
    throw new DomainError('Выберите одно: расходка или многоразовое');
  }
  if (
    !Number.isInteger(resource_objects) ||
    resource_objects < 1 ||
    resource_objects > MOST_RESOURCE_OBJECTS
  ) {
    throw new DomainError('Ресурс - целое число объектов, от 1 до 1000');
  }
  const {low_stock_threshold: threshold = null, bill_price = null} = card;
  if (bill_price !== null && !Number.isInteger(bill_price)) throw new DomainError(WRONG_BILL_PRICE);
  return {
    name,
    unit,
    is_consumable: card.is_consumable,
    is_reusable,
    resource_objects,
    low_stock_threshold: threshold === null ? null : qtyToStore(threshold),
    bill_price: bill_price === null ? null : amountToStore(bill_price),
  };
}

type Named = readonly {material_id?: string | null}[];

function those(db: Database, lines: Named, which: SQL | undefined): string[] {
  const ids = lines.flatMap(({material_id}) => material_id || []);
  return db
    .select({id: materials.id})
    .from(materials)
    .where(and(isOneOf(materials.id, ids), which))
    .all()
    .map(({id}) => id);
}

/** Those materials of the lines that are tools. */
export const reusableOf = (db: Database, lines: Named): string[] =>
  those(db, lines, eq(materials.is_reusable, true));

/** Those that may have been used before they are bought: tools, and what more was used of than there was. */
export const usedBefore = (db: Database, lines: Named): string[] =>
  those(db, lines, or(eq(materials.is_reusable, true), lt(OWN_QTY, 0), warehouseOwes(db)));

const warehouseOwes = (db: Database): SQL =>
  exists(
    db
      .select({found: sql`1`})
      .from(materialStock)
      .where(
        and(
          eq(materialStock.material_id, materials.id),
          isNull(materialStock.object_id),
          isNull(materialStock.deleted_at),
          lt(materialStock.own_qty, 0),
        ),
      ),
  );

/** A deleted one of the same name and unit comes back for it, with its norms and what the card leaves out. */
export function createMaterial(db: Database, card: MaterialCard, deps: ServiceDeps): string {
  const columns = cardColumns(card);
  const key = namesakeKey(columns);
  const old = materialsInTrash(db).find(
    material => namesakeKey(material) === key && !isBrigadeMaterial(db, material.id),
  );
  if (old) {
    const is_reusable = old.is_reusable && !card.is_consumable;
    db.transaction(tx => {
      reviveMaterial(tx, old.id, deps);
      updateMaterial(tx, old.id, {...old, is_reusable, ...card}, deps);
    });
    return old.id;
  }
  const row = {...sideStamp(deps), ...columns};
  db.insert(materials).values(row).run();
  return row.id;
}

/** Takes the whole card: what is left out goes back to its default. */
export function updateMaterial(
  db: Database,
  materialId: string,
  card: MaterialCard,
  clock: ServiceDeps,
): void {
  const deps = atOneMoment(clock);
  db.transaction(tx => {
    const material = getMaterialOrThrow(tx, materialId);
    const columns = cardColumns(card);
    if (material.name !== columns.name || material.unit !== columns.unit) {
      identifyLines(tx, 'material', material, deps);
    }
    changeRow(tx, materials, materialId, {...columns, updated_at: deps.now()});
  });
}

/** Whether the material came with an owner's handover, on a crew member's phone. */
export function isBrigadeMaterial(db: Database, materialId: string | null | undefined): boolean {
  return hasAny(db, brigadeMaterials, eq(brigadeMaterials.material_id, materialId ?? ''));
}

export function stockBalance(material: Material): StockBalance {
  return {
    qty: material.stock_qty,
    customerQty: material.customer_qty,
    avgPrice: material.avg_price,
  };
}

const saveStock = prepared(db =>
  db
    .update(materials)
    .set({
      stock_qty: sql`${sql.placeholder('qty')}`,
      customer_qty: sql`${sql.placeholder('customerQty')}`,
      avg_price: sql`${sql.placeholder('avgPrice')}`,
    })
    .where(eq(materials.id, sql.placeholder('id'))),
);

/**
 * The card's half of every stock step; the places change by the same amounts. The card's time stays: by it
 * devices tell whose name and unit are the later ones.
 */
export function saveStockBalance(db: Database, materialId: string, stock: StockBalance): void {
  saveStock(db).run({...stock, id: materialId});
}
