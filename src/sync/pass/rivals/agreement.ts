import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {formatRub, groupBy, qtyWithUnit, totalQty} from '#/domain';
import {getObject} from '#/ledger/objects/objects';
import type {Material} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import type {Version} from '#/ledger/trash/versions';
import {live, versionsSince} from '#/ledger/trash/versions';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {FILE_FIELDS} from '#/sync/capture/fields';
import {PARENTS, recordJson} from '#/sync/capture/statements';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import type {Slice} from '#/sync/pass/pull/slices';
import type {RecordName} from '#/sync/pass/versions';
import {waitingRecords, waitingState} from './later-change';
import {PARTS} from './retired-versions';
import type {Overruled} from './rival-versions';
import {isPart, KINDS} from './rival-versions';
import type {Difference} from './settled-clashes';

// Two devices may have deleted the same record, or corrected it in the same way. Then nothing clashes.

/** What differs between two versions that say the same; each device has prices and a warehouse of its own. */
const APART: readonly string[] = [
  ...['created_at', 'purchase_id', 'output_id', 'transcript', 'source'],
  ...['cost', 'customer_qty', 'object_own_qty'],
  ...FILE_FIELDS,
];

/** A purchase or an output with its lines, or any other record alone. */
type Whole = readonly WireRecord[];

const contentOf = ({data}: WireRecord) =>
  JSON.stringify(Object.entries(data).filter(([field]) => !APART.includes(field)));

/** In whatever order its lines stand. */
const sayingOf = (whole: Whole) => whole.map(contentOf).sort().join();

type Card = Pick<Material, 'id' | 'name' | 'unit'>;

/** Also those that the price list no longer has: objects go on with them. */
const allWorks = (db: Database): Card[] =>
  db.select().from(workTypes).orderBy(workTypes.name).all();

/** The lines that are told by their names, by the field that tells them. */
const LISTS = {
  works: {table: 'output_items', link: 'object_work_id', cards: allWorks},
  goods: {table: 'purchase_items', link: 'material_id', cards: listMaterials},
  used: {table: 'writeoffs', link: 'material_id', cards: listMaterials},
} satisfies Record<string, {table: Entity; link: string; cards: (db: Database) => Card[]}>;

type ListName = keyof typeof LISTS;

const linesIn = ([, ...lines]: Whole, list: ListName) =>
  lines.filter(({entity}) => entity === LISTS[list].table);

/** What tells one version from another. Several lines are told by their names. */
function told(db: Database, [record, ...lines]: Whole): WireRecord['data'] {
  const {entity, data} = record!;
  const items = lines.filter(line => line.entity === PARTS[entity]?.tables[0]);
  const {qty, price} = items.length === 1 ? items[0]!.data : data;
  const place = data.object_id as string | null;
  const object = place && (getObject(db, place)?.name ?? 'другой объект');
  const {note, ...rest} = data;
  return {...rest, [entity === 'outputs' ? 'room' : 'note']: note, qty, price, object};
}

/** As it stands in the books, or as it went at a moment; else empty. */
function wholeOf(db: Database, entity: Entity, id: string, goneAt: string | null = null): Whole {
  const rows = (table: Entity, column: string) =>
    db
      .values<[string]>(
        sql`SELECT ${sql.raw(recordJson(table, table))} FROM ${sql.identifier(table)}
        WHERE ${sql.identifier(column)} = ${id} AND deleted_at IS ${goneAt}`,
      )
      .map(([body]) => JSON.parse(body) as WireRecord);
  const record = rows(entity, 'id');
  const {link, tables} = PARTS[entity] ?? {link: '', tables: []};
  return record.length > 0 ? [...record, ...tables.flatMap(table => rows(table, link))] : [];
}

/** Of each card what the version says: «Покраска стен 15 м² по 380 ₽». */
function inWords(db: Database, whole: Whole, list: ListName, cards: readonly Card[]): string[] {
  const {link} = LISTS[list];
  const lines = linesIn(whole, list).map(({data}) => {
    const id = data[link] as string;
    const card = list === 'works' ? findRow(db, objectWorks, id)?.work_type_id : id;
    return {card, ...(data as {qty: Quantity; price?: Money})};
  });
  return cards.map(({id, name, unit}) => {
    const own = lines.filter(({card}) => card === id);
    const prices = [...new Set(own.flatMap(({price}) => price ?? []))].sort((a, b) => a - b);
    const at = prices.length > 0 ? ` по ${prices.map(formatRub).join(' и ')}` : '';
    return `${name} ${qtyWithUnit(totalQty(own), unit)}${at}`;
  });
}

/** What the record says by now of what was noted as different. */
export function sayingNow(
  db: Database,
  {entity, id}: RecordName,
  differs: readonly Difference[],
): WireRecord['data'] {
  const whole = wholeOf(db, entity as Entity, id);
  if (whole.length === 0) return {};
  // Only some of the lines were noted, and by their words.
  const noted = differs.flatMap(([field, ...sides]): [string, string][] => {
    if (!(field in LISTS)) return [];
    const list = field as ListName;
    const words = inWords(db, whole, list, LISTS[list].cards(db));
    const isNow = (text: string) => words.filter(one => text.includes(one)).join(', ') === text;
    const now = (sides as string[]).find(isNow);
    return now ? [[field, now]] : [];
  });
  return {...told(db, whole), ...Object.fromEntries(noted)};
}

function differencesOf(here: WireRecord['data'], there: WireRecord['data']): Difference[] {
  // What several lines say is told by their names.
  const isSaid = (field: string) => here[field] !== undefined && there[field] !== undefined;
  return Object.keys(there)
    .filter(field => isSaid(field) && here[field] !== there[field] && !APART.includes(field))
    .map(field => [field, here[field], there[field]]);
}

