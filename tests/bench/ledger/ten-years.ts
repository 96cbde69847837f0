/*
 * Fills an in-memory database with ten years of made-up books. The Contractor lays down works,
 * objects and price lists when constructed, and then plans dated records as closures without
 * running them. contractorsBooks filters the plan, sorts it by moment and runs it, because stock,
 * average prices and unreported work are running state that one record leaves for the next. The
 * materials and their places are written after that, when their figures are final, and the
 * finished tables are loaded in one transaction. Ids and random numbers come from shared counters,
 * so a change in the order of calls changes the data.
 */
import type {Database} from '#/db/database';
import {queryHandle} from '#/db/database';
import {migrateTo} from '#/db/migrate';
import type {SqlConnection, SqlValue} from '#/db/sql-connection';
import {groupBy, roundQty} from '#/domain';
import {memoryConnection} from '../../sqlite';

/**
 * TODAY has to stay the date part of NOW, and MONTH has to begin in the same month.
 */
export const NOW = '2026-03-31T15:00:00.000Z';
export const TODAY = '2026-03-31';
export const MONTH = {from: '2026-03-01', to: TODAY};

const OBJECTS = 200;
const WORKS = 120;
const WORKS_OF_OBJECT = 60;
const MATERIALS = 400;
/**
 * Over ten years this makes about 16 outputs a day, and the purchases below five or six.
 */
const OUTPUTS = 60_000;
const FREE_WRITEOFFS = 12_000;
const PURCHASES = 20_000;
const PURCHASE_LINES = 5;
const OTHER_CASH = 5000;
const REPORTS_OF_OBJECT = 6;
const PAYMENTS_OF_REPORT = 4;
/** Of the price list, and so the lines of a report. */
const WORKS_DONE = 20;
const RECOGNITION_JOBS = 20_000;
const DELETED_RECORDS = 6000;
const BUY_ITEMS = 5000;
const OPEN_BUY_ITEMS = 30;

/**
 * Date.UTC counts months from 0, so this is 1 April 2016, 06:00.
 */
const START = Date.UTC(2016, 3, 1, 6);
const SPAN = Date.parse(NOW) - START;
/**
 * One day as a share of the whole span, about 0.00027, so that it can be added to or taken from a
 * Moment.
 */
const DAY = 86_400_000 / SPAN;
/** An object takes half a year, and ten are worked on at a time. */
const OBJECT_SPAN = 0.05;
/** The oldest object that is still being worked on. */
const HOUSE = OBJECTS - 10;

/** From 0, ten years ago, to 1, now. */
type Moment = number;
type Row = Record<string, SqlValue>;

/**
 * The key null in places stands for the warehouse, the others are object ids. The qty is the sum
 * over the places, which holds as long as changes go through put. The price is the running average
 * that buy keeps.
 */
interface StockedMaterial {
  id: string;
  qty: number;
  price: number;
  places: Map<string | null, number>;
}

/**
 * Here work is a position in the object's price list, not an id.
 */
interface DoneWork {
  date: string;
  work: number;
  qty: number;
}

/**
 * The moment and the object are known before write runs, so records can be sorted or dropped
 * without touching any state.
 */
interface PlannedRecord {
  when: Moment;
  object: number;
  write(): void;
}

export interface Books {
  db: Database;
  connection: SqlConnection;
  house: string;
  /** Most used first. */
  materials: string[];
  cable: string;
}

/**
 * Calls make in order of the index, which matters where make takes an id or a random number.
 */
const times = <T>(count: number, make: (index: number) => T): T[] =>
  Array.from({length: count}, (_, i) => make(i));
const timestamp = (when: Moment) => new Date(START + when * SPAN).toISOString();
const dayOf = (when: Moment) => timestamp(when).slice(0, 10);
/**
 * Object 100 begins at 0.4975 and the last one, 199, at about 0.990, which leaves it some time
 * before now. The 0.995 also stands in spread, and the two must agree.
 */
const beginningOf = (object: number): Moment => (object / OBJECTS) * 0.995;

