/*
 * Keeps a short log of share events as a JSON list in one setting. Each write reads the whole
 * list, puts the new line in front and stores it cut to LINES, so the oldest line drops out.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {getSetting, setJsonSetting} from '#/db/settings';

const LINES = 8;
const LINE_LENGTH = 300;

/** The newest first. */
export function readShareLog(db: Database): string[] {
  return jsonList(getSetting(db, 'share_log')).filter(line => typeof line === 'string');
}

/** Never fails: a share matters more than its log. */
export function logShare(db: Database, text: string, deps: ServiceDeps): void {
  try {
    // The time counts towards the limit: its 15 characters with the space leave 285 for the text.
    const line = `${localTime(deps.now())} ${text}`.slice(0, LINE_LENGTH);
    const lines = [line, ...readShareLog(db)].slice(0, LINES);
    setJsonSetting(db, 'share_log', lines, deps);
  } catch (error) {
    console.warn('share log', error);
  }
}

function localTime(iso: string): string {
  const time = new Date(iso);
  const two = (value: number) => String(value).padStart(2, '0');
  const date = [time.getDate(), time.getMonth() + 1].map(two).join('.');
  return `${date} ${[time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join(':')}`;
}
