import type {Database} from '#/db/database';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';

/** Only the server knows which crews are paid a share of the price, and by how much it changes. */
export function crewsShareNote(db: Database, objectId: string | null): string[] {
  const crews = readBrigadeMap(db).get(objectId ?? '') ?? [];
  const names = crews.flatMap(({name, invite}) => (invite ? [] : `«${name}»`));
  if (names.length === 0) return [];
  return [`Если бригаде идёт доля в % от цены, изменится и её оплата: ${names.join(', ')}.`];
}
