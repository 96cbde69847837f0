import {eq, sql} from 'drizzle-orm';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {replaceWorkType} from '#/assistant/audit/merge-works';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {refusalOf} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {immediately, inBulk} from '#/db/immediately';
import {materials, materialStock, workTypes} from '#/db/schema/ledger';
import {groupBy, namesakeKey} from '#/domain';
import type {Pause} from '#/domain/waiting/pause';
import {deleteNorm} from '#/ledger/prices/norms';
import type {WorkType} from '#/ledger/prices/work-types';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {hasVersion} from '#/sync/capture/statements';
import {knownOf, leaveOutbox} from '#/sync/pass/versions';

// A trade brings the same works and materials on every phone, but each phone makes cards of its own.
// One that picked its trades before it signed in must not double the account's price list. Nor does a
// device know of what another one has in its warehouse or has just loaded, and makes a card of the same name.

type Cards = 'work_types' | 'materials';

interface Pair {
  /** The phone's card. */
  own: string;
  /** The account's card of the same preset or name, live if there is a live one. */
  theirs: string;
  /** The server has both, since two phones have sent their cards at once. */
  isSent: number;
  madeHere: number | null;
}

/**
 * What hangs on the phone's cards goes over to the account's; only then may anything be sent. Each pair
 * is done by itself, and whatever is cut short, the next pull goes on with the pairs that are left.
 * A phone is new when this was its first pull: what the account has deleted doesn't come back with it.
 */
export async function joinPresetTwins(
  db: Database,
  deps: ServiceDeps,
  {isNew, pause}: {isNew: boolean; pause: Pause},
): Promise<void> {
  const untouched = isNew ? untouchedNorms(db) : [];
  const join = {work_types: joinWork, materials: joinMaterial};
  for (const [entity, pairs] of [
    ['work_types', () => pairsOf(db, 'work_types')],
    ['materials', () => pairsOf(db, 'materials')],
    ['work_types', () => namesakesOf(db, 'work_types')],
    ['materials', () => namesakesOf(db, 'materials')],
  ] as const) {
    for (const pair of pairs()) {
      // With another unit by now, or in a crew's hands, they stay two.
      refusalOf(() =>
        inBulk(db, tx => {
          join[entity](tx, pair, deps, isNew);
          withholdDead(tx);
        }),
      );
      if (pair.madeHere) leaveToUser(db, entity, pair.own);
      await pause();
    }
  }
  if (untouched.length > 0) immediately(db, tx => dropDeletedNorms(tx, untouched, deps));
}

/**
 * Of two that the server has, the phone that made the later one joins them. It may have lost both since,
 * or a restored copy has brought one back: then whoever made neither does it, if they still look the same.
 */
function pairsOf(db: Database, entity: Cards): Pair[] {
  // Without an index on the key, to look for each card's pair would take longer than the rest of a pass.
  const doubled = sql`
    SELECT preset_key FROM ${sql.identifier(entity)} GROUP BY 1 HAVING count(*) > 1`;
  const versionOf = (card: string) =>
    sql`_team_versions ${sql.raw(card)} ON ${sql.raw(card)}.entity = ${entity}`;
  const rows = db.all<Pair>(sql`
    SELECT own.id AS own, theirs.id AS theirs, mine.made_here IS NOT NULL AS isSent,
      mine.made_here AS madeHere
    FROM ${sql.identifier(entity)} own
    LEFT JOIN ${versionOf('mine')} AND mine.record_id = own.id
    JOIN ${sql.identifier(entity)} theirs ON theirs.preset_key = own.preset_key
    JOIN ${versionOf('known')} AND known.record_id = theirs.id
    WHERE own.preset_key IN (${doubled}) AND own.deleted_at IS NULL AND (mine.made_here IS NULL OR (
      theirs.deleted_at IS NULL AND theirs.id < own.id
      AND NOT known.made_here AND (mine.made_here OR own.name = theirs.name)))
    ORDER BY theirs.deleted_at IS NULL, theirs.created_at DESC`);
  return lastOfEach(rows);
}

interface NamedCard {
  id: string;
  name: string;
  unit: string;
  /** Of a material. */
  is_reusable?: number;
  /** Null while the server doesn't have it. */
  made_here: number | null;
}

/**
 * Works and materials of which this phone and another have each made a card. Once both are sent, the user may have
 * seen them side by side: then only those are joined that look the same to the letter.
 */
function namesakesOf(db: Database, entity: Cards): Pair[] {
  const cards = db.all<NamedCard>(sql`
    SELECT card.*, made_here FROM ${sql.identifier(entity)} card
    LEFT JOIN _team_versions ON entity = ${entity} AND record_id = id
    WHERE deleted_at IS NULL ORDER BY id`);
  if (cards.every(card => card.made_here !== 0)) return [];
  const groups = groupBy(cards, card => [namesakeKey(card), card.unit, card.is_reusable].join('|'));
  return [...groups.values()].flatMap(group =>
    group.flatMap(({id: own, name, made_here: madeHere}) => {
      const isSent = madeHere !== null;
      const theirs = group.find(
        card => card.made_here === 0 && (!isSent || (card.name === name && card.id < own)),
      );
      return theirs ? {own, theirs: theirs.id, isSent: Number(isSent), madeHere} : [];
    }),
  );
}

