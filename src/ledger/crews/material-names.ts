import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {materials} from '#/db/schema/ledger';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import {namesakeKey} from '#/domain';
import {idSince} from '#/ledger/successors';
import {eq} from 'drizzle-orm';

interface Named {
  name: string;
  unit: string;
}

/** By crew: which of the owner's cards its names mean, where he has said so. */
type Meanings = Readonly<Partial<Record<string, Readonly<Partial<Record<string, string>>>>>>;

const SETTING = 'crew_material_names';

const meanings = (db: Database) => (storedJson(getSetting(db, SETTING)) ?? {}) as Meanings;

/** Finds the card that the owner has named for the crew's material before. */
export function meantByCrew(db: Database, crew: string): (named: Named) => string | null {
  const said = meanings(db)[crew] ?? {};
  return named => {
    const chosen = said[namesakeKey(named)];
    const card = chosen && idSince(db, chosen);
    return card && hasLive(db, materials, eq(materials.id, card)) ? card : null;
  };
}

/** Null takes back what was said. */
export function noteMeaning(
  db: Database,
  crew: string,
  named: Named,
  card: string | null,
  deps: ServiceDeps,
): void {
  if (meantByCrew(db, crew)(named) === card) return;
  const all = meanings(db);
  const said = {...all[crew], [namesakeKey(named)]: card ?? undefined};
  setSetting(db, SETTING, JSON.stringify({...all, [crew]: said}), deps);
}

/** For a crew that has joined again as another. */
export function handOnMeanings(db: Database, from: string, to: string, deps: ServiceDeps): void {
  const all = meanings(db);
  if (!all[from]) return;
  setSetting(db, SETTING, JSON.stringify({...all, [to]: {...all[from], ...all[to]}}), deps);
}
