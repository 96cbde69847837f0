import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, getSetting, setSetting} from '#/db/settings';

/** By crew: the others that the same person was or is, the last one first. */
export type FormerCrews = Readonly<Partial<Record<string, readonly string[]>>>;

const SETTING = 'former_crews';

/** Who joins again is another crew to the server, and keeps what he was given before. The crew itself comes first. */
export function crewsOfPerson(db: Database, crew: string): readonly [string, ...string[]] {
  const former = (getJsonSetting(db, SETTING) ?? {}) as FormerCrews;
  return [crew, ...(former[crew] ?? [])];
}

export function saveFormerCrews(db: Database, former: FormerCrews, deps: ServiceDeps): void {
  const text = JSON.stringify(former);
  if (text !== (getSetting(db, SETTING) ?? '{}')) setSetting(db, SETTING, text, deps);
}
