/*
 * Asks the server for the latest build and tells from the stored reply whether the installed one
 * must or may be updated. checkForUpdate decides whether to ask, askAndStore writes the reply with
 * its channel and time to the settings, and the reading functions judge that copy without a
 * request of their own. The running request, the time of the last failure and the listeners live
 * in module state, so a restart forgets them while the stored reply stays.
 */
import type {AppVersion} from '#/content/app-version';
import {AppVersionSchema} from '#/content/app-version';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setJsonSetting, setSetting} from '#/db/settings';
import {isRecent} from '#/domain';
import {Listeners} from '#/domain/waiting/listeners';
import {SharedRun} from '#/domain/waiting/shared-run';
import type {KeloClient} from '#/server/client/kelo-client';
import {hasStatus} from '#/server/errors';

export const CHECK_INTERVAL_MS = 24 * 60 * 60_000;
export const RETRY_AFTER_FAILURE_MS = 10 * 60_000;

/** Where the installed build came from. */
export type Channel = 'site' | 'rustore';
type UpdateStatus = 'none' | 'required' | 'available';

type VersionClient = Pick<KeloClient, 'version'>;

let request = new SharedRun<AppVersion | null>();
let failedAt = 0;
const listeners = new Listeners<[AppVersion | null]>();

export function updateStatus(installed: number | null, info: AppVersion | null): UpdateStatus {
  if (installed === null || !info) return 'none';
  // Tested before the newer code, so a required update is never called merely available: with
  // min_code 42 and code 45, build 40 gives 'required' and build 43 'available'.
  if (installed < info.min_code) return 'required';
  return info.code > installed ? 'available' : 'none';
}

export function isCheckDue(checkedAt: string | null, now: string): boolean {
  return !isRecent(checkedAt, Date.parse(now), CHECK_INTERVAL_MS);
}

function isAnswerStale(db: Database, now: string): boolean {
  return isCheckDue(getSetting(db, 'update_checked_at'), now);
}

function storedChannel(db: Database): Channel {
  // Anything but 'rustore' counts as the site, a missing setting included.
  return getSetting(db, 'update_channel') === 'rustore' ? 'rustore' : 'site';
}

export function cachedUpdate(db: Database, channel: Channel = 'site'): AppVersion | null {
  const stored = getSetting(db, 'update_info') ?? 'null';
  // An answer kept for the other channel is no answer here.
  if (stored === 'null' || storedChannel(db) !== channel) return null;
  try {
    return AppVersionSchema.parse(JSON.parse(stored));
  } catch {
    // A stored answer that doesn't fit the schema reads as none at all.
    return null;
  }
}

/** Only a fresh answer blocks: a phone that can't reach the server must get back to its books. */
export function requiredUpdate(
  db: Database,
  installed: number | null,
  now: string,
  channel: Channel = 'site',
): AppVersion | null {
  const info = cachedUpdate(db, channel);
  return updateStatus(installed, info) === 'required' && !isAnswerStale(db, now) ? info : null;
}

export function bannerVisible(
  db: Database,
  installed: number | null,
  channel: Channel = 'site',
): AppVersion | null {
  const info = cachedUpdate(db, channel);
  if (updateStatus(installed, info) !== 'available') return null;
  // Only the very build put off stays hidden: after 45 is dismissed, 46 shows again.
  return info?.code === dismissedCode(db) ? null : info;
}

/** The build whose banner was put off; 0 when none was. */
export function dismissedCode(db: Database): number {
  return Number(getSetting(db, 'update_dismissed_code'));
}

export function dismissUpdate(db: Database, code: number, deps: ServiceDeps): void {
  setSetting(db, 'update_dismissed_code', String(code), deps);
}

/** Calls back after every answer of the server. */
export const onUpdateInfo = listeners.add;

/** Callers share one request. When it fails, a forced one gets the error and any other the stored answer. */
export async function checkForUpdate(
  db: Database,
  client: VersionClient,
  deps: ServiceDeps,
  force = false,
  channel: Channel = 'site',
): Promise<AppVersion | null> {
  if (!force && !isWorthAsking(db, channel, deps.now())) return cachedUpdate(db, channel);
  try {
    return await request.join(() => askAndStore(db, client, channel, deps));
  } catch (error) {
    if (force) throw error;
    return cachedUpdate(db, channel);
  }
}

function isWorthAsking(db: Database, channel: Channel, now: string): boolean {
  // Ten minutes of rest after a failure come first, even when the channel has changed. failedAt
  // starts at 0, so the first call gets past this.
  if (Date.parse(now) - failedAt < RETRY_AFTER_FAILURE_MS) return false;
  return storedChannel(db) !== channel || isAnswerStale(db, now);
}

async function askAndStore(
  db: Database,
  client: VersionClient,
  channel: Channel,
  deps: ServiceDeps,
): Promise<AppVersion | null> {
  try {
    // A 404 is an answer too: null is stored with a fresh time, and the next unforced check waits
    // a day.
    const info = await client.version(channel).catch(noneIfNotFound);
    setJsonSetting(db, 'update_info', info, deps);
    setSetting(db, 'update_channel', channel, deps);
    // Written last, so an error in the writes above leaves the old time in place.
    setSetting(db, 'update_checked_at', deps.now(), deps);
    // After the writes, so that a listener that reads the settings again finds this answer.
    listeners.tell(info);
    return info;
  } catch (error) {
    failedAt = Date.parse(deps.now());
    throw error;
  }
}

function noneIfNotFound(error: unknown): null {
  if (hasStatus(error, 404)) return null;
  throw error;
}

export function resetUpdateState(): void {
  request = new SharedRun();
  failedAt = 0;
}
