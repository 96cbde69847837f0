import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasLive} from '#/db/has-rows';
import {materials} from '#/db/schema/ledger';
import type {MaterialQty, Quantity} from '#/domain';
import {kopecks, namesakeKey, normalizeName, qtyOn} from '#/domain';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import {meantByCrew} from '#/ledger/crews/material-names';
import {cardsByName, nameableMaterials} from '#/ledger/stock/cards-by-name';
import {createMaterial, getMaterialOrThrow} from '#/ledger/stock/materials';
import type {OwnerRequest, RequestItemLine} from '#/server/formats/team/requests';
import {chosenCard} from './known-choices';
import type {MaterialLine, PlacedRequest} from './request-terms';
import {itemLines, takesWhatThereIs} from './request-terms';
import {MaterialLacking, waitingPurchase} from './waiting-purchase';

interface Named {
  name: string;
  unit: string;
}

type MaterialChoice = {existing: string} | {create: Named};

/** The owner's own word on which material a line means, by the line's key. */
export type MaterialChoices = Readonly<Record<number, MaterialChoice | undefined>>;

export class MaterialChoiceNeeded extends MaterialLacking {
  constructor(
    readonly line: number,
    message: string,
    purchaseId?: string,
  ) {
    super(message, purchaseId);
  }
}

/** Gives the one card that a line names, if there is any. */
function materialFinder(db: Database) {
  const cards = cardsByName(db);
  return (line: number, named: Named): string | null => {
    const [first, second] = cards.named(named);
    if (!second) return first ?? null;
    const several = `Нужен выбор материала: в справочнике несколько «${named.name}»`;
    throw new MaterialChoiceNeeded(line, several);
  };
}

/** The owner's card may have been corrected since the crew counted: two sacks are 50 kg of «Клей 25 кг». */
function countedAnew(db: Database, {name, unit}: Named, said: Quantity): MaterialQty | null {
  const key = normalizeName(name);
  const [found, other] = nameableMaterials(db).flatMap(card => {
    const qty = normalizeName(card.name) === key ? qtyOn(card, {qty: said, unit}) : null;
    return qty === null ? [] : {material_id: card.id, qty};
  });
  return found && !other ? found : null;
}

/** The same of a card that he has chosen for another name. */
export function countedBy(
  db: Database,
  material: string,
  {unit, qty}: Pick<MaterialLine, 'unit' | 'qty'>,
): Quantity {
  return (unit && qtyOn(getMaterialOrThrow(db, material), {qty, unit})) || qty;
}

/** Finds the owner's material behind a name that a crew has written off, and how much of it that is. */
export function usedMaterialFinder(db: Database, request: PlacedRequest, choices: MaterialChoices) {
  const find = materialFinder(db);
  return (line: number, name: string, unit: string, qty: Quantity): MaterialQty | null => {
    const found = chosenCard(choices, line) ?? find(line, {name, unit});
    if (found) return {material_id: found, qty: countedBy(db, found, {unit, qty})};
    const purchase = waitingPurchase(db, request, {name, unit});
    const counted = purchase ? null : countedAnew(db, {name, unit}, qty);
    if (counted || (!purchase && takesWhatThereIs(request))) return counted;
    const missing = purchase
      ? `В справочнике нет «${name}» (${unit}). ${purchase.advice}`
      : `Нужен выбор материала: в справочнике нет «${name}» (${unit})`;
    throw new MaterialChoiceNeeded(line, missing, purchase?.id);
  };
}

/** The owner's card that a line means, if just one does. */
export function cardsOfLines(
  db: Database,
  crew: string,
): (line: Pick<MaterialLine, 'ref' | 'name' | 'unit'>) => string | null {
  const cards = cardsByName(db);
  const meant = meantByCrew(db, crew);
  return ({ref, name, unit}) => {
    if (ref && hasLive(db, materials, eq(materials.id, ref))) return ref;
    if (!name || !unit) return null;
    const [card, other] = cards.named({name, unit});
    return card && !other ? card : meant({name, unit});
  };
}

/** Handed-over material is known by its card; only where that was merged away does the owner choose. */
export function handedMaterial(
  db: Database,
  {key, ref, name}: {key: number; ref: string; name: string | null},
  choices: MaterialChoices,
): string {
  if (hasLive(db, materials, eq(materials.id, ref))) return ref;
  const chosen = chosenCard(choices, key);
  if (chosen) return chosen;
  const gone = `Нужен выбор материала: карточки «${name ?? 'материал'}» больше нет`;
  throw new MaterialChoiceNeeded(key, gone);
}

/** The lines of a crew's purchase; what the owner has no card for gets one. */
export function purchaseItems(
  db: Database,
  request: OwnerRequest,
  choices: MaterialChoices,
  deps: ServiceDeps,
): PurchaseLine[] {
  const find = materialFinder(db);
  const made = new Map<string, string>();

  function newMaterial(named: Named): string {
    const key = namesakeKey(named);
    const id = made.get(key) ?? createMaterial(db, {...named, is_consumable: false}, deps);
    made.set(key, id);
    return id;
  }

  function materialOf(line: RequestItemLine, index: number): string {
    if (line.ref) return line.ref;
    const choice = choices[index];
    if (choice && 'existing' in choice) return choice.existing;
    const {name, unit} = choice?.create ?? line;
    const named = {name: name?.trim() ?? '', unit: unit?.trim() ?? ''};
    if (!named.name || !named.unit) {
      throw new DomainError('У нового материала заявки нет названия или единицы');
    }
    return (choice ? null : find(index, named)) ?? newMaterial(named);
  }

  return itemLines(request).map((line, index) => ({
    material_id: materialOf(line, index),
    qty: line.qty,
    price: kopecks(line.price),
  }));
}
