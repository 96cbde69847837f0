import {and, eq, inArray, isNull, ne, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials, writeoffs} from '#/db/schema/ledger';
import {teamInbox} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {
  dayFrom,
  daysSince,
  localNoon,
  mapById,
  qtyOn,
  roundQty,
  similarMaterials,
  totalQty,
  usedForNorm,
  writeoffDay,
} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import {givenSummary} from '#/ledger/crews/reserve';
import {ACCEPTED_STATUSES} from '#/ledger/crews/revisions';
import type {DraftWriteoff, WorkVolume} from '#/ledger/output/norm-material';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import {inPlaceOf, usualInstead} from '#/ledger/output/usual-material';
import type {Material} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import {availableForObject} from '#/ledger/stock/places';
import {boughtByCrews} from '#/reports/lines/lying-material';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {chosenCard} from '#/team/owner/apply/known-choices';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {cardsOfLines} from '#/team/owner/apply/material-choice';
import type {PlacedRequest} from '#/team/owner/apply/request-terms';
import {materialLines, receivedWithoutStock, termsOf} from '#/team/owner/apply/request-terms';
import {listHandovers} from '#/team/owner/handovers/handover-rows';
import {viewsWhere} from './stored-requests';

const SETTLED = ['received', 'accepted', 'rejected', 'cancelled'];

export interface LeftOut extends DraftWriteoff {
  /** By the norms, be it more than there is. */
  needed: Quantity;
  left: Quantity;
}

interface Use {
  name: string;
  day: string;
  isByHand: boolean;
}

type Cards = ReadonlyMap<string, Material>;

/**
 * What the owner's norms ask for and the crew has used nothing like that day: one that has joined by a code has no
 * norms. It holds the material there, or else the owner's own work would take it, and only his books know of it.
 */
export function leftOutMaterial(
  db: Database,
  request: OwnerRequest,
  volumes: readonly WorkVolume[],
  choices: MaterialChoices = {},
): Record<'held' | 'lying', LeftOut[]> {
  const leftOut = {held: [] as LeftOut[], lying: [] as LeftOut[]};
  const {object_id, date} = request;
  const asked = object_id && date ? draftWriteoffs(db, volumes) : [];
  if (!object_id || !date || asked.length === 0) return leftOut;

  const work = {...request, object_id, date};
  const cards = mapById(listMaterials(db));
  const others = otherRecords(db, work);
  const heldFor = heldByCrew(db, work, [work, ...others], asked, cards);
  const lyingFor = lyingThere(db, work, asked, cards);
  const cardOf = cardsOfLines(db, work.member_id);
  const byCrew = [
    ...usesIn(work, cards, line => chosenCard(choices, line.key) ?? cardOf(line)),
    ...others.flatMap(record => usesIn(record, cards, cardOf)),
  ];
  const byOwner = writtenOffByHand(db, object_id);
  for (const norm of asked) {
    const held = heldFor(norm);
    const card = held ?? lyingFor(norm);
    const needed = (card && qtyOn(card, norm)) ?? 0;
    if (!card || needed <= 0) continue;
    const {material_id, name, unit, left} = card;
    const known = held ? byCrew : [...byCrew, ...byOwner];
    // The crew may have used the norm's own.
    const uses = [name, norm.name].flatMap(called => usedForNorm(norm.unit)(called, known));
    if (isUsed(date, uses)) continue;
    // A crew can't use what it wasn't handed; the owner's receipt may come in the evening, and fills what is missing.
    const qty = held ? Math.min(left, needed) : needed;
    leftOut[held ? 'held' : 'lying'].push({material_id, name, unit, qty, needed, left});
  }
  return leftOut;
}

/** Whoever writes it off by hand does so for all the days before, and who does it again will do so for as many more. */
function isUsed(date: string, uses: readonly Use[]): boolean {
  const byHand = uses.flatMap(({day, isByHand}) => (isByHand ? day : []));
  const [last, before = last] = [...new Set(byHand)].sort().reverse();
  const isCovered = last && date <= dayFrom(last, daysSince(before!, localNoon(last)));
  return Boolean(isCovered) || uses.some(({day}) => day === date);
}

const isOfCrew = (db: Database, {member_id, object_id}: PlacedRequest) =>
  and(
    isOneOf(teamInbox.member_id, crewsOfPerson(db, member_id)),
    eq(teamInbox.object_id, object_id),
  );

