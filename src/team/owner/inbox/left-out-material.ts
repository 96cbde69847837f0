import {and, eq, inArray, isNull, ne, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials, writeoffs} from '#/db/schema/ledger';
import {teamInbox} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {
  dayFrom,
  daysSince,
  freeOnObject,
  localNoon,
  mapById,
  qtyOn,
  roundQty,
  similarMaterials,
  totalQty,
  writeoffDay,
} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import {givenSummary} from '#/ledger/crews/reserve';
import type {DraftWriteoff, WorkVolume} from '#/ledger/output/norm-material';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import {inPlaceOf, usualInstead} from '#/ledger/output/usual-material';
import {listMaterials} from '#/ledger/stock/materials';
import {objectPlaceStock} from '#/ledger/stock/places';
import {boughtByCrews} from '#/reports/lines/lying-material';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {chosenCard} from '#/team/owner/apply/known-choices';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {cardsOfLines} from '#/team/owner/apply/material-choice';
import {materialLines, receivedWithoutStock, termsOf} from '#/team/owner/apply/request-terms';
import {listHandovers} from '#/team/owner/handovers/handover-rows';
import {viewsWhere} from './stored-requests';

const SETTLED = ['received', 'accepted', 'rejected', 'cancelled'];

interface LeftOut extends DraftWriteoff {
  /** By the norms, be it more than there is. */
  needed: Quantity;
  /** On the object, where no crew holds it: only the owner's books know of it. */
  isLying: boolean;
}

/** Whoever writes it off by hand does so for all the days before, and who does it again will do so for as many more. */
function isCovered(day: string, byHand: readonly string[]): boolean {
  const [last, before = last] = [...new Set(byHand)].sort().reverse();
  return last !== undefined && day <= dayFrom(last, daysSince(before!, localNoon(last)));
}

/**
 * What the owner's norms ask for of the material that the crew was handed there, or else of what lies there, if it has
 * used nothing like it that day: a crew that has joined by a code has no norms.
 */
export function leftOutMaterial(
  db: Database,
  request: OwnerRequest,
  volumes: readonly WorkVolume[],
  choices: MaterialChoices = {},
): LeftOut[] {
  const {id, member_id, object_id, date} = request;
  const asked = object_id && date ? draftWriteoffs(db, volumes) : [];
  if (!object_id || !date || asked.length === 0) return [];

  const crews = crewsOfPerson(db, member_id);
  const {status, kind, request_id, ...sent} = teamInbox;
  const isTheirs = and(isOneOf(sent.member_id, crews), eq(sent.object_id, object_id));
  const mayHold = or(eq(sent.date, date), eq(kind, 'writeoff'));
  const counts = or(eq(status, 'pending'), and(mayHold, inArray(status, ['approved', 'applied'])));
  // Of a month's work that waits together, each record is compared with all others.
  const namesSome = sql`iif(json_valid(${sent.view}), json_array_length(${sent.view}, '$.materials'), 0)`;
  const hasUsed = or(eq(kind, 'writeoff'), namesSome);
  const isOther = and(ne(request_id, id), ne(kind, 'purchase'), hasUsed);
  const records = [request, ...viewsWhere(db, and(isTheirs, isOther, counts))];
  const used = records.flatMap(record =>
    materialLines(record).map(line => ({...line, name: line.name ?? '', record})),
  );
  const waiting = used.filter(({record}) => record.status === 'pending');
  // Its phone takes nothing off that it hasn't got, or gives back.
  const onTheWay = listHandovers(db, {objectId: object_id})
    .filter(one => crews.includes(one.member_id) && !SETTLED.includes(one.status))
    .flatMap(({parsed}) => parsed.map(({material_id: ref, qty}) => ({ref, qty})));
  const gone = [...waiting.filter(line => line.given), ...onTheWay];
  const held = givenSummary(db, {memberId: crews, objectId: object_id}).map(line => {
    const taken = gone.filter(({ref}) => ref === line.material_id);
    return {...line, left: roundQty(line.balance - totalQty(taken))};
  });

  const cards = mapById(listMaterials(db));
  const of = (id: string) => held.find(line => line.material_id === id);
  const instead = inPlaceOf(
    asked,
    cards,
    ({name}) => similarMaterials(name, held).map(line => line.material_id),
    id => of(id)?.left ?? 0,
  );
  const takenOver = () => {
    const isOpen = inArray(status, ['pending', 'approved', 'applied']);
    const isCustomers = sql`iif(json_valid(${sent.view}), ${sent.view} ->> 'customer', 0)`;
    const purchases = viewsWhere(db, and(isTheirs, eq(kind, 'purchase'), isOpen, isCustomers));
    return purchases
      .filter(receivedWithoutStock)
      .flatMap(purchase => materialLines(purchase).map(line => ({name: line.name ?? ''})));
  };
  const lyingInstead = usualInstead(db, object_id, asked, cards);
  const lyingAs = (norm: DraftWriteoff) => {
    const {id: material_id, ...card} = cards.get(
      lyingInstead[norm.material_id] ?? norm.material_id,
    )!;
    const {customer, own} = freeOnObject(objectPlaceStock(db, material_id, object_id));
    const lies = card.is_reusable ? 0 : roundQty(customer + own);
    // It writes off itself what it has bought or taken over, and what it brings is not the owner's.
    const isCrews = () =>
      termsOf(request).terms === 'member' ||
      boughtByCrews(db, object_id, [{material_id}]).length > 0 ||
      similarMaterials(card.name, takenOver()).length > 0;
    return {...card, material_id, left: lies > 0 && isCrews() ? 0 : lies};
  };
  const cardOf = cardsOfLines(db, member_id);
  const usedCards = used.flatMap(line => {
    const chosen = line.record === request ? chosenCard(choices, line.key) : null;
    const card = cards.get(chosen ?? cardOf(line) ?? '');
    return card ? {...line, name: card.name} : [];
  });
  const ownByHand = writtenOffByHand(db, object_id);
  const isUsed = (name: string, isLying: boolean) => {
    const alike = [used, usedCards].flatMap(lines => similarMaterials(name, lines));
    const byHand = alike.flatMap(({record}) => (record.kind === 'writeoff' && record.date) || []);
    const own = isLying ? similarMaterials(name, ownByHand).map(writeoffDay) : [];
    return alike.some(({record}) => record.date === date) || isCovered(date, [...byHand, ...own]);
  };
  return asked.flatMap(norm => {
    const handed = of(instead[norm.material_id] ?? norm.material_id);
    const isLying = !handed || handed.left <= 0;
    const card = isLying ? lyingAs(norm) : handed;
    const {material_id, name, unit, left} = card;
    const needed = qtyOn(card, norm) ?? 0;
    const qty = Math.min(left, needed);
    return qty > 0 && !isUsed(name, isLying) ? {material_id, name, unit, qty, needed, isLying} : [];
  });
}

function writtenOffByHand(db: Database, objectId: string) {
  const {object_id, output_id, for_date, created_at, deleted_at} = writeoffs;
  return db
    .select({name: materials.name, unit: materials.unit, for_date, created_at})
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(and(eq(object_id, objectId), isNull(output_id), isNull(deleted_at)))
    .all();
}
