/*
 * Keeps the server's last preferences and the unsent choices in two settings, each wrapped with a
 * hash of the identity that stored it. Reads compare that hash with the present one, so after a
 * change of account the old records read as nothing without being erased. `loadView` joins the two
 * for display, and `setChoice` changes only the unsent part.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, getSetting, setSetting} from '#/db/settings';
import {shortHash} from '#/domain/short-hash';
import type {DeliveryChannel, NotifyPrefs, PrefsPatch} from '#/server/formats/notify';
import {NotifyPrefsSchema} from '#/server/formats/notify';
import {authStampOf} from '#/server/identity/account-store';
import {isEmptyPatch, isGroupId, sanitizePatch} from './patch';
import type {PrefsView} from './view';
import {buildView} from './view';

type OwnedKey = 'notify_prefs' | 'notify_pending';

/** Stands for the identity of this moment. */
export const ownerOf = (db: Database): string => shortHash(authStampOf(db));

/** What another identity stored reads as nothing. */
export function readOwned(db: Database, key: OwnedKey): unknown {
  const record = getJsonSetting(db, key) as {owner?: unknown; value?: unknown} | null;
  return record && record.owner === ownerOf(db) ? record.value : null;
}

/**
 * Writes only when the text would change, so repeating a sync with the same answer leaves the
 * setting alone.
 */
function keepOwned(db: Database, key: OwnedKey, value: object | null, deps: ServiceDeps): void {
  const text = value ? JSON.stringify({owner: ownerOf(db), value}) : '';
  if ((getSetting(db, key) ?? '') !== text) setSetting(db, key, text, deps);
}

export function writeOwned(db: Database, prefs: NotifyPrefs | null, deps: ServiceDeps): void {
  keepOwned(db, 'notify_prefs', prefs, deps);
}

export function readPending(db: Database): PrefsPatch {
  return sanitizePatch(readOwned(db, 'notify_pending'));
}

export function writePending(db: Database, patch: PrefsPatch, deps: ServiceDeps): void {
  keepOwned(db, 'notify_pending', isEmptyPatch(patch) ? null : patch, deps);
}

export function clearNotifyPrefs(db: Database, deps: ServiceDeps): void {
  writeOwned(db, null, deps);
  writePending(db, {}, deps);
}

export function loadView(db: Database): PrefsView {
  // Stored preferences that don't fit the schema count as none, and the view falls back to the
  // default groups.
  const prefs = NotifyPrefsSchema.safeParse(readOwned(db, 'notify_prefs')).data ?? null;
  return buildView(prefs, readPending(db));
}

/** Kept also when it equals the server's last word: an earlier request may have changed that. */
export function setChoice(
  db: Database,
  groupId: string,
  channel: DeliveryChannel,
  on: boolean,
  deps: ServiceDeps,
): PrefsView {
  // Checked before writing, since `readPending` would silently drop such a group on the next read.
  if (!isGroupId(groupId)) throw new Error('Неизвестная группа уведомлений');
  const patch = readPending(db);
  // Merges into the group, so its other channels stay: `{news: {email: true}}` with `max` switched
  // on becomes `{news: {email: true, max: true}}`.
  writePending(db, {...patch, [groupId]: {...patch[groupId], [channel]: on}}, deps);
  return loadView(db);
}
