import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {formatDate, formatPeriod, inLine} from '#/domain';
import type {TrashKind} from '#/ledger/trash/trash';
import {remainsOf} from '#/ledger/trash/trash';
import type {TeamStatusView} from '#/sync/sync-status';
import type {RoutePath} from '#/ui/navigation/route-path';

/** A record that the sync speaks of, as the user knows it. */
export interface SyncedRecord {
  name: string;
  /** None for what belongs to no object, such as a material. */
  objectId: string | null;
  /** Where it is put right. */
  opening: {pathname: RoutePath; params: Record<string, string>} | null;
}

type Name = {entity: string; id: string};
type Row = Record<string, string | null>;

/** Parts of a record, by the column that names it. */
const PARTS: Record<string, [column: string, entity: string][]> = {
  output_items: [['output_id', 'outputs']],
  output_photos: [['output_id', 'outputs']],
  purchase_items: [['purchase_id', 'purchases']],
  purchase_photos: [['purchase_id', 'purchases']],
  writeoffs: [['output_id', 'outputs']],
  cash_ops: [['purchase_id', 'purchases']],
  report_lines: [['report_id', 'reports']],
};

const KINDS: Record<string, [TrashKind, RoutePath, param: string]> = {
  outputs: ['output', '/output/new', 'editId'],
  purchases: ['purchase', '/purchase/new', 'editId'],
  writeoffs: ['writeoff', '/writeoff/new', 'editId'],
  stock_moves: ['move', '/move/new', 'editId'],
  material_uses: ['use', '/writeoff/new', 'useId'],
  cash_ops: ['cash', '/cash/new', 'editId'],
  objects: ['object', '/object/[id]/edit', 'id'],
  materials: ['material', '/material/[id]', 'id'],
  work_types: ['work_type', '/settings/prices', 'id'],
};

function rowOf(db: Database, {entity, id}: Name): Row | null {
  return db.all<Row>(sql`SELECT * FROM ${sql.identifier(entity)} WHERE id = ${id}`)[0] ?? null;
}

/** Null when it can't be told what it is. */
export function syncedRecord(db: Database, record: Name): SyncedRecord | null {
  const row = rowOf(db, record);
  if (!row) return null;
  for (const [column, entity] of PARTS[record.entity] ?? []) {
    if (row[column]) return syncedRecord(db, {entity, id: row[column]});
  }
  const {entity, id} = record;
  const kind = KINDS[entity];
  if (kind) {
    const [trashKind, pathname, param] = kind;
    const remains = remainsOf(db, trashKind, id);
    if (!remains) return null;
    const {label, record_date} = remains;
    // Several rooms may have been worked in on one day.
    const room = entity === 'outputs' && row.note;
    return {
      name: inLine(label, room, record_date && formatDate(record_date)),
      objectId: entity === 'objects' ? id : (remains.object_id ?? null),
      opening: row.deleted_at ? null : {pathname, params: {[param]: id}},
    };
  }
  return onObject(db, entity, row);
}

const nameOf = (db: Database, entity: string, id: string) => rowOf(db, {entity, id})?.name ?? '';

function onObject(db: Database, entity: string, row: Row): SyncedRecord | null {
  const objectId = row.object_id ?? null;
  const at = {id: objectId ?? ''};
  const told = (name: string, pathname: RoutePath, params: Record<string, string> = at) => ({
    ...{name, objectId},
    opening: row.deleted_at ? null : {pathname, params},
  });
  switch (entity) {
    case 'material_stock':
      return told(
        `Остаток · ${nameOf(db, 'materials', row.material_id!)}`,
        '/object/[id]/material',
      );
    case 'object_works':
      return told(`Цена · ${nameOf(db, 'work_types', row.work_type_id!)}`, '/object/[id]/price');
    case 'consumption_norms':
      return told(`Норма · ${nameOf(db, 'materials', row.material_id!)}`, '/settings/norms', {});
    case 'buy_items':
      return told(`Купить · ${row.name}`, '/buy/edit', {id: row.id!});
    case 'reports': {
      const period = formatPeriod({from: row.period_from!, to: row.period_to!});
      const params = {objectId: objectId ?? '', id: row.id!};
      return told(`Отчёт · ${period}`, '/report/[objectId]/[id]', params);
    }
    default:
      return null;
  }
}

export interface ObjectStatus {
  view: TeamStatusView;
  /** Records of the object that can't be sent as they are. */
  held: SyncedRecord[];
  /** What has stopped the sync, on whatever object it is. */
  clash: string | null;
}

/** The status as the card of one object tells it: what is held back on others is told there. */
export function statusOnObject(db: Database, view: TeamStatusView, objectId: string): ObjectStatus {
  const all = view.quarantined.map(record => ({record, told: syncedRecord(db, record)}));
  const here = all.filter(({told}) => !told?.objectId || told.objectId === objectId);
  const held = new Map(here.flatMap(({told}) => (told ? [[told.name, told] as const] : [])));
  const clash = view.clash ? syncedRecord(db, view.clash) : null;
  const elsewhere =
    clash?.objectId && clash.objectId !== objectId && nameOf(db, 'objects', clash.objectId);
  return {
    view: {
      ...view,
      waiting: view.waiting - (all.length - here.length),
      quarantined: here.map(({record}) => record),
    },
    held: [...held.values()],
    clash: clash && (elsewhere ? `${clash.name} · ${elsewhere}` : clash.name),
  };
}
