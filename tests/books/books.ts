import {isNull, sql} from 'drizzle-orm';
import {expect} from 'vitest';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {objects, purchases} from '#/db/schema/ledger';
import {brigadeLinks, brigadeMaterials, teamState} from '#/db/schema/team';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import type {MaterialCard} from '#/ledger/stock/materials';
import {createMaterial, getMaterialOrThrow} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty} from '#/ledger/stock/places';
import {fixedDeps, memoryDb} from '../support';

const MEMBER_ACCOUNT = 7;

export const TOO_MUCH = 'Слишком большая сумма или количество - проверьте цифры';

/** A small contractor's books: enter this, expect that balance. */
export function openBooks(iso?: string) {
  const db = memoryDb();
  const deps = fixedDeps(iso);

  const object = (name = 'Дом', values: Partial<typeof objects.$inferInsert> = {}): string => {
    const row = {...stamp(deps), name, ...values};
    db.insert(objects).values(row).run();
    return row.id;
  };

  /** With the account that works for the owners of the crew objects. */
  const signIn = (): void => {
    const signedIn = {member_account: MEMBER_ACCOUNT};
    db.insert(teamState)
      .values({id: 1, ...signedIn})
      .onConflictDoUpdate({target: teamState.id, set: signedIn})
      .run();
  };

  /** An owner's object as it stands on a crew member's phone. */
  const crewObject = (link: Partial<typeof brigadeLinks.$inferInsert> = {}): string => {
    const id = object('Объект бригады');
    signIn();
    const owner = {space: 'space', owner_object_id: id, space_name: 'Заказчик'};
    const times = {created_at: deps.now(), updated_at: deps.now()};
    db.insert(brigadeLinks)
      .values({object_id: id, account: MEMBER_ACCOUNT, ...owner, ...times, ...link})
      .run();
    return id;
  };

  const material = (card: Partial<MaterialCard> = {}): string =>
    createMaterial(db, {name: 'Кабель', unit: 'м', is_consumable: false, ...card}, deps);

  /** A card that came with a handover from the owner of the space. */
  const handedOver = (card: Partial<MaterialCard> = {}, space = 'space'): string => {
    const material_id = material(card);
    const {name, unit} = getMaterialOrThrow(db, material_id);
    const origin = {material_id, space, remote_id: material_id, name, unit};
    db.insert(brigadeMaterials).values(origin).run();
    return material_id;
  };

  const buy = (
    material_id: string,
    qty: number,
    price: number,
    place: PlaceId = null,
    input: Partial<PurchaseInput> = {},
    byOwner = false,
  ): string => {
    const items = [{material_id, qty, price}];
    const purchase = {doc_date: '2026-03-10', object_id: place, items, ...input};
    return createManualPurchase(db, purchase, {...deps, byOwner});
  };

  /** Own and customer quantity at the place. */
  const at = (materialId: string, place: PlaceId): [own: number, customer: number] => {
    const {own, customer} = placeQty(db, materialId, place);
    return [own, customer];
  };

  /** Total and customer quantity, average price. */
  const card = (materialId: string): [qty: number, customer: number, avgPrice: number] => {
    const {stock_qty, customer_qty, avg_price} = getMaterialOrThrow(db, materialId);
    return [stock_qty, customer_qty, avg_price];
  };

  return {db, deps, signIn, object, crewObject, material, handedOver, buy, at, card};
}

/** The last one first. */
export const livePurchases = (db: Database) =>
  db.select().from(purchases).where(isNull(purchases.deleted_at)).all().reverse();

/** Every row of every table. */
export function everything(db: Database): unknown[] {
  const tables = db.all<{name: string}>(
    sql`select name from sqlite_master where type = 'table' order by name`,
  );
  return tables.map(({name}) => [name, db.all(sql.raw(`select * from "${name}"`))]);
}

/** The call fails with the message and leaves every table as it was. */
export function expectRefused(db: Database, call: () => unknown, message: string): void {
  const before = everything(db);
  expect(call).toThrow(expect.objectContaining({name: 'DomainError', message}));
  expect(everything(db)).toEqual(before);
}

/** Each card holds exactly what its places hold, own and customer material apart. */
export function expectPlacesMatchCards(db: Database): void {
  const apart = db.all(sql`
    select m.name, m.stock_qty, m.customer_qty, sum(s.own_qty) own, sum(s.customer_qty) customer
    from materials m left join material_stock s on s.material_id = m.id
    group by m.id
    having abs(m.stock_qty - m.customer_qty - coalesce(own, 0)) > 1e-6
        or abs(m.customer_qty - coalesce(customer, 0)) > 1e-6`);
  expect(apart).toEqual([]);
}

/** What was paid is what the uses have cost, each rounded, and what is left is worth: each purchase rounds the average. */
export function expectCostsMatchPurchases(db: Database): void {
  const apart = db.all(sql`
    with bought as (
      select material_id id, sum(i.qty * i.price) paid, sum(i.qty) * count(*) / 2 rounding
      from purchase_items i join purchases p on p.id = i.purchase_id
      where i.deleted_at is null and not p.is_customer_supplied group by 1
    )
    select name, paid, used, stock_qty - customer_qty own, avg_price
    from bought join materials m using (id) left join (
      select material_id, sum(cost) used, count(*) / 2.0 rounded from writeoffs
      where deleted_at is null group by 1
    ) on material_id = id
    where not is_reusable and stock_qty >= customer_qty
      and abs(paid - coalesce(used, 0) - (stock_qty - customer_qty) * avg_price)
        > rounding + coalesce(rounded, 0)`);
  expect(apart).toEqual([]);
}
