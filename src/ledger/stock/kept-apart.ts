/*
 * Keeps pairs of materials declared different in one JSON setting and drops them from a card's
 * list of others.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {getSetting, setJsonSetting} from '#/db/settings';
import {pairKey} from '#/domain/audit-names';

const SETTING = 'materials_apart';
const MOST_PAIRS = 200;

interface Card {
  id: string;
}

const pairs = (db: Database): unknown[] => jsonList(getSetting(db, SETTING));

/** For whoever has said, when he was asked, that these are two materials. */
export function keepApart(db: Database, a: Card, b: Card, deps: ServiceDeps): void {
  const kept = new Set([...pairs(db), pairKey(a, b)]);
  // The set keeps insertion order, so a 201st pair pushes out the earliest, and a pair repeated
  // keeps its old place.
  setJsonSetting(db, SETTING, [...kept].slice(-MOST_PAIRS), deps);
}

export function withoutKeptApart<Other extends Card>(
  db: Database,
  card: Card,
  others: readonly Other[],
): Other[] {
  const kept = pairs(db);
  // Order stays, and a pair already pushed out passes again.
  return others.filter(other => !kept.includes(pairKey(card, other)));
}
