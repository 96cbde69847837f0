import type {SQL} from 'drizzle-orm';
import {and, eq, gt, inArray, isNotNull, isNull, ne, or, sql, sum} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {hasAny, hasLive} from '#/db/has-rows';
import {
  materials,
  materialStock,
  objects,
  outputs,
  purchaseItems,
  purchases,
  writeoffs,
} from '#/db/schema/ledger';
import {brigadeLinks, brigadeMaterials, teamDrafts, teamState} from '#/db/schema/team';
import type {Money, Quantity} from '#/domain';
import {
  formatDate,
  freeOnObject,
  groupBy,
  isFarOff,
  namesakeKey,
  qtyWithUnit,
  roundQty,
  totalQty,
} from '#/domain';
import {underOtherName} from '#/domain/under-other-name';
import {brigadeLink, isBrigadeObject} from '#/ledger/crews/links';
import {pendingHandovers} from '#/ledger/crews/member-handovers';
import {reserveOf, reserveOfPerson, TAKE_BACK} from '#/ledger/crews/reserve';
import {repaidObjects} from '#/ledger/crews/terms';
import {boughtAmong} from './bought';
import {withoutKeptApart} from './kept-apart';
import type {Material} from './materials';
import {isBrigadeMaterial} from './materials';
import type {PlaceId} from './places';
import {freeOwn, objectPlaceStock} from './places';
import {USED_LESS} from './writeoff-warnings';

type Named = Pick<Material, 'id' | 'name' | 'unit'> & {
  avg_price?: Money;
  /** How much, where that is known. */
  lacking?: Quantity;
  /** How such are on their way into the books: that is likelier than another customer's. */
  coming?: string | null;
};

export const ON_RECEIPT =
  'Возможно, материал в чеке, который ещё не проведён: проведите чек, закупку не вносите';

export const ON_TELLING =
  'Возможно, закупка уже надиктована и ещё не проведена: проведите её, второй раз не вносите';

const PERHAPS_THERE =
  'Возможно, закупка внесена на другом вашем устройстве: тогда второй раз её не вносите';

/**
 * Where material may be that is used at the place and isn't in its books, and what to do instead of
 * entering a purchase. Null for what was never bought, as far as the books know: only then may a text
 * speak of a missing purchase. Of several materials it speaks of the first that was found; without any it
 * is said of all.
 */
export const elsewhere = (db: Database, place: PlaceId, ...lacking: Named[]): string | null =>
  elsewhereWith(db, place, lacking).found;

const PERHAPS_BROUGHT =
  'Раньше его привозил заказчик: если привёз ещё, внесите приходом с отметкой «Материал заказчика», а если купили вы, внесите чек';

/** The same with the material that it speaks of, where that is dealt with on its card. */
export function elsewhereWith(
  db: Database,
  place: PlaceId,
  lacking: readonly Named[],
): {found: string | null; material?: Named} {
  const first = firstFound(lacking, material => foundElsewhere(db, place, material));
  if (first) return first.advice === PERHAPS_BROUGHT ? {found: first.found} : first;
  if (!hasOtherDevice(db)) return {found: null};
  // Once it lies on the object, the write-off takes it from there, whichever device has entered that.
  const then = isBrigadeObject(db, place) ? '' : ', а там переместите материал на объект';
  return {found: `${PERHAPS_THERE}${then}. Если её нет и там, внесите чек`};
}

/** What there is to say of the first of the materials of which there is anything; among others it names that one. */
export function firstFound<Lacking extends Pick<Named, 'name'>>(
  materials: readonly Lacking[],
  find: (material: Lacking) => string | null,
) {
  for (const material of materials) {
    const advice = find(material);
    if (!advice) continue;
    return {material, advice, found: materials.length > 1 ? saidOf(material, advice) : advice};
  }
  return null;
}

function saidOf({name}: Pick<Named, 'name'>, found: string): string {
  const said = found.includes(`«${name}»`) ? found : `«${name}» - ${continued(found)}`;
  return `${said}. Остальное - возможно, не внесён чек`;
}

const continued = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1);

