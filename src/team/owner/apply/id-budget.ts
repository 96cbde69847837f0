import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {RecordRef} from '#/ledger/crews/origins';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {ENTITY_ORDER} from '#/sync/capture/entity-order';
import type {Sha1} from '#/sync/name-ids';
import {uuid5, uuidV5} from '#/sync/name-ids';
import type {Generation} from './request-terms';
import {undoneGens} from './request-terms';

export const ID_BUDGET = 120;

const names = (gen: number, count: number) =>
  Array.from({length: count}, (_, index) => `team-request:${gen > 0 ? `${gen}:` : ''}${index}`);

/** The ids that the rows of one application take, so that a repeat finds them instead of making more. */
export function requestIds(id: string, sha1: Sha1, count = ID_BUDGET, gen = 0): Promise<string[]> {
  return Promise.all(names(gen, count).map(name => uuidV5(id, name, sha1)));
}

/** Those that the acceptance's rows have or will have. */
export const idsOf = ({id, gen}: Generation): string[] =>
  names(gen, ID_BUDGET).map(name => uuid5(id, name));

/** Tells which rows the acceptance has made. */
export function isMadeBy(acceptance: Generation): (recordId: string) => boolean {
  let ids: string[] | undefined;
  return recordId => (ids ??= idsOf(acceptance)).includes(recordId);
}

/** Those of all the request's undone acceptances. */
export const undoneIds = (request: OwnerRequest): string[] =>
  Array.from({length: undoneGens(request)}, (_, gen) => idsOf({id: request.id, gen})).flat();

interface BudgetDeps extends ServiceDeps {
  drawn(): string[];
}

/**
 * Hands out the ids in their order, at one moment. Those of side rows come from the end: two phones of the
 * owner may both enter a request, and what one of them has to add would give its records other ids.
 */
export function budgetDeps(
  ids: readonly string[],
  now: string,
  usedUp = 'Заявка слишком большая для проводки',
): BudgetDeps {
  let next = 0;
  let end = ids.length;
  function draw(index: number): string {
    if (next > end) throw new DomainError(usedUp);
    return ids[index]!;
  }
  return {
    now: () => now,
    newId: () => draw(next++),
    newSideId: () => draw(--end),
    drawn: () => [...ids.slice(0, next), ...ids.slice(end)],
  };
}

const IN_EVERY_TABLE = sql.raw(
  ENTITY_ORDER.map(
    entity => `SELECT '${entity}' AS entity, id FROM wanted CROSS JOIN ${entity} USING (id)`,
  ).join(' UNION ALL '),
);

/** The rows under these ids, deleted ones too, table by table. */
export function findRecords(db: Database, ids: readonly string[]): RecordRef[] {
  const wanted = sql`SELECT value AS id FROM json_each(${JSON.stringify(ids)})`;
  return db
    .all<RecordRef>(sql`WITH wanted AS MATERIALIZED (${wanted}) ${IN_EVERY_TABLE}`)
    .map(({entity, id}) => ({entity, id}));
}
