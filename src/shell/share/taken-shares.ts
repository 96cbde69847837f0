import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {getSetting, setJsonSetting} from '#/db/settings';

const SETTING = 'taken_shares';
const MOST = 50;

/** The share that the user is asked about. An app that ends before the answer asks again. */
let asked: string | undefined;

export function wasTaken(db: Database, id: string): boolean {
  return jsonList(getSetting(db, SETTING)).includes(id);
}

/** An earlier share gives way to this one. */
export function askAbout(db: Database, id: string | undefined, deps: ServiceDeps): void {
  answered(db, deps);
  asked = id;
}

/** The user has dealt with it, in whichever way. */
export function answered(db: Database, deps: ServiceDeps): void {
  if (!asked) return;
  const others = jsonList(getSetting(db, SETTING)).filter(id => id !== asked);
  setJsonSetting(db, SETTING, [asked, ...others].slice(0, MOST), deps);
  asked = undefined;
}
