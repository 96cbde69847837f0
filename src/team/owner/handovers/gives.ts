/*
 * Makes and cancels the owner's gives of material to a crew, and works out how much can be given
 * and from which place. A new give is checked, booked in stock and reserve at once, and stored as
 * a queued row, all in one transaction. A cancel looks at the row's status and at whether the
 * server may have heard of the give: it then either reverses the booking on the spot or leaves a
 * queued cancel. The limits, the hints and the refusals share one measure, which is what lies in a
 * place less what crews already hold there.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {teamHandovers} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {localDay, qtyWithUnit, roundQty} from '#/domain';
import {givenRowsOf, reserveOf, reserveOfPerson} from '#/ledger/crews/reserve';
import {isObjectShared} from '#/ledger/crews/sharing';
import {qtyToStore} from '#/ledger/limits';
import {orFromThere} from '#/ledger/stock/elsewhere';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {cut} from '#/server/client/team/team-call';
import {HANDOVER_LINES_MAX} from '#/server/formats/team/handovers';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {bookGive, FLOAT_ERROR, reverseGive} from './booking';
import type {GiveLine, Handover} from './handover-rows';
import {changeHandover, findHandover} from './handover-rows';

export const TOOL_STAYS = 'Многоразовое не передаётся бригаде';

export interface GiveInput {
  space: string;
  member_id: string;
  brigade: string | null;
  object_id: string;
  /** Null for the warehouse. */
  source_object_id: string | null;
  lines: readonly Pick<GiveLine, 'material_id' | 'qty' | 'part'>[];
  note?: string | null;
  date: string;
}

/** How much can be given now: from the warehouse (no source), or from what no crew holds on the object. */
export function transferable(
  db: Database,
  materialId: string,
  objectId: string,
  source: string | null,
  part: GiveLine['part'],
): Quantity {
  // The source is tested only for being set, and the place read is the target object itself. A
  // source that names another object has to be refused beforehand, as checkInput does.
  const place = source ? objectId : null;
  if (!place && part === 'customer') return 0;
  // What a crew holds still lies on the object in the books, so the reserve comes off: with 10 m
  // of the customer's there and 4 m given out, 6 m are left to give.
  const free = placeQty(db, materialId, place)[part] - reserveOf(db, place, materialId)[part];
  // A place can stand below zero when more was written off than lay there, and that counts as
  // nothing to give.
  return roundQty(Math.max(0, free));
}

/** Where what the crew needs lies: a delivery to the object never was in the warehouse. */
export function likelySource(
  db: Database,
  materialId: string,
  objectId: string,
): {source: string | null; part: GiveLine['part']} {
  // The order is the preference: own material in the warehouse, own on the object, then the
  // customer's. The first entry is also the answer when none of them has anything.
  const sources = [
    {source: null, part: 'own'},
    {source: objectId, part: 'own'},
    {source: objectId, part: 'customer'},
  ] as const;
  const isThere = ({source, part}: (typeof sources)[number]) =>
    transferable(db, materialId, objectId, source, part) > 0;
  return sources.find(isThere) ?? sources[0];
}

/** How much has to come to the object first; null where the warehouse or the object itself holds enough. */
export function lackingToGive(
  db: Database,
  materialId: string,
  objectId: string,
  needed: Quantity,
): Quantity | null {
  // Counts own material only, so what the customer supplied doesn't hide a shortage.
  const [stored, lying] = [null, objectId].map(source =>
    transferable(db, materialId, objectId, source, 'own'),
  ) as [Quantity, Quantity];
  const most = Math.max(stored, lying);
  // One place must cover the whole need, as a give has a single source: with 5 in the warehouse,
  // 300 on the object and 310 needed, 10 more must come to the object. The test of `most > 0`
  // makes an empty stock give 0 rather than null when nothing is needed.
  return most > 0 && needed <= most ? null : roundQty(needed - lying);
}

function checkInput(db: Database, input: GiveInput): GiveLine[] {
  const {object_id, source_object_id: source, lines} = input;
  if (!isObjectShared(db, object_id)) {
    throw new DomainError('Передать можно только на объект, открытый бригадам');
  }
  if (source && source !== object_id) {
    throw new DomainError('Передать можно со склада или с самого объекта бригады');
  }
  if (lines.length === 0 || lines.length > HANDOVER_LINES_MAX) {
    throw new DomainError(`Передача: от 1 до ${HANDOVER_LINES_MAX} позиций`);
  }
  return lines.map((_, index) => checkLine(db, input, index));
}

