import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {recordReplaced} from '#/ledger/crews/record-hooks';
import {revertOutputUses} from '#/ledger/stock/reusable';
import type {TrashKind} from '#/ledger/trash/trash';
import {putInTrash} from '#/ledger/trash/trash';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import type {StockChange} from './moved-stock';
import {stockMovedBy, undone} from './moved-stock';

// An edit deletes a record and makes a new one. Where two devices have edited the same one, both new
// ones would stand, and its money and material would count twice. The earlier one goes into the trash.

interface Kind {
  /**
   * What tells the new version `r` of an `old` row: it was made at the very moment at which that one
   * went. A purchase and an output take over the time of making, but their lines don't.
   */
  madeInstead: string;
  trash: TrashKind;
}

const KINDS: Partial<Record<Entity, Kind>> = {
  purchases: {
    madeInstead: `r.created_at = old.created_at AND r.id IN (
      SELECT purchase_id FROM purchase_items WHERE created_at = old.gone_at)`,
    trash: 'purchase',
  },
  outputs: {
    madeInstead: 'r.id IN (SELECT output_id FROM output_items WHERE created_at = old.gone_at)',
    trash: 'output',
  },
  writeoffs: {
    madeInstead: 'r.created_at = old.gone_at AND r.output_id IS NULL',
    trash: 'writeoff',
  },
  cash_ops: {
    madeInstead: 'r.created_at = old.gone_at AND r.purchase_id IS NULL',
    trash: 'cash',
  },
  stock_moves: {madeInstead: 'r.created_at = old.gone_at', trash: 'move'},
  material_uses: {
    madeInstead: 'r.created_at = old.gone_at AND r.output_id IS NULL',
    trash: 'use',
  },
};

/** What goes together with a version, and the column that names it. */
const PARTS: Partial<Record<Entity, [Entity, string][]>> = {
  purchases: [
    ['purchase_items', 'purchase_id'],
    ['purchase_photos', 'purchase_id'],
    ['cash_ops', 'purchase_id'],
  ],
  outputs: [
    ['output_items', 'output_id'],
    ['output_photos', 'output_id'],
    ['writeoffs', 'output_id'],
  ],
};

interface Rivals {
  entity: Entity;
  created_at: unknown;
  /** When each side has edited or deleted the record. */
  here: string;
  onServer: string;
}

/** What one side has made of a record. */
interface Outcome {
  /** None after a deletion. */
  standing: string[];
  /** When the side has last edited or deleted it. */
  at: string;
}

/** Of a record that two devices have edited, or one has deleted, the later act stands alone. */
export class RivalVersions {
  private readonly found: Rivals[] = [];
  /** Made under one id on both sides, so no version of either. */
  private readonly common = new Set<string>();

  constructor(private readonly deps: ServiceDeps) {}

  /** For a record that has changed on both sides. */
  note({entity, data, deleted, updated_at: onServer}: RemoteRecord, local: WireRecord): void {
    // What belongs to a purchase or an output changes with it.
    const isPart = entity !== 'material_uses' && Boolean(data.purchase_id ?? data.output_id);
    if (!KINDS[entity] || isPart || !deleted || !local.deleted) return;
    const {updated_at: here} = local;
    if (here !== onServer) this.found.push({entity, created_at: data.created_at, here, onServer});
  }

  noteCommon({id}: RemoteRecord): void {
    this.common.add(id);
  }

  /** Once all that was pulled is in the books. Capture must be on: the server still has the loser. */
  settle(tx: Database): StockChange[] {
    return this.found.splice(0).flatMap(rivals => {
      const here = outcomeOf(tx, rivals, rivals.here);
      const onServer = outcomeOf(tx, rivals, rivals.onServer);
      const isLaterHere = Date.parse(here.at) > Date.parse(onServer.at);
      const [winner, loser] = isLaterHere ? [here, onServer] : [onServer, here];
      const changes = loser.standing
        .filter(id => !this.common.has(id))
        .flatMap(id => {
          const moved = retire(tx, rivals.entity, id, {...this.deps, now: () => winner.at});
          if (winner.standing.length > 0) recordReplaced(tx, id, ...winner.standing);
          const trashedAt = later(this.deps.now(), winner.at);
          putInTrash(tx, KINDS[rivals.entity]!.trash, id, {...this.deps, now: () => trashedAt});
          return moved;
        });
      // The warehouse is each phone's own.
      return isLaterHere ? changes.filter(change => change.object_id) : changes;
    });
  }
}

const later = (a: string, b: string) => (Date.parse(b) > Date.parse(a) ? b : a);

/** The version goes at the moment of the later act, as if that had been done to it. */
function retire(tx: Database, entity: Entity, id: string, deps: ServiceDeps): StockChange[] {
  if (entity === 'outputs') revertOutputUses(tx, id, deps);
  const at = deps.now();
  const rows: [Entity, string][] = [...(PARTS[entity] ?? []), [entity, 'id']];
  return rows.flatMap(([part, link]) => {
    const table = sql.identifier(part);
    const isOfVersion = sql`${sql.identifier(link)} = ${id} AND deleted_at IS NULL`;
    const changes = tx
      .all<Record<string, unknown>>(sql`SELECT * FROM ${table} WHERE ${isOfVersion}`)
      .flatMap(data => undone(stockMovedBy(tx, {entity: part, data, deleted: false})));
    tx.run(sql`UPDATE ${table} SET deleted_at = ${at}, updated_at = ${at} WHERE ${isOfVersion}`);
    return changes;
  });
}

/** Follows the versions from the one that went at the moment. */
function outcomeOf(tx: Database, {entity, created_at}: Rivals, goneAt: string): Outcome {
  const versions = tx.values<[string, string | null]>(sql`
    WITH RECURSIVE old (id, created_at, gone_at) AS (
      SELECT NULL, ${created_at}, ${goneAt}
      UNION
      SELECT r.id, r.created_at, r.deleted_at FROM old JOIN ${sql.identifier(entity)} r
      ON ${sql.raw(KINDS[entity]!.madeInstead)})
    SELECT id, gone_at FROM old WHERE id IS NOT NULL`);
  const moments = versions.flatMap(([, gone]) => gone ?? []);
  return {
    standing: versions.flatMap(([id, gone]) => (gone ? [] : id)),
    at: moments.reduce(later, goneAt),
  };
}
