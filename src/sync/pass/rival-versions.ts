import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {recordReplaced} from '#/ledger/crews/record-hooks';
import {revertOutputUses} from '#/ledger/stock/reusable';
import type {TrashKind} from '#/ledger/trash/trash';
import {putInTrash} from '#/ledger/trash/trash';
import {versionsSince} from '#/ledger/trash/versions';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import type {StockChange} from './moved-stock';
import {addStock, stockMovedBy, undone} from './moved-stock';
import {setVersions} from './versions';

// An edit deletes a record and makes a new one. Where two devices have edited the same one, both new
// ones would stand, and its money and material would count twice. The earlier one goes into the trash.

const KINDS: Partial<Record<Entity, TrashKind>> = {
  purchases: 'purchase',
  outputs: 'output',
  writeoffs: 'writeoff',
  cash_ops: 'cash',
  stock_moves: 'move',
  material_uses: 'use',
};

/** None for a record that an edit leaves in its place. */
export function entityOf(kind: TrashKind): Entity | undefined {
  return (Object.keys(KINDS) as Entity[]).find(entity => KINDS[entity] === kind);
}

/** What a merge of materials, or the deletion of a report, changes in deleted records, too. */
const TOUCHED: Partial<Record<Entity, string>> = {
  writeoffs: 'material_id',
  stock_moves: 'material_id',
  material_uses: 'material_id',
  cash_ops: 'report_id',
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
  record: RemoteRecord;
  /** When this side has edited or deleted the record. */
  here: string;
}

/** What one side has made of a record. */
interface Outcome {
  /** None after a deletion. */
  standing: string[];
  isEdit: boolean;
  /** When the side has last edited or deleted it. */
  at: string;
}

/** Of a record that two devices have edited, or one has deleted, the later act stands alone. */
export class RivalVersions {
  private readonly found: Rivals[] = [];
  /** Made under one id on both sides, so no version of either. */
  private readonly common = new Set<string>();
  /** Originals of a restored copy. */
  private readonly open = new Set<string>();
  /** Those whose time on the server may not be that of their deletion. */
  private readonly touched = new Set<string>();

  constructor(private readonly deps: ServiceDeps) {}

  /** For a record that has changed on both sides. */
  note(record: RemoteRecord, local: Pick<WireRecord, 'deleted' | 'updated_at'>): boolean {
    const {entity, data, deleted, updated_at} = record;
    // What belongs to a purchase or an output changes with it.
    const isPart = entity !== 'material_uses' && Boolean(data.purchase_id ?? data.output_id);
    if (!KINDS[entity] || isPart || !deleted || !local.deleted) return false;
    if (Date.parse(local.updated_at) === Date.parse(updated_at)) return false;
    this.found.push({record, here: local.updated_at});
    return true;
  }

  noteCommon({id}: RemoteRecord): void {
    this.common.add(id);
  }

  /** For records that a restored copy has, too. */
  noteRestored(tx: Database, entity: Entity, records: readonly RemoteRecord[]): void {
    if (!KINDS[entity] || records.length === 0) return;
    const ids = JSON.stringify(records.map(({id}) => id));
    const column = TOUCHED[entity] ?? 'id';
    const rows = tx.values<[id: string, updated_at: string, value: unknown]>(sql`
      SELECT id, updated_at, ${sql.identifier(column)} FROM ${sql.identifier(entity)}
      WHERE id IN (SELECT value FROM json_each(${ids})) AND deleted_at IS NOT NULL`);
    const deletedHere = new Map(rows.map(row => [row[0], row]));
    for (const record of records) {
      this.noteCommon(record);
      const [id, updated_at, value] = deletedHere.get(record.id) ?? [];
      if (!id || !updated_at || !this.note(record, {updated_at, deleted: true})) continue;
      this.open.add(id);
      if (column in record.data && record.data[column] !== value) this.touched.add(id);
    }
  }

  /** Until it is settled it takes no revision, so that the repeat of a pull that is cut short finds it. */
  isOpen({id}: RemoteRecord): boolean {
    return this.open.has(id);
  }

  /** Once all that was pulled is in the books. Capture must be on: the server still has the loser. */
  settle(tx: Database): void {
    for (const {record, here: goneHere} of this.found.splice(0)) {
      const {entity, updated_at} = record;
      const here = outcomeOf(tx, record, goneHere);
      const onServer = outcomeOf(tx, record, updated_at);
      const isTouched = !onServer.isEdit && this.touched.has(record.id);
      const lead = Date.parse(here.at) - Date.parse(onServer.at);
      // Settled before, both roads end in one act, and the longer one knows all that came of it.
      const isSettled = lead === 0;
      const isLonger = here.standing.length > onServer.standing.length;
      const isLaterHere = isTouched || (isSettled ? isLonger : lead > 0);
      const [winner, loser] = isLaterHere ? [here, onServer] : [onServer, here];
      const changes = (isSettled ? [] : loser.standing)
        // A copy may be older than an earlier settling, which has led both sides to one version.
        .filter(id => !this.common.has(id) && !winner.standing.includes(id))
        .flatMap(id => {
          // As if the later act had been done to it.
          const moved = retire(tx, entity, id, {...this.deps, now: () => winner.at});
          if (winner.standing.length > 0) recordReplaced(tx, id, ...winner.standing);
          putInTrash(tx, KINDS[entity]!, id, this.deps);
          return moved;
        });
      // The warehouse is each phone's own.
      const counted = isLaterHere ? changes.filter(change => change.object_id) : changes;
      addStock(tx, counted, this.deps);
      if (!this.isOpen(record)) continue;
      setVersions(tx, [record]);
      if (!isLaterHere && onServer.isEdit) setGoneAt(tx, record);
    }
  }
}

const later = (a: string, b: string) => (Date.parse(b) > Date.parse(a) ? b : a);

/** The time of the original tells which versions came of it. */
function setGoneAt(tx: Database, {entity, id, updated_at: at}: RemoteRecord): void {
  const table = sql.identifier(entity);
  tx.run(sql`UPDATE ${table} SET deleted_at = ${at}, updated_at = ${at} WHERE id = ${id}`);
}

/** The version goes at the moment that `deps` tell, and gives back what it had moved. */
export function retire(tx: Database, entity: Entity, id: string, deps: ServiceDeps): StockChange[] {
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
function outcomeOf(tx: Database, {entity, data}: RemoteRecord, gone_at: string): Outcome {
  const created_at = data.created_at as string;
  const versions = versionsSince(tx, KINDS[entity]!, {created_at, gone_at});
  return {
    standing: versions.flatMap(({id, deleted_at}) => (deleted_at ? [] : id)),
    isEdit: versions.length > 0,
    at: versions.reduce((at, {deleted_at}) => later(at, deleted_at ?? at), gone_at),
  };
}
