import {and, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {materialStock} from '#/db/schema/ledger';
import {teamDirty} from '#/db/schema/team';
import type {PlaceQty} from '#/ledger/stock/places';
import {addToPlace, placeQty} from '#/ledger/stock/places';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {BATCH_RECORDS} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {MOVES_STOCK} from '#/sync/capture/stock-movements';
import {hasVersion} from '#/sync/capture/statements';
import type {StockChange} from './moved-stock';
import {addStock, NOTHING, sumOf, undone, without} from './moved-stock';
import {recordedAt, recordedBy, unrecordedAt} from './recorded-stock';
import {applyRows, recountStock} from './remote-rows';
import type {FindPulled, UnsentRecord} from './synced-stock';
import {addedAt, isAlike, movedBy, unsentRecords, waitingRecords} from './synced-stock';
import {deleteStock, leaveOutbox, setVersions} from './versions';

interface Place {
  material_id: string;
  object_id: string;
}

/** A purchase of the material was corrected on the phone, or two were joined, and that did not leave yet. */
interface Correction {
  material_id: unknown;
  at: string;
}

interface Unsent {
  changes: readonly StockChange[];
  corrections: readonly Correction[];
}

/**
 * Stock is a counter: where the server and a restored phone have both moved a row on, neither figure
 * is right. The server's is right for the server's records; what the phone's own do beyond is added.
 *
 * A correction of a purchase also does what no record tells: an earlier move may have carried less than
 * it says. Each side can have such a change that the other lacks, beside those that the copy had in
 * common with the server. Those that came after the copy was put back are the phone's own for certain.
 */
export class RestoredStock {
  /** The captures that are what the server has, by record: nearly all of a copy. */
  private readonly same = new Map<string, number>();
  private read: ({key: string} & Unsent) | null = null;

  constructor(
    private readonly deps: ServiceDeps,
    private readonly pulled: FindPulled,
  ) {}

  /** For records that the phone has, too. */
  note(tx: Database, entity: Entity, records: readonly RemoteRecord[]): void {
    if (!MOVES_STOCK.includes(entity) || records.length === 0) return;
    const onServer = new Map(records.map(record => [record.id, record]));
    for (const {record, seq} of waitingRecords(tx, entity, [...onServer.keys()])) {
      if (isAlike(record, onServer.get(record.id)!)) this.same.set(record.id, seq);
    }
  }

  /** Takes the phone's own rows along with the records that `apply` writes, until they are counted. */
  follow(tx: Database, entity: Entity, records: readonly RemoteRecord[], apply: () => void): void {
    const ids = records.map(({id}) => id);
    const before = recordedBy(tx, entity, ids);
    apply();
    const changes = uncounted(tx, [...undone(before), ...recordedBy(tx, entity, ids)]);
    if (changes.length > 0) addStock(tx, changes, this.deps);
  }

  /** Once the records are in the books. Capture must be on: the outcome goes to the server. */
  count(tx: Database, records: readonly RemoteRecord[]): void {
    if (records.length === 0) return;
    const unsent = this.unsent(tx);
    const givingWay = rowsGivingWay(tx, records);
    const standing = records.filter(({deleted}) => !deleted).map(placeOf);
    const lying = new Map(
      [...standing, ...givingWay]
        .filter(place => !isEmpty(tx, place))
        .map(place => [keyOf(place), placeQty(tx, place.material_id, place.object_id)]),
    );
    for (const {id} of givingWay) deleteStock(tx, id);
    withoutCapture(tx, () => applyRows(tx, 'material_stock', records));
    leaveOutbox(tx, records);
    setVersions(tx, records);
    for (const place of [...standing, ...givingWay.filter(row => isEmpty(tx, row))]) {
      const added = addedHere(tx, place, unsent, lying.get(keyOf(place)));
      addToPlace(tx, place.material_id, place.object_id, added, this.deps);
    }
    const touched = [...records.map(placeOf), ...givingWay];
    recountStock(tx, [...new Set(touched.map(({material_id}) => material_id))]);
  }

  /** The outbox of large books takes long to read, and there are many slices of stock. */
  private unsent(tx: Database): Unsent {
    const [state] = tx.values(sql`
      SELECT max(seq), count(*) FROM _team_dirty WHERE ${isOneOf(teamDirty.entity, MOVES_STOCK)}`);
    const key = String(state);
    if (this.read?.key !== key) {
      const unsent = unsentRecords(tx, this.pulled, (id, seq) => this.same.get(id) === seq);
      const corrections = [...unsent.flatMap(correctionsIn), ...takenBackUnsent(tx, this.pulled)];
      this.read = {key, changes: movedBy(tx, unsent), corrections};
    }
    return this.read;
  }
}

const placeOf = ({data}: RemoteRecord) => data as unknown as Place;

const keyOf = ({material_id, object_id}: Place) => `${material_id} ${object_id}`;

function correctionsIn({record, onServer}: UnsentRecord): Correction[] {
  const ids = [record.data.material_id, (onServer ?? record).data.material_id];
  const isGoneHere = record.entity === 'purchase_items' && record.deleted && !onServer?.deleted;
  if (!isGoneHere && ids[0] === ids[1]) return [];
  return ids.map(material_id => ({material_id, at: record.updated_at}));
}

/** Of purchases that went before the server ever heard of them, as all for the warehouse do. */
function takenBackUnsent(tx: Database, pulled: FindPulled): Correction[] {
  const lines = tx.all<Correction & {id: string}>(sql`
    SELECT id, material_id, deleted_at AS at FROM purchase_items line WHERE deleted_at IS NOT NULL
      AND NOT ${sql.raw(hasVersion('purchase_items', 'line.id'))}`);
  const ids = lines.map(({id}) => id);
  const onServer = new Set<string>();
  for (let i = 0; i < ids.length; i += BATCH_RECORDS) {
    for (const {id} of pulled('purchase_items', ids.slice(i, i + BATCH_RECORDS))) onServer.add(id);
  }
  return lines.filter(({id}) => !onServer.has(id));
}

/** What the place holds beyond the server's row, which is in the books by now; `lying` is what the phone had. */
function addedHere(
  tx: Database,
  place: Place,
  {changes, corrections}: Unsent,
  lying: PlaceQty | undefined,
): PlaceQty {
  const added = addedAt(changes, {...place});
  if (!lying) return added;
  const recorded = recordedAt(tx, place);
  const onServer = placeQty(tx, place.material_id, place.object_id);
  const here = without(lying, recorded);
  const there = without(sumOf(onServer, added), recorded);
  if (isSame(here, there)) return added;
  const {inCopy, common, noted_at} = unrecordedAt(tx, place);
  const sinceCopy = without(here, inCopy);
  // What was unsent in the copy may have left after it was made.
  const isUnsent =
    isSame(there, common ?? NOTHING) ||
    (!isSame(there, inCopy) &&
      corrections.some(({material_id, at}) => material_id === place.material_id && at <= noted_at));
  const unsent = isUnsent ? without(inCopy, common ?? there) : NOTHING;
  return [sinceCopy, unsent].reduce(sumOf, added);
}

const isSame = (a: PlaceQty, b: PlaceQty) => a.own === b.own && a.customer === b.customer;

/** The changes at places where a row of the phone's stands that no revision is known of. */
function uncounted(tx: Database, changes: readonly StockChange[]): StockChange[] {
  const places = JSON.stringify(changes.map(change => [change.material_id, change.object_id]));
  return tx
    .values<[number]>(
      sql`SELECT place.key FROM json_each(${places}) place CROSS JOIN material_stock here
      WHERE here.material_id = place.value ->> 0 AND here.object_id = place.value ->> 1
        AND NOT EXISTS (SELECT 1 FROM _team_versions
          WHERE entity = 'material_stock' AND record_id = here.id AND revision > 0)`,
    )
    .map(([i]) => changes[i]!);
}

/** Those at the places of the records, and the records' own that lie elsewhere or nowhere by now. */
function rowsGivingWay(tx: Database, records: readonly RemoteRecord[]): (Place & {id: string})[] {
  const rows = JSON.stringify(
    records.map(({id, deleted, data}) => [id, deleted ? null : data.material_id, data.object_id]),
  );
  const places = sql`json_each(${rows}) record CROSS JOIN material_stock here`;
  const isThere = sql`here.material_id = record.value ->> 1 AND here.object_id = record.value ->> 2`;
  return tx.all(sql`
    SELECT here.id, here.material_id, here.object_id FROM ${places}
    WHERE here.id = record.value ->> 0 AND (${isThere}) IS NOT 1
    UNION SELECT here.id, here.material_id, here.object_id FROM ${places}
    WHERE ${isThere} AND here.id <> record.value ->> 0`);
}

function isEmpty(tx: Database, {material_id, object_id}: Place): boolean {
  const isThere = and(
    eq(materialStock.material_id, material_id),
    eq(materialStock.object_id, object_id),
  );
  return !hasAny(tx, materialStock, isThere);
}
