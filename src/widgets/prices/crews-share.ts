import type {Database} from '#/db/database';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';

/** Only the server knows which crews are paid a share of the price. What it has approved keeps the pay of then. */
export function crewsShareNote(db: Database, objectId: string | null): string[] {
  const crews = readBrigadeMap(db).get(objectId ?? '') ?? [];
  const names = crews.flatMap(({name, invite}) => (invite ? [] : `«${name}»`));
  if (names.length === 0) return [];
  return [
    `Если бригаде идёт доля в % от цены, изменится её оплата за ещё не принятую работу: ${names.join(', ')}. За принятую останется прежней: чтобы пересчитать, отмените приёмку и примите снова.`,
  ];
}
