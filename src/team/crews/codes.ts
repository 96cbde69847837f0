/*
 * Turns typed or scanned text into a canonical code, or null, and builds the join link and the
 * invitation text from an invite code. Both kinds of code end in canonical, each with its own
 * pattern; the scan parsers first trim, limit the length and strip a link or prefix. A bad code
 * makes inviteLink throw, and inviteShareText with it.
 */
import {serverOrigin} from '#/platform/server-origin';

const [, SCHEME = 'https', HOST = ''] = /^(https?):\/\/([^/]+)/i.exec(serverOrigin) ?? [];

/** The server's page that leads on to the join form; the code follows. */
export const JOIN_BASE = `${SCHEME}://${HOST}/j/`;
export const APP_JOIN = 'zuradedoda://join/';

const LINK_FORMS = [`https://${HOST}/j/`, `http://${HOST}/j/`, APP_JOIN];
const PORTAL_PREFIX = /^varnek-lk:/i;

const INVITE_CODE = /^([A-Z2-7]{6})([A-Z2-7]{6})$/;
const PORTAL_CODE = /^([A-HJKMNP-Z2-9]{5})([A-HJKMNP-Z2-9]{5})$/;
/**
 * Twelve code characters leave room for at most four spaces or hyphens.
 */
const BARE_INVITE = /^[A-Za-z2-7\s-]{12,16}$/;

const LONGEST_INVITE_QR = 200;
const LONGEST_PORTAL_QR = 40;

/**
 * Case, spaces and hyphens don't count: 'ab-cd ef gh23-45' becomes ABCDEFGH2345, and its two
 * groups of six are joined as ABCDEF-GH2345. The slice drops the whole match that stands before
 * the groups.
 */
function canonical(text: string, halves: RegExp): string | null {
  return halves.exec(text.toUpperCase().replace(/[\s-]/g, ''))?.slice(1).join('-') ?? null;
}

export function normalizeInviteCode(text: string): string | null {
  return canonical(text, INVITE_CODE);
}

export function normalizePortalCode(text: string): string | null {
  return canonical(text, PORTAL_CODE);
}

/** What the field of the join form keeps of the typed text. */
export function typedInviteCode(text: string): string {
  // Hyphens stay wherever they were typed and the length isn't checked, so the result may still be
  // no valid code.
  return text.toUpperCase().replace(/[^A-Z2-7-]/g, '');
}

export function inviteLink(code: string): string {
  const valid = normalizeInviteCode(code);
  if (!valid) throw new Error('Неверный код приглашения');
  return JOIN_BASE + valid;
}

/** The code in a join link, or a bare one. */
export function parseInviteQr(scanned: string): string | null {
  const text = scanned.trim();
  if (text.length > LONGEST_INVITE_QR) return null;
  const form = LINK_FORMS.find(start => text.toLowerCase().startsWith(start.toLowerCase()));
  if (!form) return BARE_INVITE.test(text) ? normalizeInviteCode(text) : null;
  const [escaped = ''] = text.slice(form.length).split(/[?#/]/, 1);
  try {
    // A malformed escape, such as a lone %, throws here and counts as no invitation.
    return normalizeInviteCode(decodeURIComponent(escaped));
  } catch {
    return null;
  }
}

/** The code that the web cabinet shows to be let in. */
export function parsePortalQr(scanned: string): string | null {
  const text = scanned.trim();
  if (text.length > LONGEST_PORTAL_QR) return null;
  return normalizePortalCode(text.replace(PORTAL_PREFIX, ''));
}

export function inviteShareText(
  crew: string,
  code: string,
  expiry: string,
  ownerName: string | null,
): string {
  return [
    `Приглашение${ownerName ? ` от ${ownerName}` : ''} в бригаду «${crew}» в Zurade Doda.`,
    `Код: ${code}`,
    `Ссылка: ${inviteLink(code)}`,
    `Действует до ${expiry}.`,
    'Откройте ссылку или «Ещё → Бригада → Присоединиться к чужой бригаде» и введите код.',
  ].join('\n');
}
