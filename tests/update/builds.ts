import type {AppVersion} from '#/content/app-version';
import {UPDATE_ORIGIN} from '#/domain/maker';
import type {CheckRecord} from '#/platform/rustore-update';

/** The build on the phone of every test of updates. */
export const INSTALLED = 40;

/** The server's record of a build that the installed one may go on without. */
export function build(code: number, more: Partial<AppVersion> = {}): AppVersion {
  const url = `${UPDATE_ORIGIN}app-${code}.apk`;
  return {latest: `1.${code}`, code, url, notes: '', min_code: 1, ...more};
}

/** The store's answer when it has build 45. */
export function storeCheck(more: object = {}): CheckRecord {
  const update = {versionName: '2.0', versionCode: 45, installStatus: 0, immediateAllowed: true};
  return {ok: true, availability: 2, ...update, ...more};
}