function foundElsewhere(db: Database, place: PlaceId, material: Named): string | null {
  const {coming} = material;
  if (place && isBrigadeObject(db, place)) {
    return givenBy(db, place, material) ?? coming ?? leftOnAnother(db, place, material);
  }
  // Leftovers lie everywhere: the other device may have bought it for this object today.
  const there = place ? onOtherObject(db, place, material) : null;
  return (
    heldThere(db, place, material) ??
    lyingAs(db, place, material) ??
    coming ??
    (there && hasOtherDevice(db) ? there + orElse(PERHAPS_THERE) : there) ??
    broughtByCustomer(db, place, material) ??
    perhapsNamed(db, material, ownStock(db, null, place ? undefined : material)) ??
    lyingOnOwners(db, material)
  );
}

const OR_ELSE = ', а если нет, ';

/** Ends a text that names something likelier than what `elsewhere` has found. */
export function orElse(found: string | null): string {
  if (!found) return `${OR_ELSE}внесите чек или приход`;
  // Two such choices in one sentence can't be followed.
  return (found.includes(OR_ELSE) ? '. Если нет: ' : OR_ELSE) + continued(found);
}

/** Of material that lies there without a price. */
export const pricedElsewhere = (db: Database): string | null =>
  hasOtherDevice(db) ? PERHAPS_THERE : null;

/**
 * Ends a refusal to take so much from the place: what was delivered to the object lies there already, and the rest may
 * lie on another one or in the warehouse of another device.
 */
export function orFromThere(
  db: Database,
  {from, to}: {from: PlaceId; to: PlaceId},
  {lacking = 0, ...material}: Named,
  {take, choose = ''}: {take: string; choose?: string},
): string {
  if (from) return '';
  const {id, unit} = material;
  const lying = to ? freeOwn(db, id, to) : 0;
  const there = lying > 0 ? `. На объекте уже лежит ${qtyWithUnit(lying, unit)}${choose}` : '';
  const isEnough = lying >= lacking || !hasOtherDevice(db);
  if (isEnough) return there;
  return `${there}. ${onOtherObject(db, to, material) ?? `${PERHAPS_THERE}, а ${take} с него`}`;
}

/** `elsewhere` on the owner's side, for what a crew has used: none of that is taken from the warehouse. */
export function elsewhereForCrew(
  db: Database,
  {object_id, member_id}: {object_id: string; member_id: string},
  material: Named,
): string | null {
  const qtyOf = (qty: Quantity) => qtyWithUnit(qty, material.unit);
  const {own, customer} = reserveOfPerson(db, object_id, material.id, member_id);
  if (own + customer > 0) {
    return `Бригаде выдано ${qtyOf(own + customer)}: пусть спишет выданное, закупку не вносите`;
  }
  return inWarehouse(db, material) ?? elsewhere(db, object_id, material);
}

function inWarehouse(db: Database, {id, unit}: Named): string | null {
  const lying = freeOwn(db, id, null);
  return lying > 0
    ? `На складе лежит ${qtyWithUnit(lying, unit)}: переместите на объект, закупку не вносите`
    : null;
}

/** From where the object may have got what it lacks. */
export const whereItLies = (db: Database, place: string, material: Named): string | null =>
  inWarehouse(db, material) ?? onOtherObject(db, place, material);

export interface MendingMove {
  materialId: string;
  /** Empty for the warehouse. */
  from: string;
  to: string;
  qty: Quantity;
}

type LackingThere = Pick<MendingMove, 'materialId' | 'to'> & {lacking: Quantity};

/** The move that fetches it from another object; null where none has any that no crew holds. */
export function moveFromOther(
  db: Database,
  {materialId, to, lacking}: LackingThere,
): MendingMove | null {
  const [there] = onOtherObjects(db, to, materialId);
  if (!there || there.free <= 0) return null;
  return {materialId, from: there.object, to, qty: roundQty(Math.min(lacking, there.free))};
}

/** The move that `whereItLies` speaks of. */
export function moveToMend(db: Database, lacking: LackingThere): MendingMove | null {
  const {materialId, to} = lacking;
  const stored = freeOwn(db, materialId, null);
  return stored > 0
    ? {materialId, from: '', to, qty: roundQty(Math.min(lacking.lacking, stored))}
    : moveFromOther(db, lacking);
}