/** What else the crew has used on the object that day, by hand, or in records that still wait. */
function otherRecords(db: Database, work: PlacedRequest): OwnerRequest[] {
  const {status, kind, request_id, date, view} = teamInbox;
  const isMeant = or(eq(date, work.date), eq(kind, 'writeoff'));
  const counts = or(eq(status, 'pending'), and(isMeant, inArray(status, ACCEPTED_STATUSES)));
  // Of a month's work that waits together, each record is compared with all others.
  const namesSome = sql`iif(json_valid(${view}), json_array_length(${view}, '$.materials'), 0)`;
  const hasUsed = or(eq(kind, 'writeoff'), namesSome);
  const isOther = and(ne(request_id, work.id), ne(kind, 'purchase'), hasUsed);
  return viewsWhere(db, and(isOfCrew(db, work), isOther, counts));
}

/** Each under the crew's own name for it and that of the owner's card. */
function usesIn(
  record: OwnerRequest,
  cards: Cards,
  cardOf: (line: ReturnType<typeof materialLines>[number]) => string | null,
): Use[] {
  const {date: day, kind} = record;
  if (!day) return [];
  return materialLines(record).flatMap(line => {
    const names = [line.name, cards.get(cardOf(line) ?? '')?.name];
    return names.flatMap(name => (name ? {name, day, isByHand: kind === 'writeoff'} : []));
  });
}

function writtenOffByHand(db: Database, objectId: string): Use[] {
  const {object_id, output_id, for_date, created_at, deleted_at} = writeoffs;
  return db
    .select({name: materials.name, for_date, created_at})
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(and(eq(object_id, objectId), isNull(output_id), isNull(deleted_at)))
    .all()
    .map(({name, ...writeoff}) => ({name, day: writeoffDay(writeoff), isByHand: true}));
}

/** Gives what the crew was handed for it and still has. */
function heldByCrew(
  db: Database,
  {member_id, object_id}: PlacedRequest,
  records: readonly OwnerRequest[],
  asked: readonly DraftWriteoff[],
  cards: Cards,
) {
  const crews = crewsOfPerson(db, member_id);
  const waiting = records
    .filter(({status}) => status === 'pending')
    .flatMap(materialLines)
    .filter(line => line.given);
  // Its phone takes nothing off that it hasn't got, or gives back.
  const onTheWay = listHandovers(db, {objectId: object_id})
    .filter(one => crews.includes(one.member_id) && !SETTLED.includes(one.status))
    .flatMap(({parsed}) => parsed.map(({material_id: ref, qty}) => ({ref, qty})));
  const gone = [...waiting, ...onTheWay];
  const held = givenSummary(db, {memberId: crews, objectId: object_id}).map(line => {
    const taken = gone.filter(({ref}) => ref === line.material_id);
    return {...line, left: roundQty(line.balance - totalQty(taken))};
  });
  const lineOf = (id: string) => held.find(line => line.material_id === id);
  const instead = inPlaceOf(
    asked,
    cards,
    ({name, unit}) => usedForNorm(unit)(name, held).map(line => ({id: line.material_id})),
    id => lineOf(id)?.left ?? 0,
  );
  return ({material_id: id}: DraftWriteoff) => {
    const line = lineOf(instead[id] ?? id);
    return line && line.left > 0 ? line : null;
  };
}

/** Gives what the owner's own work there would take for it, unless the crew writes that off itself. */
function lyingThere(
  db: Database,
  work: PlacedRequest,
  asked: readonly DraftWriteoff[],
  cards: Cards,
) {
  const {object_id} = work;
  const instead = usualInstead(db, object_id, asked, cards);
  const isCrews = (material_id: string, name: string) =>
    termsOf(work).terms === 'member' ||
    boughtByCrews(db, object_id, [{material_id}]).length > 0 ||
    similarMaterials(name, takenOver(db, work)).length > 0;
  return ({material_id: id}: DraftWriteoff) => {
    const {id: material_id, ...card} = cards.get(instead[id] ?? id)!;
    const left = card.is_reusable ? 0 : availableForObject(db, material_id, object_id);
    return left > 0 && !isCrews(material_id, card.name) ? {...card, material_id, left} : null;
  };
}

/** The customer's material that the crew has taken into its own books. */
function takenOver(db: Database, work: PlacedRequest) {
  const {status, kind, view} = teamInbox;
  const isOpen = inArray(status, ['pending', ...ACCEPTED_STATUSES]);
  const isCustomers = sql`iif(json_valid(${view}), ${view} ->> 'customer', 0)`;
  return viewsWhere(db, and(isOfCrew(db, work), eq(kind, 'purchase'), isOpen, isCustomers))
    .filter(receivedWithoutStock)
    .flatMap(materialLines)
    .flatMap(({name}) => (name ? {name} : []));
}