function checkLine(db: Database, input: GiveInput, index: number): GiveLine {
  const {object_id, source_object_id: source, lines} = input;
  const {material_id, part, qty: asked} = lines[index]!;
  const qty = roundQty(asked);
  // Written as a negation so that NaN is refused too. Rounding comes first, so 0.0004 is already 0
  // here.
  if (!(qty > 0)) throw new DomainError('Количество передачи должно быть больше нуля');
  // Each line is checked against the stock on its own, so two lines of the same part could
  // together pass the limit. The same material may still appear once as own and once as the
  // customer's.
  if (lines.findIndex(line => line.material_id === material_id && line.part === part) < index) {
    throw new DomainError('Материал повторяется в передаче');
  }
  if (!source && part !== 'own') throw new DomainError('Со склада передаётся только свой материал');
  const {name, unit, is_reusable} = getMaterialOrThrow(db, material_id);
  if (is_reusable) throw new DomainError(TOOL_STAYS);
  const limit = transferable(db, material_id, object_id, source, part);
  if (qty > limit + FLOAT_ERROR) {
    const where = source ? 'на объекте без уже выданного' : 'на складе';
    const lying = (whose: GiveLine['part']) =>
      transferable(db, material_id, object_id, object_id, whose);
    // The customer's material is suggested only where own was asked for and the object is the
    // source or has no own material free. Otherwise the hint is left to orFromThere.
    const customers = part === 'own' && (source || lying('own') === 0) ? lying('customer') : 0;
    const orElse =
      customers > 0
        ? `. На объекте ${qtyWithUnit(customers, unit)} от заказчика: выберите «С этого объекта» и «Заказчика (давальческий)»`
        : orFromThere(
            db,
            {from: source, to: object_id},
            {id: material_id, name, unit, lacking: qty},
            {take: 'передайте', choose: ': выберите «С этого объекта»'},
          );
    throw new DomainError(
      `Передать «${name}» можно не больше ${qtyWithUnit(limit, unit)} - столько ${where}${orElse}`,
    );
  }
  // The name and unit are copied into the line, cut to the lengths that the request format allows.
  const named = {name: name.slice(0, TEXT_MAX.name), unit: unit.slice(0, TEXT_MAX.unit)};
  return {material_id, ...named, qty: qtyToStore(qty), part};
}

/** Booked and reserved at once; the next pass tells the server. */
export function createHandover(db: Database, input: GiveInput, deps: ServiceDeps): string {
  return immediately(db, tx => {
    // Checked within the transaction that books, so the limit is read from the same books that the
    // give then changes.
    const parsed = checkInput(tx, input);
    const {space, member_id, brigade, object_id, source_object_id} = input;
    const give = {...stamp(deps), space, member_id, brigade, object_id, source_object_id};
    // The last argument says that this device makes the give, so it moves the material itself even
    // where other devices are known.
    bookGive(tx, {...give, parsed}, input.date, deps, true);
    const note = cut(input.note?.trim() ?? '') || null;
    tx.insert(teamHandovers)
      .values({...give, kind: 'give', status: 'queued', lines: JSON.stringify(parsed), note})
      .run();
    return give.id;
  });
}

/** A give that the server may know is reversed only once the server agrees: the crew may have it by now. */
export function cancelHandover(
  db: Database,
  id: string,
  deps: ServiceDeps,
): 'cancelled' | 'cancel_queued' {
  return immediately(db, tx => {
    const give = findHandover(tx, id);
    if (give?.kind !== 'give') throw new DomainError('Передача не найдена');
    const {status, attempted} = give;
    if (status === 'received') {
      throw new DomainError(
        'Бригада уже получила материал - отменить нельзя. Остаток бригада возвращает сама',
      );
    }
    // A repeated cancel reports the state reached and books nothing more.
    if (status === 'cancelled' || status === 'cancel_queued') return status;
    if (status !== 'failed') assertNotWrittenOff(tx, give);
    changeHandover(tx, id, {status: 'cancel_queued', error: null}, deps.now());
    // An attempt without a refusal may have reached the server although its answer was lost, so
    // the reversal waits. A give never attempted, or one that failed, goes on to be reversed now.
    if (attempted && status !== 'failed') return 'cancel_queued';
    cancelUnknownGive(tx, give, deps);
    return 'cancelled';
  });
}

/** What was taken back too much, or came before its paper: an accepted record has used it by then. */
function assertNotWrittenOff(tx: Database, {id, member_id, object_id}: Handover): void {
  // Compares each booked line with what the person still holds. If 20 were given and taken back,
  // then 8 given and 8 written off, 0 is held against a line of 8, and the cancel is refused.
  for (const {material_id, qty} of givenRowsOf(tx, id, 'handover')) {
    const {own, customer} = reserveOfPerson(tx, object_id, material_id, member_id);
    if (roundQty(own + customer) >= qty) continue;
    throw new DomainError(
      `Бригада уже списала «${getMaterialOrThrow(tx, material_id).name}» из этой передачи - отменить нельзя. Пусть отметит у себя «Получил всё»`,
    );
  }
}

/** For a give that the server doesn't have. Part of the caller's transaction. */
export function cancelUnknownGive(db: Database, give: Handover, deps: ServiceDeps): void {
  const now = deps.now();
  reverseGive(db, give, localDay(now), deps);
  changeHandover(db, give.id, {status: 'cancelled', error: null}, now);
}
