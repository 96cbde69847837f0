import {and, eq, inArray, ne, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamInbox} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {mapById, qtyOn, roundQty, similarMaterials, totalQty} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import {givenSummary} from '#/ledger/crews/reserve';
import type {DraftWriteoff, WorkVolume} from '#/ledger/output/norm-material';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import {inPlaceOf} from '#/ledger/output/usual-material';
import {listMaterials} from '#/ledger/stock/materials';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {materialLines} from '#/team/owner/apply/request-terms';
import {listHandovers} from '#/team/owner/handovers/handover-rows';
import {viewsWhere} from './stored-requests';

const SETTLED = ['received', 'accepted', 'rejected', 'cancelled'];

interface LeftOut extends DraftWriteoff {
  /** By the norms, be it more than the crew has. */
  needed: Quantity;
}

/**
 * What the owner's norms ask for of the material that the crew was handed there, if it has used nothing like it that
 * day: a crew that has joined by a code has no norms. Whoever writes it off by hand does so for several days at once.
 */
export function leftOutMaterial(
  db: Database,
  request: OwnerRequest,
  volumes: readonly WorkVolume[],
): LeftOut[] {
  const {id, member_id, object_id, date} = request;
  const crews = crewsOfPerson(db, member_id);
  const given = object_id ? givenSummary(db, {memberId: crews, objectId: object_id}) : [];
  const asked = given.some(line => line.balance > 0) ? draftWriteoffs(db, volumes) : [];
  if (!object_id || !date || asked.length === 0) return [];

  const {status, kind, request_id, ...sent} = teamInbox;
  const isTheirs = and(isOneOf(sent.member_id, crews), eq(sent.object_id, object_id));
  const mayHold = or(eq(sent.date, date), eq(kind, 'writeoff'));
  const counts = or(eq(status, 'pending'), and(mayHold, inArray(status, ['approved', 'applied'])));
  const isOther = and(ne(request_id, id), ne(kind, 'purchase'));
  const records = [request, ...viewsWhere(db, and(isTheirs, isOther, counts))];
  const usedIn = (of: readonly OwnerRequest[]) =>
    of.flatMap(materialLines).map(line => ({...line, name: line.name ?? ''}));
  const usedThen = usedIn(
    records.filter(record => record.date === date || record.kind === 'writeoff'),
  );
  const waiting = usedIn(records.filter(record => record.status === 'pending'));
  // Its phone takes nothing off that it hasn't got, or gives back.
  const onTheWay = listHandovers(db, {objectId: object_id})
    .filter(one => crews.includes(one.member_id) && !SETTLED.includes(one.status))
    .flatMap(({parsed}) => parsed.map(({material_id: ref, qty}) => ({ref, qty})));
  const gone = [...waiting.filter(line => line.given), ...onTheWay];
  const held = given.map(line => {
    const taken = gone.filter(({ref}) => ref === line.material_id);
    return {...line, left: roundQty(line.balance - totalQty(taken))};
  });

  const of = (id: string) => held.find(line => line.material_id === id);
  const instead = inPlaceOf(
    asked,
    mapById(listMaterials(db)),
    ({name}) => similarMaterials(name, held).map(line => line.material_id),
    id => of(id)?.left ?? 0,
  );
  return asked.flatMap(norm => {
    const card = of(instead[norm.material_id] ?? norm.material_id);
    if (!card || similarMaterials(card.name, usedThen).length > 0) return [];
    const {material_id, name, unit, left} = card;
    const needed = qtyOn(card, norm) ?? 0;
    const qty = Math.min(left, needed);
    return qty > 0 ? {material_id, name, unit, qty, needed} : [];
  });
}