/**
 * Whether another device of the user is in use. Each has a warehouse of its own, and hears nothing of what was
 * bought for the others'.
 */
export function hasOtherDevice(db: Database): boolean {
  return hasAny(db, teamState, isNotNull(teamState.other_device_until));
}

/** Also one that is lost by now: what it did with its warehouse, this one's doesn't make good. */
export function hadOtherDevice(db: Database): boolean {
  return hasAny(db, teamState, eq(teamState.other_device, 1));
}

/** The same within a query. */
export const HAD_OTHER_DEVICE = sql`EXISTS (SELECT 1 FROM _team_state WHERE other_device = 1)`;

/** Only its own write-offs take what a crew holds. */
function heldThere(db: Database, place: PlaceId, {id, unit}: Named): string | null {
  const {own, customer} = reserveOf(db, place, id);
  const held = roundQty(own + customer);
  return held > 0
    ? `На этом объекте ${qtyWithUnit(held, unit)} у бригады: пусть спишет сама или заберите остаток (${TAKE_BACK}), закупку не вносите`
    : null;
}

/** What lies on objects, the user's own and those of the owners he works for. */
function onObjects(db: Database, ...which: (SQL | undefined)[]) {
  const {id, name, unit} = materials;
  const {material_id, object_id, own_qty: own, customer_qty: customer} = materialStock;
  return db
    .select({id, name, unit, object: objects.id, place: objects.name, own, customer})
    .from(materialStock)
    .innerJoin(materials, eq(id, material_id))
    .innerJoin(objects, eq(objects.id, object_id))
    .leftJoin(brigadeLinks, eq(brigadeLinks.object_id, object_id))
    .where(and(isNull(materialStock.deleted_at), or(gt(own, 0), gt(customer, 0)), ...which))
    .all();
}

/** Where a write-off can be entered. */
const IS_OPEN = and(
  ...[eq(objects.status, 'active'), isNull(objects.deleted_at)],
  ...[isNull(brigadeLinks.revoked_at), isNull(brigadeLinks.disabled_at)],
);

/** The open objects where material lies that their owners have handed over, by material. */
export function handedOver(db: Database): Map<string, string[]> {
  const {object_id} = brigadeLinks;
  const lines = onObjects(db, IS_OPEN, isNotNull(object_id), gt(materialStock.customer_qty, 0));
  const byMaterial = groupBy(lines, line => line.id);
  return new Map(Array.from(byMaterial, ([id, at]) => [id, at.map(line => line.object)]));
}

/** On which other objects of the user it lies; what no crew holds comes first. */
export function onOtherObjects(db: Database, place: PlaceId, materialId: string) {
  const {material_id, object_id, own_qty} = materialStock;
  return onObjects(
    db,
    ...[eq(material_id, materialId), place ? ne(object_id, place) : undefined],
    ...[gt(own_qty, 0), isNull(brigadeLinks.object_id)],
  )
    .map(line => ({...line, free: roundQty(freeOwn(db, materialId, line.object))}))
    .sort((a, b) => b.free - a.free);
}

/** Whoever takes more off the warehouse than it has may have used what was brought to an object. */
export function usedOnObject(db: Database, material: Named): string | null {
  const {id, unit, lacking = 0} = material;
  const [there] = onObjects(db, IS_OPEN, eq(materials.id, id))
    .map(({object, place}) => {
      const free = freeOnObject(objectPlaceStock(db, id, object));
      return {place, qty: roundQty(free.own + free.customer)};
    })
    .sort((a, b) => b.qty - a.qty);
  if (!there || there.qty <= 0) return onOtherObject(db, null, material);
  const otherwise = lacking > there.qty ? orElse(null) : '';
  return `На объекте «${there.place}» лежит ${qtyWithUnit(there.qty, unit)}: если взяли там, выберите его в «Куда»${otherwise}`;
}

