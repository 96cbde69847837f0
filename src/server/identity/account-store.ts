import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {
  getJsonSetting,
  getSetting,
  setIfChanged,
  setSetting,
  settingChangedAt,
} from '#/db/settings';
import {sha256Hex} from '#/domain/sha256';
import {setTeamNotice, SIGNED_OUT_TEXT, teamNotice} from '#/server/attention/team-notice';
import type {AccountView, DeviceMe} from '#/server/formats/account';
import {AccountViewSchema} from '#/server/formats/account';

const DATA_ID = /^[0-9a-f]{32}$/;
const TIME_DIGITS = 12;

/** Who is signed in on this phone; a damaged record reads as nobody. */
export function currentAccount(db: Database): AccountView | null {
  return AccountViewSchema.safeParse(getJsonSetting(db, 'account')).data ?? null;
}

/** The phone has an account and the token to speak for it. */
export function isSignedIn(db: Database): boolean {
  return currentAccount(db) !== null && Boolean(getSetting(db, 'device_token'));
}

/** Renewed whenever the signed-in identity changes. */
export function authEpoch(db: Database): string | null {
  return getSetting(db, 'razu_auth_epoch');
}

/** When somebody last signed in or out; the books of an account come and stay right after it. */
export function identityChangedAt(db: Database): string | null {
  return settingChangedAt(db, 'razu_auth_epoch');
}

/** Differs as soon as the device, the signed-in identity or the server is another one. */
export function authStampOf(db: Database): string {
  return JSON.stringify([
    getSetting(db, 'device_token'),
    authEpoch(db),
    getSetting(db, 'llm_endpoint'),
  ]);
}

/** The team account, and the digest of the auth stamp under which the server has named it. */
const TeamIdentity = z.object({account: z.number(), stamp: z.string()});

/** The team account of the present sign-in; null until the server has named it. */
export function teamAccountOf(db: Database): number | null {
  const known = TeamIdentity.safeParse(getJsonSetting(db, 'razu_identity')).data;
  return known?.stamp === sha256Hex(authStampOf(db)) ? known.account : null;
}

const lastDigits = (phone: string) => phone.replace(/\D/g, '').slice(-10);

/** «8 916 …» is the same number as «+7916…». */
const isPhone = (typed: string | null, phone: string): boolean =>
  typed !== null && lastDigits(typed) === lastDigits(phone);

/** Stores the account, or signs out. Unless forced, the epoch lasts while phone and e-mail do. */
export function rememberAccount(
  db: Database,
  account: AccountView | null,
  deps: ServiceDeps,
  force = true,
): void {
  const before = currentAccount(db);
  if (force || waysIn(before) !== waysIn(account)) {
    setSetting(db, 'razu_auth_epoch', deps.newId(), deps);
  }
  // Customers read it in their bills.
  if (before?.phone && account?.phone && isPhone(getSetting(db, 'profile_phone'), before.phone)) {
    setIfChanged(db, 'profile_phone', account.phone, deps);
  }
  setIfChanged(db, 'account', account ? JSON.stringify(account) : '', deps);
  if ((account || force) && teamNotice(db) === SIGNED_OUT_TEXT) setTeamNotice(db, null, deps);
}

export function rememberAccountFromMe(db: Database, me: DeviceMe, deps: ServiceDeps): void {
  if (me.account !== undefined) {
    const wasSignedIn = currentAccount(db) !== null;
    rememberAccount(db, me.account, deps, false);
    // Another phone has changed the number, or the session has run out: here nobody pressed anything.
    if (wasSignedIn && !me.account) setTeamNotice(db, SIGNED_OUT_TEXT, deps);
  }
  setIfChanged(db, 'auth_available', me.auth_available ? '1' : '0', deps);
}

/** Names this phone's books on the server. */
export function ensureDataId(db: Database, deps: ServiceDeps): string {
  const stored = getSetting(db, 'data_id');
  if (stored !== null && DATA_ID.test(stored)) return stored;
  const randomDigits = () => deps.newId().replaceAll('-', '').toLowerCase().slice(TIME_DIGITS);
  const made = (randomDigits() + randomDigits()).slice(0, 32);
  setSetting(db, 'data_id', made, deps);
  return made;
}

/** The data id, while the server has yet to tie it to the signed-in account. */
export function dataIdToClaim(db: Database): string | null {
  const dataId = getSetting(db, 'data_id');
  if (!dataId || !currentAccount(db)) return null;
  return dataId === getSetting(db, 'data_id_claimed') ? null : dataId;
}

export function markDataIdClaimed(db: Database, dataId: string, deps: ServiceDeps): void {
  setSetting(db, 'data_id_claimed', dataId, deps);
}

/** Stores the answer to a request by which the server has tied the data id to the account. */
export function rememberSignIn(
  db: Database,
  account: AccountView | null,
  dataId: string,
  deps: ServiceDeps,
): void {
  db.transaction(tx => {
    rememberAccount(tx, account, deps);
    markDataIdClaimed(tx, dataId, deps);
  });
}

function waysIn(account: AccountView | null): string {
  return JSON.stringify([account?.phone ?? null, account?.email ?? null]);
}