/** The same numbers every time. */
function numbersFrom(seed: number): () => number {
  // This is the mulberry32 generator. Math.imul and the bit operators keep the sums in 32 bits;
  // the final shift and division give a number from 0 up to, but not including, 1.
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Ten years of a busy contractor, written as plain rows with stock and prices that add up. */
class Contractor {
  /**
   * Initializers run from top to bottom, and add already needs tables and ids when the works are
   * made, so both must stay above works.
   */
  readonly tables = new Map<string, Row[]>();
  private readonly next = numbersFrom(2026);
  private ids = 0;

  private readonly works = times(WORKS, i =>
    this.add('work_types', 0, {name: `Работа ${i}`, unit: 'шт', default_price: 10_000 + i * 500}),
  );
  readonly objects = times(OBJECTS, i => {
    const status = i < HOUSE ? 'done' : 'active';
    return this.add('objects', beginningOf(i), {name: `Объект ${i}`, status});
  });
  /**
   * Holds the first 60 works in their own order, so one index means the same work here, in works
   * and in the name on a report line.
   */
  private readonly priceLists = this.objects.map((object_id, i) =>
    this.works.slice(0, WORKS_OF_OBJECT).map(work_type_id => {
      const line = {object_id, work_type_id, price: 15_000};
      return this.add('object_works', beginningOf(i), line);
    }),
  );
  /** By object: what was done since its last report. */
  private readonly unreported = this.objects.map((): DoneWork[] => []);
  /**
   * Just the ids are taken now, for other rows to point to. The rows themselves wait for
   * writeStock.
   */
  readonly materials = times(MATERIALS, (): StockedMaterial => {
    return {id: this.newId(), qty: 0, price: 10_000, places: new Map()};
  });

  private newId(): string {
    return `01900000-0000-7000-8000-${(++this.ids).toString(16).padStart(12, '0')}`;
  }

  /**
   * The values are spread last, so a row may bring its own id, as the materials do. What is
   * returned is still the fresh id.
   */
  private add(table: string, when: Moment, values: Row): string {
    const rows = this.tables.get(table) ?? [];
    this.tables.set(table, rows);
    const id = this.newId();
    rows.push({id, created_at: timestamp(when), updated_at: timestamp(when), ...values});
    return id;
  }

  private below(limit: number): number {
    return Math.floor(this.next() * limit);
  }

  /** A few materials are used all the time, most of them rarely. */
  private someMaterial(): StockedMaterial {
    // The power pushes draws towards the front: 0.5 gives 400 × 0.5 ** 3.3, or index 40, so about
    // half the draws fall on the first 41 materials. Index 0 alone gets about 16 in 100, which is
    // why it can serve as the cable without counting.
    return this.materials[Math.floor(MATERIALS * this.next() ** 3.3)]!;
  }

  /**
   * Takes a negative qty for what leaves. The place and the total change together.
   */
  private put(material: StockedMaterial, place: string | null, qty: number): void {
    material.places.set(place, roundQty((material.places.get(place) ?? 0) + qty));
    material.qty = roundQty(material.qty + qty);
  }

  private writeOff(when: Moment, object_id: string | null, output_id: string | null): void {
    const material = this.someMaterial();
    const qty = 1 + this.below(3);
    // The object's own stock goes first and the warehouse covers the rest: 3 needed with 2 on the
    // object takes 2 there and 1 from the warehouse. The warehouse is not checked and may fall
    // below zero.
    const onObject = object_id ? Math.max(0, material.places.get(object_id) ?? 0) : 0;
    const object_own_qty = Math.min(qty, onObject);
    this.put(material, object_id, -object_own_qty);
    this.put(material, null, object_own_qty - qty);
    // Uses the average price of this moment; later purchases leave the cost as it is.
    const cost = Math.round(qty * material.price);
    // A write-off made with an output has no day of its own, a free one does.
    const for_date = output_id ? null : dayOf(when);
    const used = {material_id: material.id, qty, cost, object_own_qty, for_date};
    this.add('writeoffs', when, {output_id, object_id, ...used});
  }

  private work(when: Moment, object: number, index: number): void {
    const object_id = this.objects[object]!;
    const items = times(3, () => {
      const qty = 1 + this.below(20);
      const work = this.below(WORKS_DONE);
      const object_work_id = this.priceLists[object]![work]!;
      // Kept until report collects it. The same work may come up twice in one output; report adds
      // such lines together.
      this.unreported[object]!.push({date: dayOf(when), work, qty});
      return {object_work_id, qty, price: 15_000, amount: qty * 15_000};
    });
    const total = items.reduce((sum, item) => sum + item.amount, 0);
    // Who types his work sees what the norms ask for.
    const seen = {source: 'manual', material_checked: 1};
    const output = {object_id, work_date: dayOf(when), total, ...seen};
    const output_id = this.add('outputs', when, output);
    for (const item of items) this.add('output_items', when, {output_id, ...item});
    // Every fifth output has one write-off and the others two, so 60 000 outputs make 108 000
    // write-offs.
    times(index % 5 === 0 ? 1 : 2, () => this.writeOff(when, object_id, output_id));
  }

  private buy(when: Moment, object_id: string | null): void {
    const lines = times(PURCHASE_LINES, () => {
      const material = this.someMaterial();
      return {material, qty: 2 + this.below(4), price: 8000 + this.below(4000)};
    });
    const total = lines.reduce((sum, {qty, price}) => sum + qty * price, 0);
    const document = {supplier: 'База', doc_date: dayOf(when), total, source: 'manual'};
    const purchase_id = this.add('purchases', when, {object_id, ...document});
    for (const {material, qty, price} of lines) {
      // Must be read before put adds the new goods. A warehouse below zero can make the total
      // negative, and that counts as nothing on hand, so the old price gets no negative weight.
      const onHand = Math.max(0, material.qty);
      // With 4 on hand at 10 000 and 4 bought at 9000 the average becomes 9500. The divisor is at
      // least 2, as that is the smallest qty bought.
      material.price = Math.round((onHand * material.price + qty * price) / (onHand + qty));
      this.put(material, object_id, qty);
      this.add('purchase_items', when, {purchase_id, material_id: material.id, qty, price});
    }
    this.pay(when, {kind: 'out', category: 'material', amount: total, object_id, purchase_id});
  }

  private pay(when: Moment, op: Row): void {
    // The null comes before the spread so that rows without a purchase still have the column,
    // while buy can put its own id there.
    this.add('cash_ops', when, {op_date: dayOf(when), purchase_id: null, ...op});
  }

  private report(object: number, from: Moment, to: Moment): void {
    // The period closes the day before the report is made, so work of the report's own day waits
    // for the next one.
    const period = {period_from: dayOf(from), period_to: dayOf(to - DAY)};
    const isReported = (done: DoneWork) => done.date <= period.period_to;
    const done = this.unreported[object]!.filter(isReported);
    // What was reported leaves the list, so no work is billed twice.
    this.unreported[object] = this.unreported[object]!.filter(later => !isReported(later));
    const lines = [...groupBy(done, ({work}) => work)].map(([work, same]) => {
      return {work, qty: same.reduce((sum, {qty}) => sum + qty, 0)};
    });
    const total = 15_000 * lines.reduce((sum, {qty}) => sum + qty, 0);
    const totals = {total_fact: total, total_billed: total, sent_at: timestamp(to)};
    const object_id = this.objects[object]!;
    const report_id = this.add('reports', to, {object_id, ...period, ...totals});
    for (const {work, qty} of lines) {
      const line = {kind: 'work', name: `Работа ${work}`, unit: 'шт'};
      const billed = {qty_fact: qty, qty_billed: qty, price_fact: 15_000, price_billed: 15_000};
      this.add('report_lines', to, {report_id, ...line, ...billed});
    }
    const amount = Math.round(total / PAYMENTS_OF_REPORT);
    const payment = {kind: 'in', category: 'customer_payment', object_id, amount};
    const apart = (to - from) / PAYMENTS_OF_REPORT;
    // The payments are spaced evenly, the last one falling on the report itself. They are written
    // together but dated apart, so cash rows are not in order of date.
    times(PAYMENTS_OF_REPORT, i => this.pay(from + (i + 1) * apart, payment));
  }

  /** What is left when an object is done goes back to the warehouse. */
  private clear(when: Moment, from_object_id: string): void {
    for (const material of this.materials) {
      // Looks at stock left on this object alone. The total of the material stays the same, as
      // what is taken from one place is put in the other.
      const qty = material.places.get(from_object_id) ?? 0;
      if (qty <= 0) continue;
      this.put(material, from_object_id, -qty);
      this.put(material, null, qty);
      const move = {material_id: material.id, from_object_id, qty, move_date: dayOf(when)};
      this.add('stock_moves', when, move);
    }
  }

  /** So many records, evenly over the years, each on one of the objects then in work. */
  private spread(
    count: number,
    write: (when: Moment, object: number, index: number) => void,
  ): PlannedRecord[] {
    return times(count, i => {
      const when = i / count;
      // Finds the last object begun by then: 0.5 gives object 100, and the draw below picks one
      // from 91 to 100. The limits hold it at 199 near the end and at 0 near the start.
      const newest = Math.min(OBJECTS - 1, Math.floor((when / 0.995) * OBJECTS));
      // Drawn while planning, before anything is filtered out, so a record falls on the same
      // object with or without the years before.
      const object = Math.max(0, newest - this.below(10));
      return {when, object, write: () => write(when, object, i)};
    });
  }

  records(): PlannedRecord[] {
    const on = (object: number) => this.objects[object]!;
    return [
      ...this.spread(OUTPUTS, (when, object, i) => this.work(when, object, i)),
      ...this.spread(FREE_WRITEOFFS, (when, object, i) =>
        this.writeOff(when, i % 4 === 0 ? null : on(object), null),
      ),
      ...this.spread(PURCHASES, (when, object, i) =>
        this.buy(when, i % 2 === 0 ? null : on(object)),
      ),
      ...this.spread(OTHER_CASH, (when, object) =>
        this.pay(when, {kind: 'out', category: 'fuel', amount: 300_000, object_id: on(object)}),
      ),
      ...this.spread(RECOGNITION_JOBS, when => {
        const result_json = JSON.stringify({transcript: 'розетка '.repeat(50)});
        const used = {status: 'done', result_json, deleted_at: timestamp(when)};
        this.add('llm_jobs', when, {kind: 'voice_output', ...used});
      }),
      ...this.spread(DELETED_RECORDS, (when, object) => {
        // The record_id is a new id that no output row has.
        const record = {record_id: this.newId(), record_date: dayOf(when), object_id: on(object)};
        this.add('trash', when, {kind: 'output', label: 'Выработка', ...record});
      }),
      ...this.spread(BUY_ITEMS, (when, object, i) => {
        // The last 30 of the 5000 stay open, and those are also the newest.
        const done_at = i < BUY_ITEMS - OPEN_BUY_ITEMS ? timestamp(when) : null;
        this.add('buy_items', when, {name: `Покупка ${i}`, object_id: on(object), done_at});
      }),
      ...this.objects.flatMap((id, object) => this.closings(id, object)),
    ];
  }

  private closings(id: string, object: number): PlannedRecord[] {
    const beginning = beginningOf(object);
    // A sixth of the object's time, about 30 days.
    const month = OBJECT_SPAN / REPORTS_OF_OBJECT;
    const reports = times(REPORTS_OF_OBJECT, i => {
      const [from, when] = [beginning + i * month, beginning + (i + 1) * month];
      return {when, object, write: () => this.report(object, from, when)};
    });
    const end = beginning + OBJECT_SPAN;
    const clearing = {when: end, object, write: () => this.clear(end, id)};
    // Whatever would fall after now is left out: object 199 gets its first report but neither the
    // other five nor the clearing.
    return [...reports, clearing].filter(({when}) => when < 1);
  }

  /** The cards and the places, as the records leave them. */
  writeStock(): void {
    this.materials.forEach(({id, qty, price, places}, i) => {
      const stock = {stock_qty: qty, avg_price: price};
      // Brings the id that purchases, write-offs and moves already point to.
      this.add('materials', 0, {id, name: `Материал ${i}`, unit: 'м', ...stock});
      for (const [object_id, own_qty] of places) {
        this.add('material_stock', 1, {material_id: id, object_id, own_qty});
      }
    });
    for (const work_type_id of this.works) {
      // Both norms of a work ask for the two most used materials, which makes 240 rows for 120
      // works.
      for (const {id: material_id} of this.materials.slice(0, 2)) {
        this.add('consumption_norms', 0, {work_type_id, material_id, qty_per_unit: 0.5});
      }
    }
  }
}

/**
 * Without the years before, only the last month is there and all of the house, so that what a screen
 * shows of either is of the same size.
 */
export function contractorsBooks({yearsBefore}: {yearsBefore: boolean}): Books {
  const contractor = new Contractor();
  // The first of the month as a Moment, about 0.992.
  const lastMonth = (Date.parse(MONTH.from) - START) / SPAN;
  contractor
    .records()
    .filter(({when, object}) => yearsBefore || when >= lastMonth || object === HOUSE)
    .sort((a, b) => a.when - b.when)
    .forEach(record => record.write());
  contractor.writeStock();
  const materials = contractor.materials.map(({id}) => id);
  const house = contractor.objects[HOUSE]!;
  return {...databaseOf(contractor.tables), house, materials, cable: materials[0]!};
}

/**
 * Rows for one insert. They travel as a single JSON parameter, so the number of columns does not
 * count against SQLite's limit on parameters.
 */
const CHUNK = 2000;

function databaseOf(tables: ReadonlyMap<string, Row[]>): Pick<Books, 'db' | 'connection'> {
  const connection = memoryConnection();
  const db = queryHandle(connection);
  migrateTo(db);
  connection.execSync('PRAGMA foreign_keys = OFF; BEGIN');
  for (const [table, rows] of tables) {
    // The first row decides the columns for the whole table, so each row of a table must have the
    // same keys; one missing from the first row would be dropped silently.
    const columns = Object.keys(rows[0] ?? {});
    const values = columns.map(column => `value ->> '${column}'`).join(', ');
    const insert = `INSERT INTO ${table} (${columns.join(', ')}) SELECT ${values} FROM json_each(?)`;
    for (let i = 0; i < rows.length; i += CHUNK) {
      connection.getAllSync(insert, [JSON.stringify(rows.slice(i, i + CHUNK))]);
    }
  }
  // What both devices may have entered takes a search.
  connection.execSync(`UPDATE _team_state SET other_device = 1, other_device_until = '${NOW}'`);
  connection.execSync('COMMIT; PRAGMA foreign_keys = ON');
  // Turning the keys back on does not check rows already stored, so they are checked here, and one
  // orphan is enough to stop.
  const [orphan] = connection.getAllSync('PRAGMA foreign_key_check');
  if (orphan) throw new Error(`A row without its parent: ${JSON.stringify(orphan)}`);
  return {db, connection};
}