/** What was brought to another object may have been used here; a crew has to give back what it holds first. */
export function onOtherObject(
  db: Database,
  place: PlaceId,
  {id, unit, lacking = 0}: Named,
): string | null {
  const lying = onOtherObjects(db, place, id);
  const [there] = lying;
  if (!there) return null;
  const free = totalQty(lying.map(({free: qty}) => ({qty})));
  // With not half of it lying anywhere, the norm may have a digit too many.
  const doubt = isFarOff(lacking, free) ? `, а ${USED_LESS}` : '';
  const rest = lacking > free ? `, остальное внесите чеком${doubt}` : '';
  // Nothing is moved to a finished object.
  const isOver = place && findRow(db, objects, place)?.status !== 'active';
  const move = `${isOver ? 'верните этот объект в работу и ' : ''}переместите сюда`;
  return there.free > 0
    ? `На объекте «${there.place}» лежит ${qtyWithUnit(there.free, unit)}: ${move}, сколько взяли${rest}`
    : `На объекте «${there.place}» ${qtyWithUnit(there.own, unit)} у бригады: заберите на склад (${TAKE_BACK}), закупку не вносите`;
}

/** On the object itself, under the name of a receipt. */
export const lyingAs = (db: Database, place: PlaceId, material: Named): string | null =>
  place ? perhapsNamed(db, material, ownStock(db, place)) : null;

const perhapsNamed = (db: Database, material: Named, cards: ReturnType<typeof ownStock>) =>
  underOtherName([material], withoutKeptApart(db, material, cards));

/** Of what the user never buys himself. */
function broughtByCustomer(db: Database, place: PlaceId, {id}: Named): string | null {
  const isHis = and(
    eq(purchases.is_customer_supplied, true),
    isNull(purchases.deleted_at),
    place ? eq(purchases.object_id, place) : undefined,
  );
  const his = db.select({id: purchases.id}).from(purchases).where(isHis);
  const isBrought = and(eq(purchaseItems.material_id, id), inArray(purchaseItems.purchase_id, his));
  return boughtAmong(db, [id]).size === 0 && hasLive(db, purchaseItems, isBrought)
    ? PERHAPS_BROUGHT
    : null;
}

/**
 * What lies at a place, and on the objects that have used this material. What was bought for another object isn't what is
 * missing here.
 */
export function ownStock(db: Database, place: PlaceId, used?: Pick<Named, 'id'>) {
  const {id, name, unit, is_reusable, avg_price, deleted_at} = materials;
  const {material_id, object_id, own_qty} = materialStock;
  const isUsed = and(eq(writeoffs.material_id, used?.id ?? ''), isNull(writeoffs.deleted_at));
  const users = db.select({id: writeoffs.object_id}).from(writeoffs).where(isUsed);
  return db
    .select({id, name, unit, is_reusable, avg_price, stock_qty: sum(own_qty).mapWith(roundQty)})
    .from(materialStock)
    .innerJoin(materials, eq(id, material_id))
    .where(
      and(
        ...[isNull(deleted_at), eq(is_reusable, false), gt(own_qty, 0)],
        or(place ? eq(object_id, place) : isNull(object_id), used && inArray(object_id, users)),
      ),
    )
    .groupBy(id)
    .all();
}

/** What the owner of the object has handed over there, be it under a card of its own. */
function givenBy(db: Database, objectId: string, material: Named): string | null {
  const key = namesakeKey(material);
  const qtyOf = (lines: readonly (Named & {qty: Quantity})[]): string | null => {
    const meant = lines.filter(line => line.id === material.id || namesakeKey(line) === key);
    const qty = meant.reduce((sum, line) => roundQty(sum + line.qty), 0);
    return qty > 0 ? qtyWithUnit(qty, material.unit) : null;
  };
  const onItsWay = qtyOf(
    pendingHandovers(db, objectId)
      .flatMap(({parsed}) => parsed)
      .map(({material_id: id, ...line}) => ({...line, id})),
  );
  if (onItsWay) return `Заказчик передал ${onItsWay}: отметьте «Получил», закупку не вносите`;
  if (isBrigadeMaterial(db, material.id)) {
    return (
      heldByRejected(db, objectId, material.id) ??
      'Его выдаёт заказчик: попросите передать ещё или уменьшите списание'
    );
  }
  const lying = qtyOf(lyingOfOwner(db, objectId));
  return lying && `На объекте лежит ${lying} от заказчика: спишите его, закупку не вносите`;
}