function lastOfEach(pairs: readonly Pair[]): Pair[] {
  return [...new Map(pairs.map(pair => [pair.own, pair])).values()];
}

/** Two that couldn't be joined stay so: later on the user may want them both. */
function leaveToUser(db: Database, entity: Cards, id: string): void {
  db.run(sql`
    UPDATE _team_versions SET made_here = 0 WHERE entity = ${entity} AND record_id = ${id}`);
}

interface Times {
  created_at: string;
  updated_at: string;
}

/** A card that nobody has touched is only what the trade brought, however new. */
const isTouched = ({created_at, updated_at}: Times) =>
  Date.parse(updated_at) > Date.parse(created_at);

/** A work of his own has the price that he gave it, also while nobody has touched it since. */
const isHisPrice = (work: WorkType) => work.preset_key === null || isTouched(work);

const isLater = (mine: WorkType, kept: WorkType) =>
  isHisPrice(mine) &&
  (!isHisPrice(kept) || Date.parse(mine.updated_at) > Date.parse(kept.updated_at));

function joinWork(tx: Database, pair: Pair, deps: ServiceDeps, isNew: boolean): void {
  const {own, theirs, isSent} = pair;
  const cardOf = (id: string) => findRow(tx, workTypes, id)!;
  const [mine, kept] = [cardOf(own), cardOf(theirs)];
  if (mine.deleted_at !== null || mine.unit !== kept.unit) return;
  if (kept.deleted_at !== null && !isNew) return;
  replaceWorkType(tx, kept, mine, deps);
  if (isLater(mine, kept)) {
    const {default_price, updated_at} = mine;
    const name = isTouched(kept) ? kept.name : mine.name;
    changeRow(tx, workTypes, theirs, {name, default_price, deleted_at: null, updated_at});
  }
  if (!isSent) leaveOutbox(tx, [{entity: 'work_types', id: own}]);
}

function joinMaterial(tx: Database, pair: Pair, deps: ServiceDeps, isNew: boolean): void {
  const {own, theirs, isSent} = pair;
  const cardOf = (id: string) => findRow(tx, materials, id)!;
  const [mine, kept] = [cardOf(own), cardOf(theirs)];
  const names = [own, theirs].map(id => ({entity: 'materials', id}));
  if (kept.deleted_at !== null) {
    if (!isNew || isTouched(mine)) return;
    deleteMaterial(tx, own, deps);
    leaveOutbox(tx, [names[0]!]);
    return;
  }
  const waited = knownOf(tx, names)[1]!.waits;
  mergeMaterials(tx, theirs, own, deps);
  if (!isSent) tx.delete(materialStock).where(eq(materialStock.material_id, own)).run();
  const takesOver = isTouched(mine) && !isTouched(kept);
  if (takesOver) {
    const {name, is_consumable, low_stock_threshold, resource_objects} = mine;
    const said = {name, is_consumable, low_stock_threshold, resource_objects};
    changeRow(tx, materials, theirs, said);
  }
  const isSame = !takesOver && cardOf(theirs).bill_price === kept.bill_price;
  if (!isSent) leaveOutbox(tx, [names[0]!]);
  // The merge writes the kept card in any case; unchanged, it isn't news to the server.
  if (isSame && !waited) leaveOutbox(tx, [names[1]!]);
}

/** Those that came with a trade: what the user enters on a pair of presets changes their norm. */
function untouchedNorms(db: Database): string[] {
  return db
    .values<[string]>(
      sql`SELECT id FROM consumption_norms norm WHERE deleted_at IS NULL AND updated_at = created_at
        AND NOT ${sql.raw(hasVersion('consumption_norms', 'norm.id'))}`,
    )
    .flat();
}

function dropDeletedNorms(tx: Database, ids: readonly string[], deps: ServiceDeps): void {
  const deleted = tx.values<[string]>(sql`
    SELECT id FROM consumption_norms norm
    WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)})) AND deleted_at IS NULL
      AND EXISTS (SELECT 1 FROM consumption_norms theirs
        WHERE theirs.work_type_id = norm.work_type_id AND theirs.material_id = norm.material_id
          AND theirs.deleted_at IS NOT NULL
          AND ${sql.raw(hasVersion('consumption_norms', 'theirs.id'))})`);
  for (const [id] of deleted) deleteNorm(tx, id, deps);
  withholdDead(tx);
}

/** Norms that went before the server heard of them would name cards that it will never get. */
function withholdDead(tx: Database): void {
  tx.run(sql`
    DELETE FROM _team_dirty WHERE entity = 'consumption_norms' AND body ->> 'deleted'
      AND NOT ${sql.raw(hasVersion('consumption_norms', '_team_dirty.record_id'))}`);
}
