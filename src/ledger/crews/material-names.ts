import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {materials, workTypes} from '#/db/schema/ledger';
import {getJsonSetting, getSetting, setJsonSetting, setSetting} from '#/db/settings';
import {groupBy, namesakeKey} from '#/domain';
import {idSince} from '#/ledger/successors';
import {eq, isNotNull} from 'drizzle-orm';

interface Named {
  name: string;
  unit: string;
}

/** By crew: which of the owner's cards its names mean, where he has said so. Null is taken back. */
type Meanings = Readonly<Partial<Record<string, Readonly<Record<string, string | null>>>>>;

const SETTING = 'crew_material_names';

/** Stands for every crew that he has said nothing else of. */
const ANY = 'any';
/** Beside them stands what the names of joined works mean. */
const WORKS = 'works';
const TABLES = {[ANY]: materials, [WORKS]: workTypes};
type Joined = keyof typeof TABLES;

const meanings = (db: Database) => (getJsonSetting(db, SETTING) ?? {}) as Meanings;

/** Finds the card that the owner has named for the crew's material before. */
export function meantByCrew(db: Database, crew: string): (named: Named) => string | null {
  const all = meanings(db);
  const said = {...all[ANY], ...all[crew]};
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
  const said = {...all[crew], [namesakeKey(named)]: card};
  setJsonSetting(db, SETTING, {...all, [crew]: said}, deps);
}

/** Joining two cards or works says what the name of the dropped one means: a crew goes on using it. */
export function noteJoined(
  db: Database,
  dropped: Named & {id: string},
  kept: Named & {id: string},
  deps: ServiceDeps,
  what: Joined = ANY,
): void {
  const key = namesakeKey(dropped);
  const all = Object.entries(meanings(db)).map(([crew, said = {}]) => {
    const now = Object.entries(said).flatMap(([name, card]) => {
      if (card === dropped.id) return [[name, kept.id] as const];
      return card === null && name === key ? [] : [[name, card] as const];
    });
    return [crew, Object.fromEntries(now)] as const;
  });
  const others: Meanings = Object.fromEntries(all);
  const own = key === namesakeKey(kept) ? others[what] : {...others[what], [key]: kept.id};
  const changed = JSON.stringify({...others, [what]: own});
  if (changed !== (getSetting(db, SETTING) ?? '{}')) setSetting(db, SETTING, changed, deps);
}

/** By card or work, the names of those that were joined to it: the user goes on using them, too. */
export function joinedNames(
  db: Database,
  live: readonly Named[],
  what: Joined = ANY,
): ReadonlyMap<string, string[]> {
  const joined = meanings(db)[what];
  if (!joined) return new Map();
  const {name, unit, deleted_at} = TABLES[what];
  const dropped = db.select({name, unit}).from(TABLES[what]).where(isNotNull(deleted_at)).all();
  const nameOf = new Map(dropped.map(card => [namesakeKey(card), card.name]));
  // A new card may bear such a name since.
  live.forEach(card => nameOf.delete(namesakeKey(card)));
  const names = groupBy([...nameOf], ([key]) => joined[key] ?? '');
  return new Map([...names].map(([card, own]) => [card, own.map(([, name]) => name)]));
}

/** For a crew that has joined again as another. */
export function handOnMeanings(db: Database, from: string, to: string, deps: ServiceDeps): void {
  const all = meanings(db);
  if (!all[from]) return;
  setJsonSetting(db, SETTING, {...all, [to]: {...all[from], ...all[to]}}, deps);
}
