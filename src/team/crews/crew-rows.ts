import {formatDate, formatTime, localDay, nextFreeColor} from '#/domain';
import type {BrigadeMap} from '#/ledger/crews/brigade-map';
import {buildBrigadeMap} from '#/ledger/crews/brigade-map';
import type {Invite, Member} from '#/server/formats/team/crews';

/** Open invites count too. */
export const MAX_BRIGADES = 3;

interface Crew {
  id: string;
  label: string;
  objects: readonly string[];
  /** Its records that wait for the owner's decision. */
  pending: number;
  color: number | null;
}

export type InviteRow = Crew & {kind: 'invite'; code: string; expires_at: string};
export type CrewRow = InviteRow | (Crew & {kind: 'member' | 'revoked'});

/** Crews at work, then invites, then revoked crews; a nameless one is called by its place. */
export function crewRows(members: readonly Member[], invites: readonly Invite[]): CrewRow[] {
  const atWork = members.filter(member => !member.revoked_at);
  const revoked = members.filter(member => member.revoked_at);
  return [...atWork, ...invites, ...revoked].map((crew, index): CrewRow => {
    const {id, name, objects, color = null} = crew;
    const row = {id, label: name?.trim() || `Бригада ${index + 1}`, objects, color};
    return 'code' in crew
      ? {...row, kind: 'invite', pending: 0, code: crew.code, expires_at: crew.expires_at}
      : {...row, kind: crew.revoked_at ? 'revoked' : 'member', pending: crew.pending};
  });
}

export function liveCrews(rows: readonly CrewRow[]): CrewRow[] {
  return rows.filter(row => row.kind !== 'revoked');
}

export function freeSlots(rows: readonly CrewRow[]): number {
  return Math.max(0, MAX_BRIGADES - liveCrews(rows).length);
}

export function freeColor(rows: readonly CrewRow[]): number {
  return nextFreeColor(liveCrews(rows).flatMap(row => row.color ?? []));
}

export function brigadeMapOf(rows: readonly CrewRow[]): BrigadeMap {
  return buildBrigadeMap(
    liveCrews(rows).map(row => ({...row, name: row.label, invite: row.kind === 'invite'})),
  );
}

/** When an invite runs out: 05.03.2026, 14:30. */
export function until(timestamp: string): string {
  return `${formatDate(localDay(timestamp))}, ${formatTime(timestamp)}`;
}

export function crewStatus(row: CrewRow): string {
  const state =
    row.kind === 'invite'
      ? `ждёт входа по коду до ${until(row.expires_at)}`
      : {member: 'работает', revoked: 'доступ отозван'}[row.kind];
  return row.pending > 0 ? `${state} · ждут решения: ${row.pending}` : state;
}

export function sameObjects(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every(id => b.includes(id));
}