/** The lines of which the two say something else. */
function listedOtherwise(db: Database, here: Whole, there: Whole): Difference[] {
  return (Object.keys(LISTS) as ListName[]).flatMap((list): Difference[] => {
    const most = Math.max(...[here, there].map(whole => linesIn(whole, list).length));
    // What the record's one line says is told with it.
    if (most === 0 || (most === 1 && list !== 'used')) return [];
    const cards = LISTS[list].cards(db);
    const [own, other] = [inWords(db, here, list, cards), inWords(db, there, list, cards)];
    const isOther = (_: string, i: number) => own[i] !== other[i];
    const [ours, theirs] = [own, other].map(words => words.filter(isOther).join(', '));
    return ours ? [[list, ours, theirs]] : [];
  });
}

/** Between what two devices have made of a record; none is a deletion. */
function between(db: Database, own: Whole | undefined, other: Whole | undefined): Difference[] {
  if (!own || !other) return [['deleted', !own, !other]];
  return [...differencesOf(told(db, own), told(db, other)), ...listedOtherwise(db, own, other)];
}

export function overruledDifferences(
  db: Database,
  entity: Entity,
  {own, stands}: Overruled,
): Difference[] {
  const here = own && wholeOf(db, entity, own.id, own.deleted_at);
  return between(db, here, stands === undefined ? undefined : wholeOf(db, entity, stands));
}

/** What an earlier pull has brought of it before it was cut short. */
const takenIn = (db: Database, entity: Entity, goneAt: string): Whole[] =>
  live(versionsSince(db, KINDS[entity]!, goneAt)).map(id => wholeOf(db, entity, id));

export class Agreement {
  /** What the pull brings, by entity and id, and by entity and time of making. */
  private readonly records = new Map<string, RemoteRecord>();
  private readonly made = new Map<string, RemoteRecord[]>();
  private hasDeletions: boolean | null = null;

  needsSurvey(db: Database): boolean {
    return (this.hasDeletions ??=
      db.all(sql`
        SELECT 1 FROM _team_dirty WHERE json_valid(body) AND body ->> '$.deleted' LIMIT 1`).length >
      0);
  }

  survey(db: Database, {entity, records}: Slice): void {
    if (!this.needsSurvey(db) || (!KINDS[entity] && !PARENTS[entity])) return;
    for (const record of records) {
      this.records.set(`${entity} ${record.id}`, record);
      const moment = `${entity} ${record.data.created_at as string}`;
      this.made.set(moment, [...(this.made.get(moment) ?? []), record]);
    }
  }

  /** Of a record that waits, and that the other device has deleted, too. */
  isReached(db: Database, {record, here}: Arrival): boolean {
    if (!record.deleted || !here?.deleted) return false;
    const kind = KINDS[record.entity];
    // What belongs to another record goes with it.
    if (!kind || isPart(record)) return true;
    const versions = versionsSince(db, kind, here.updated_at);
    if (live(versions).length < versions.length) return false;
    const [ours, theirs] = [
      this.ofPhone(db, record.entity, versions),
      this.ofServer(db, record),
    ].map(side => side?.map(sayingOf).sort().join());
    return ours !== undefined && ours === theirs;
  }

  /** Between what waits here to be sent and what another device has sent. */
  differences(db: Database, {record, here}: Arrival): Difference[] {
    if (!record.deleted) {
      if (here?.deleted) return [['deleted', true, false]];
      return differencesOf(waitingState(db, record)?.data ?? {}, record.data);
    }
    const kind = KINDS[record.entity];
    if (!here?.deleted) return kind ? [] : [['deleted', false, true]];
    if (!kind) return [];
    const ours = this.ofPhone(db, record.entity, versionsSince(db, kind, here.updated_at));
    const theirs = this.ofServer(db, record);
    if (!ours || !theirs) return [];
    return between(db, ours[0], theirs[0]);
  }

  /** Null where the phone has sent one already. */
  private ofPhone(db: Database, entity: Entity, versions: readonly Version[]): Whole[] | null {
    const ids = live(versions);
    const waiting = waitingRecords(db, entity, ids).map(({record}) => record);
    if (waiting.length < ids.length) return null;
    const parts = PARTS[entity];
    if (!parts) return waiting.map(record => [record]);
    const {link, tables} = parts;
    return waiting.map(record => [
      record,
      ...tables.flatMap(line => {
        const ids = db.values<[string]>(sql`
          SELECT id FROM ${sql.identifier(line)}
          WHERE ${sql.identifier(link)} = ${record.id} AND deleted_at IS NULL`);
        return waitingRecords(db, line, ids.flat()).map(found => found.record);
      }),
    ]);
  }

  /** Null where the other device has gone on with one. */
  private ofServer(db: Database, {entity, updated_at}: RemoteRecord): Whole[] | null {
    const parts = PARTS[entity];
    const made = (parts?.tables ?? [entity])
      .flatMap(one => this.made.get(`${one} ${updated_at}`) ?? [])
      .filter(record => isPart(record) === Boolean(parts));
    if (made.some(({deleted}) => deleted)) return null;
    const taken = takenIn(db, entity, updated_at);
    if (!parts) return [...taken, ...made.map(record => [record])];
    const wholes = new Map(taken.map(whole => [whole[0]!.id, whole]));
    for (const [id, own] of groupBy(made, ({data}) => data[parts.link] as string)) {
      const whole = this.records.get(`${entity} ${id}`);
      wholes.set(id, [...(whole ? [whole] : (wholes.get(id) ?? [])), ...own]);
    }
    return [...wholes.values()];
  }
}