/** Work that the owner has sent back keeps its material until the crew corrects or deletes it. */
function heldByRejected(db: Database, objectId: string, materialId: string): string | null {
  const isRejected = and(
    ...[eq(teamDrafts.record_entity, 'outputs'), eq(teamDrafts.local_id, outputs.id)],
    eq(teamDrafts.status, 'rejected'),
  );
  const held = db
    .select({day: outputs.work_date, qty: writeoffs.qty, unit: materials.unit})
    .from(outputs)
    .innerJoin(teamDrafts, isRejected)
    .innerJoin(writeoffs, and(eq(writeoffs.output_id, outputs.id), isNull(writeoffs.deleted_at)))
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(
      and(
        ...[eq(outputs.object_id, objectId), isNull(outputs.deleted_at)],
        eq(writeoffs.material_id, materialId),
      ),
    )
    .all();
  const [first] = held;
  if (!first) return null;
  const qty = qtyWithUnit(totalQty(held), first.unit);
  return `${qty} держит выработка за ${formatDate(first.day)}, которую заказчик отклонил: исправьте или удалите её`;
}

/**
 * What the crew has on another object of the same owner. What it has bought moves between objects with the same terms;
 * what the owner has repaid or given he can hand over on any.
 */
function leftOnAnother(db: Database, objectId: string, material: Named): string | null {
  const key = namesakeKey(material);
  const repaid = repaidObjects(db);
  const isAlike = ({object}: {object: string}) => repaid.get(object) === repaid.get(objectId);
  const {space} = brigadeLink(db, objectId)!;
  const lying = onObjects(
    db,
    ne(brigadeLinks.object_id, objectId),
    eq(brigadeLinks.space, space),
  ).filter(line => line.id === material.id || namesakeKey(line) === key);
  const bought = lying.filter(({own}) => own > 0);
  const left = bought.find(isAlike) ?? bought.find(({object}) => repaid.has(object));
  if (left) {
    const way = isAlike(left)
      ? 'переместите его сюда'
      : 'попросите заказчика переместить его сюда и передать вам';
    return `На объекте «${left.place}» лежит ${qtyWithUnit(left.own, left.unit)}: ${way}, если он оттуда, второй раз закупку не вносите. Если его дал заказчик, не списывайте: он спишет сам`;
  }
  const given = lying.find(({customer}) => customer > 0);
  return given
    ? `На объекте «${given.place}» у вас ${qtyWithUnit(given.customer, given.unit)} от заказчика: попросите его передать их сюда, закупку не вносите`
    : null;
}

/**
 * What a crew member has on an owner's object, for a place of his own. What its owner has repaid or given never moves
 * there, but may have been used.
 */
function lyingOnOwners(db: Database, material: Named): string | null {
  const key = namesakeKey(material);
  const repaid = repaidObjects(db);
  const [there] = onObjects(db, isNotNull(brigadeLinks.object_id))
    .filter(line => line.id === material.id || namesakeKey(line) === key)
    .map(({own, customer, ...line}) => {
      const isOwners = repaid.has(line.object) || own <= 0;
      return {...line, isOwners, qty: isOwners ? roundQty(Math.max(0, own) + customer) : own};
    })
    .sort((a, b) => b.qty - a.qty);
  if (!there) return null;
  const way = there.isOwners
    ? ' (материал заказчика): если взяли там, закупку не вносите'
    : ': если взяли там, переместите';
  const qty = qtyWithUnit(there.qty, there.unit);
  return `На объекте «${there.place}» лежит ${qty}${way}${orElse(pricedElsewhere(db))}`;
}

function lyingOfOwner(db: Database, objectId: string): (Named & {qty: Quantity})[] {
  const {material_id: id, name, unit} = brigadeMaterials;
  return db
    .select({id, name, unit, qty: materialStock.customer_qty})
    .from(brigadeMaterials)
    .innerJoin(materialStock, eq(materialStock.material_id, id))
    .where(and(eq(materialStock.object_id, objectId), gt(materialStock.customer_qty, 0)))
    .all();
}
