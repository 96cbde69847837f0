/*
 * Stores handovers as JSON and works out from them what a crew still holds. New and changed
 * handovers both go through rows.save, with the revision and the times set here and not by the
 * callers. Two views turn a stored handover into what the member or the owner gets to see. The
 * balance is not stored: givenRows derives it at each call from the handovers and from the crew's
 * requests that used up material.
 */
import type {Handover as Movement} from '#/domain';
import {givenBalance, groupBy} from '#/domain';
import type {GivenRow, MemberHandover, OwnerHandover} from '#/server/formats/team/handovers';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import type {Crew} from './crew';
import {jsonRows} from './json-rows';
import {selectRequests} from './requests';

/** A give, a crew's return or the owner's take-back, as the server holds it. */
export interface CrewHandover extends Omit<OwnerHandover, 'brigade'> {
  /** The crew's member: he keeps his handovers when he is revoked and invited again. */
  account_id: number;
  /**
   * A crew's return and an owner's take-back share the kind 'return', and this field tells them
   * apart.
   */
  made_by: 'owner' | 'member';
}

/**
 * space_id and account_id are generated from the JSON, so they cannot drift from it and take no
 * value on insert. A cancelled give has no reference to crew_handovers, because its row is written
 * when no such handover is known.
 */
export const HANDOVER_TABLES = `
  CREATE TABLE crew_handovers (
    id TEXT PRIMARY KEY,
    member_id TEXT NOT NULL REFERENCES crews ON DELETE CASCADE,
    changed INTEGER NOT NULL UNIQUE,
    handover TEXT NOT NULL,
    space_id TEXT AS (handover ->> 'space_id'),
    account_id INTEGER AS (handover ->> 'account_id')
  );
  CREATE INDEX crew_handovers_by_crew ON crew_handovers (member_id);
  CREATE INDEX crew_handovers_by_space ON crew_handovers (space_id, changed);
  CREATE INDEX crew_handovers_by_account ON crew_handovers (account_id, changed);
  CREATE TABLE crew_cancelled_gives (
    space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
    give_id TEXT NOT NULL,
    PRIMARY KEY (space_id, give_id)
  );`;

const rows = jsonRows<CrewHandover>('crew_handovers', 'handover');

export const {
  find: findHandover,
  pageOfSpace: handoversOfSpace,
  pageOfMember: handoversOfMember,
} = rows;

type Content = Pick<CrewHandover, 'id' | 'kind' | 'made_by' | 'object_id' | 'lines'>;

export function addHandover(
  {store, clock}: Services,
  crew: Crew,
  content: Content & Partial<CrewHandover>,
): CrewHandover {
  const {id: member_id, space_id, account_id} = crew;
  const now = clock.now();
  const start = {status: 'sent', rev: 1, created_at: now, updated_at: now};
  // The content is spread last, so it can replace the defaults: a take-back brings status
  // 'accepted' and is not stored as 'sent'.
  return rows.save(store, {member_id, space_id, account_id, ...start, ...content});
}

/** How many of the crew's own returns the owner has yet to decide. */
export function waitingReturns(store: Store, {space_id, account_id}: Crew): number {
  // Counted by account and space, not by crew, so returns made before a revocation still count
  // when the same account joins the space again.
  return rows.select(
    store,
    `account_id = ? AND space_id = ? AND handover ->> 'made_by' = 'member'
      AND handover ->> 'status' = 'sent'`,
    account_id,
    space_id,
  ).length;
}

export function changeHandover(
  {store, clock}: Services,
  handover: CrewHandover,
  changes: Partial<CrewHandover>,
): CrewHandover {
  // The revision and the time stand after the changes, so a caller cannot set them. Callers must
  // return the handover as it is when nothing changes, or a repeat would raise the revision.
  return rows.save(store, {
    ...handover,
    ...changes,
    rev: handover.rev + 1,
    updated_at: clock.now(),
  });
}

/** Field by field, so that nothing slips in of where the owner took the material from. */
export function memberView(handover: CrewHandover): MemberHandover {
  const {id, space_id, object_id, kind, status, rev, lines, created_at, updated_at} = handover;
  // Fields that no step has filled yet may be absent from the stored JSON, and the defaults make
  // them null in the reply.
  const {note = null, member_note = null, reject_reason = null} = handover;
  const {received_at = null, decided_at = null} = handover;
  return {
    ...{id, space_id, object_id, kind, status, rev, note, member_note, reject_reason},
    ...{created_at, updated_at, received_at, decided_at},
    lines: lines.map(({material_id, name, unit, qty}) => ({material_id, name, unit, qty})),
  };
}

export function ownerView(handover: CrewHandover, crews: readonly Crew[]): OwnerHandover {
  const {lines, member_id, source_object_id = null, disputed_at = null} = handover;
  const brigade = crews.find(crew => crew.id === member_id)?.name ?? null;
  // The full lines replace the trimmed ones of the member's view, which gives the owner back the
  // `part` of each line.
  return {...memberView(handover), lines, member_id, brigade, source_object_id, disputed_at};
}

type MaterialMovement = Movement & Pick<GivenRow, 'object_id' | 'material_id' | 'name' | 'unit'>;

function handedOver(store: Store, crew: Crew): MaterialMovement[] {
  // The order by rowid matters to givenRows, which takes the last give of a group for the names.
  return rows
    .select(store, 'member_id = ? ORDER BY rowid', crew.id)
    .flatMap(({kind: type, status, object_id, lines}) =>
      lines.map(line => ({...line, object_id, type, status})),
    );
}

function writtenOff(store: Store, crew: Crew): MaterialMovement[] {
  return selectRequests(store, 'member_id = ?', crew.id).flatMap(request => {
    const {kind, status, object_id, items, materials = []} = request;
    // A write-off counts just its items marked as given, any other request its materials. Lines
    // without a ref name no known material and are dropped.
    const used = kind === 'writeoff' ? items.filter(item => item.given) : materials;
    return used.flatMap(({ref, qty}) =>
      ref ? {object_id, material_id: ref, qty, type: 'writeoff', status} : [],
    );
  });
}

/** A row for each material ever given to the crew on an object, named as in its last give. */
export function givenRows(store: Store, crew: Crew): GivenRow[] {
  const movements = [...handedOver(store, crew), ...writtenOff(store, crew)];
  const groups = groupBy(movements, ({object_id, material_id}) => `${object_id}:${material_id}`);
  return [...groups.values()].flatMap(group => {
    // Material that was written off but not given yields no row. The status is not looked at here,
    // so a cancelled give still provides a name.
    const give = group.filter(({type}) => type === 'give').at(-1);
    if (!give) return [];
    const {object_id, material_id, name, unit} = give;
    return {object_id, material_id, name, unit, ...givenBalance(group)};
  });
}
