import {formatDate, formatTime, localDay, nextFreeColor} from '#/domain';
import type {BrigadeMap} from '#/ledger/crews/brigade-map';
import {buildBrigadeMap} from '#/ledger/crews/brigade-map';
import type {Invite, Member} from '#/server/formats/team/crews';

/** Open invites count too. */
export const MAX_BRIGADES = 3;

interface Crew {
  id: string;
  /** Whose it is: he keeps it when he joins again, as another crew. None yet for an invite. */
  account: number | null;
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
    if ('code' in crew) {
      const {code, expires_at} = crew;
      return {...row, kind: 'invite', account: null, pending: 0, code, expires_at};
    }
    const {account_id: account, pending, revoked_at} = crew;
    return {...row, kind: revoked_at ? 'revoked' : 'member', account, pending};
  });
}

export function liveCrews(rows: readonly CrewRow[]): CrewRow[] {
  return rows.filter(row => row.kind !== 'revoked');
}

/** Whoever has joined again keeps what he was given, as the crew that he is now. */
export function goneCrews(rows: readonly CrewRow[]): CrewRow[] {
  const atWork = new Set(liveCrews(rows).map(({account}) => account));
  return rows.filter(({kind, account}) => kind === 'revoked' && !atWork.has(account));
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
