import {and, eq, isNotNull, isNull} from 'drizzle-orm';
import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {workTypes} from '#/db/schema/ledger';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import type {EarlierLines, WorkOrigins} from '#/domain';
import {namesakeKey} from '#/domain';
import {idsSince} from '#/ledger/successors';

export const PRICE_LINES = 'price_lines';
const Lines = z.record(z.string(), z.string()).catch({});

/** «Кабель ВВГ» of a list, which the stock calls otherwise. */
export const materialLine = (material: {name: string; unit: string}): string =>
  `material:${namesakeKey(material)}`;

/** The works and materials that the lines of earlier price lists have come to mean, as they are now. */
export function earlierLines(db: Database): Map<string, string> {
  const now = idsSince(db);
  const lines = Object.entries(Lines.parse(getJsonSetting(db, PRICE_LINES)));
  return new Map(lines.map(([line, id]) => [line, now(id)]));
}

export function workOrigins(db: Database): WorkOrigins {
  const {id, preset_key, created_at, updated_at, deleted_at} = workTypes;
  const untouched = db
    .select({id})
    .from(workTypes)
    .where(and(isNotNull(preset_key), eq(created_at, updated_at), isNull(deleted_at)))
    .all();
  return {lines: earlierLines(db), untouched: new Set(untouched.map(work => work.id))};
}

/** So that a list loaded again finds its works and materials, whatever they are called here. */
export function rememberLines(db: Database, lines: EarlierLines, deps: ServiceDeps): void {
  if (lines.size === 0) return;
  const all = new Map([...earlierLines(db), ...lines]);
  setJsonSetting(db, PRICE_LINES, Object.fromEntries(all), deps);
}
