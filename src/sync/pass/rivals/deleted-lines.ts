import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {isOtherRoom} from '#/ledger/output/same-room';
import {standing} from '#/ledger/trash/versions';
import type {Entity} from '#/server/formats/team-records';
import {ifAllowed} from '#/sync/pass/if-allowed';
import type {Saying} from './both-changes';
import {CONTENTS, sayingOf} from './both-versions';
import {KINDS} from './rival-versions';

const DAYS: Partial<Record<Entity, string>> = {outputs: 'work_date', purchases: 'doc_date'};

const isLine = (field: string) => field.includes('_items\nqty\n');

/**
 * Of a line that stands in two records of one day, each device may have taken out another one, to be left with one. So
 * it comes back into a record that still stands. `ours` and `theirs` went by edits or deletions. Capture must be on.
 */
export function keepLinesOfTwo(
  tx: Database,
  entity: Entity,
  {ours, theirs}: Record<'ours' | 'theirs', readonly string[]>,
  deps: ServiceDeps,
): void {
  if (!DAYS[entity]) return;
  const [table, day] = [sql.identifier(entity), sql.identifier(DAYS[entity])];
  const pairs = tx.values<[string, string]>(sql`
    SELECT own.id, other.id FROM ${table} own JOIN ${table} other USING (object_id, ${day})
    WHERE ${isOneOf(sql`own.id`, ours)} AND ${isOneOf(sql`other.id`, theirs)}`);
  for (const pair of pairs) ifAllowed(tx, one => keepLines(one, entity, pair, deps));
}

function keepLines(
  tx: Database,
  entity: Entity,
  pair: readonly [string, string],
  deps: ServiceDeps,
): void {
  const content = CONTENTS[entity]!;
  const read = (id: string): Saying => sayingOf(tx, content, {entity, id});
  const sides = pair.map(id => {
    const heirs = standing(tx, KINDS[entity]!, [id]);
    return {said: read(id), heirs, now: heirs.map(read)};
  });
  const [own, other] = sides.map(({said}) => said) as [Saying, Saying];
  const stands = sides.flatMap(({now}) => now);
  const goneFromBoth = Object.keys(own).filter(
    field =>
      field.includes('\nqty\n') && own[field] === other[field] && !stands.some(now => field in now),
  );
  // What has another line in its place was corrected.
  const isCorrected = sides.some(({said, now}) =>
    now.some(one => Object.keys(one).some(field => isLine(field) && !(field in said))),
  );
  const side = sides.find(({heirs}) => heirs.length === 1);
  if (!side || isCorrected || !goneFromBoth.some(isLine)) return;
  if (isOtherRoom(own.note as string | null, other.note as string | null)) return;
  const back = Object.entries(side.said).filter(([field]) =>
    goneFromBoth.includes(field.replace('\nprice\n', '\nqty\n')),
  );
  const [now] = side.now as [Saying];
  content.correct(tx, side.heirs[0]!, {...now, ...Object.fromEntries(back)}, deps, now);
}
