/*
 * Finds a second work request of the same member and day that names another object but has the
 * same volumes, and words a notice about it. The database narrows by kind, member, date and
 * object; status, room and volumes are then compared on the parsed views. Null means that nothing
 * matches, or that the request isn't work or lacks an object or a date.
 */
import {and, eq, isNotNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamInbox} from '#/db/schema/team';
import {qtyWithUnit, volumesKey} from '#/domain';
import {isAccepted} from '#/ledger/crews/revisions';
import {isOtherRoom} from '#/ledger/output/same-room';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {workLines} from '#/team/owner/apply/request-terms';
import {viewsWhere} from './stored-requests';

/** Work that a crew has sent for another object, too. */
interface SentElsewhere {
  id: string;
  text: string;
}

/**
 * Only work type and quantity count, so requests whose names or units differ still match.
 */
const volumes = (request: OwnerRequest): string =>
  volumesKey(workLines(request).map(line => [line.work_type_id, line.qty]));

/** A crew can't move its record to another object: it enters the day anew, and may forget the first one. */
export function sentElsewhere(db: Database, request: OwnerRequest): SentElsewhere | null {
  const {member_id, object_id, date, note} = request;
  if (request.kind !== 'work' || !object_id || !date) return null;
  const {object_id: place, ...sent} = teamInbox;
  const isOfDay = and(eq(sent.kind, 'work'), eq(sent.member_id, member_id), eq(sent.date, date));
  const alike = viewsWhere(db, and(isOfDay, isNotNull(place), ne(place, object_id))).filter(
    other =>
      (other.status === 'pending' || isAccepted(other)) &&
      !isOtherRoom(other.note, note) &&
      volumes(other) === volumes(request),
  );
  // An accepted match goes before a waiting one, even if that one is stored first.
  const found = alike.find(isAccepted) ?? alike[0];
  if (!found) return null;
  const head = [placeName(objectNames(db), found.object_id), found.note]
    .filter(Boolean)
    .join(' · ');
  const works = workLines(found).map(({name, qty, unit}) => `${name}: ${qtyWithUnit(qty, unit)}`);
  const standing = isAccepted(found) ? 'Уже принято' : 'Ждёт решения';
  return {id: found.id, text: [`${standing}: ${head}`, ...works].join('\n')};
}
