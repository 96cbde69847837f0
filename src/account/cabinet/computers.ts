/*
 * Turns what the server says of a computer into Russian labels and rows, and revokes a computer's
 * access. The labels also serve the login sheet and the pairing card.
 */
import {formatDate, localDay} from '#/domain';
import type {TeamApi} from '#/server/client/team/team-api';
import type {PortalComputer} from '#/server/formats/team/cabinet';

/**
 * Null, an empty string and plain spaces all give the same replacement words.
 */
export function browserLabel(userAgent: string | null): string {
  return `Браузер: ${userAgent?.trim() || 'не указан'}`;
}

export function networkLabel(network: string | null): string {
  return `Сеть: ${network?.trim() || 'не определена'}`;
}

export function ruDateOf(timestamp: string | null | undefined): string {
  if (!timestamp || Number.isNaN(Date.parse(timestamp))) return '-';
  return formatDate(localDay(timestamp));
}

/**
 * as const keeps lines a pair, so PortalComputers can take it apart as network and term.
 */
export function computerRow({id, user_agent, ip_net, created_at, expires_at}: PortalComputer) {
  const term = `подтверждён ${ruDateOf(created_at)} · до ${ruDateOf(expires_at)}`;
  return {id, title: browserLabel(user_agent), lines: [networkLabel(ip_net), term] as const};
}

/** Gives the new list, even when it can't be fetched any more. */
export async function revokeComputer(
  api: TeamApi,
  shown: readonly PortalComputer[],
  id: string,
): Promise<PortalComputer[]> {
  // A failed revocation rejects here, before any list is returned; the fallback below covers just
  // the fetch.
  await api.revokePortalComputer(id);
  return api.portalComputers().catch(() => shown.filter(computer => computer.id !== id));
}
