import type {Database} from '#/db/database';
import {similarMaterials, qtyWithUnit, unitsAgree} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import {givenSummary} from '#/ledger/crews/reserve';
import type {OwnerRequest, RequestItemLine} from '#/server/formats/team/requests';
import {isUnsupportedRequest} from '#/server/formats/team/requests';
import {entersBooks, itemLines} from '#/team/owner/apply/request-terms';

type Given = ReturnType<typeof givenSummary>[number];

/**
 * Warns of a purchase that looks like what the crew holds of the owner's material, be it still on its way:
 * who accepts that buys his own. Null where nothing speaks for it.
 */
export function givenBefore(db: Database, req: OwnerRequest): string | null {
  const {member_id, object_id: objectId} = req;
  if (req.status !== 'pending' || isUnsupportedRequest(req)) return null;
  if (req.kind !== 'purchase' || !objectId) return null;
  if (req.customer || !entersBooks(req)) return null;
  const memberId = crewsOfPerson(db, member_id);
  const held = givenSummary(db, {memberId, objectId}).filter(
    given => given.balance > 0 && itemLines(req).some(line => isLike(line, given)),
  );
  if (held.length === 0) return null;
  const names = held.map(({name, balance, unit}) => `${name} ${qtyWithUnit(balance, unit)}`);
  return `Вы уже передали бригаде: ${names.join(', ')}. Проверьте, не это ли она внесла как закупку: тогда вы заплатите за свой материал.`;
}

const isLike = ({ref, name, unit}: RequestItemLine, given: Given): boolean =>
  ref === given.material_id ||
  (unitsAgree(unit ?? '', given.unit) && similarMaterials(name ?? '', [given]).length > 0);
