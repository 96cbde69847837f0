import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {descendants} from '#/ledger/trash/versions';

/** A deletion, an edit or a return from the trash. */
interface Act {
  /** Books in which one thing follows the other. */
  by: string;
  came: string[];
}

interface Row {
  table: string;
  isLive: boolean;
}

type Rows = ReadonlyMap<string, Row>;

/** By id, of what is entered by itself; a move stands also while a correction leaves it nothing to carry. */
export function recordsIn(db: Database): Rows {
  const rows = db.values<[string, string, number]>(sql`
    SELECT id, 'purchases', deleted_at IS NULL FROM purchases
    UNION ALL SELECT id, 'outputs', deleted_at IS NULL FROM outputs
    UNION ALL SELECT id, 'writeoffs', deleted_at IS NULL FROM writeoffs WHERE output_id IS NULL
    UNION ALL SELECT id, 'cash_ops', deleted_at IS NULL FROM cash_ops WHERE purchase_id IS NULL
    UNION ALL SELECT id, 'stock_moves', deleted_at IS NULL OR asked_qty IS NOT NULL FROM stock_moves`);
  return new Map(rows.map(([id, table, isLive]) => [id, {table, isLive: isLive === 1}]));
}

/** A correction, or what two devices have taken together, has left them nothing to carry. */
function emptiedMoves(db: Database): string[] {
  return db
    .values<[string]>(
      sql`SELECT id FROM stock_moves WHERE deleted_at IS NOT NULL AND (asked_qty IS NOT NULL OR qty = 0)`,
    )
    .flat();
}

/** Who has entered, corrected and deleted what, on whichever device. */
export class EnteredRecords {
  private readonly sources = new Map<string, string>();
  private readonly acts = new Map<string, Act[]>();
  private readonly entered = new Set<string>();
  /**
   * Moves that a correction has once left with nothing to carry, which only the device that did so can bring
   * back, and what was corrected or deleted elsewhere just when the space was lost.
   */
  private readonly fleeting = new Set<string>();

  track(by: string, db: Database, work: () => void): void {
    const before = recordsIn(db);
    work();
    const after = recordsIn(db);
    const came = [...after].filter(([id, {isLive}]) => isLive && !before.get(id)?.isLive);
    const idsIn = (table: string) => came.flatMap(([id, row]) => (row.table === table ? id : []));
    for (const [id] of came) this.entered.add(id);
    for (const id of emptiedMoves(db)) this.fleeting.add(id);
    for (const [id, {table, isLive}] of before) {
      if (isLive && !after.get(id)?.isLive) this.note(id, {by, came: idsIn(table)});
    }
    const restored = db.values<[string, string]>(sql`
      SELECT record_id, restored_id FROM trash WHERE restored_id IS NOT NULL`);
    for (const [source, id] of restored) {
      if (came.some(([newId]) => newId === id)) this.note(source, {by, came: [id]});
    }
  }

  private note(id: string, act: Act): void {
    this.acts.set(id, [...(this.acts.get(id) ?? []), act]);
    for (const next of act.came) this.sources.set(next, id);
  }

  /** Of what was done elsewhere and never told, nobody knows. */
  forgetAllBut(...books: Rows[]): void {
    for (const id of this.entered) if (!books.some(rows => rows.has(id))) this.entered.delete(id);
    for (const id of this.acts.keys()) {
      if (books.some(rows => rows.get(id)?.isLive === false)) continue;
      this.acts.delete(id);
      this.fleeting.add(id);
    }
  }

  /** What is missing, there twice, or back although it was deleted. */
  faults(devices: readonly Database[]): string[] {
    const books = devices.map(recordsIn);
    const stands = (id: string): boolean => books.some(rows => rows.get(id)?.isLive);
    const goesOn = (id: string): boolean => stands(id) || this.actsOn(id).some(isKept);
    const isKept = ({came}: Act) => came.some(goesOn);
    const isDisputed = (id: string | undefined): boolean =>
      id !== undefined &&
      (new Set(this.actsOn(id).map(({by}) => by)).size > 1 || isDisputed(this.sources.get(id)));
    const emptied = new Set(devices.flatMap(emptiedMoves));
    // A sync gives work the price that another device has raised.
    const isFollowed = (id: string) =>
      devices
        .flatMap(db => descendants(db, 'output', [id]))
        .some(version => !version.deleted_at || this.actsOn(version.id).length > 0);
    const lost = [...this.entered].filter(
      id =>
        this.actsOn(id).length === 0 &&
        !stands(id) &&
        !emptied.has(id) &&
        !isFollowed(id) &&
        !this.fleeting.has(id) &&
        !isDisputed(this.sources.get(id)),
    );
    const touched = [...this.acts.keys()];
    // What came back from the trash twice, as after a restored copy, did so under one id.
    const versionsOf = (id: string) =>
      new Set(
        this.actsOn(id)
          .filter(isKept)
          .map(({came}) => came.join()),
      );
    const doubled = touched.filter(id => versionsOf(id).size > 1);
    return [
      ...lost.map(id => `${id} is lost`),
      ...doubled.map(id => `${id} stands in two versions`),
      ...touched.filter(id => stands(id) && !emptied.has(id)).map(id => `${id} is back`),
    ];
  }

  private actsOn(id: string): Act[] {
    return this.acts.get(id) ?? [];
  }
}
