import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {priceInstead} from '#/ledger/past/corrections';
import {ancestors, standing} from '#/ledger/trash/versions';
import type {Entity} from '#/server/formats/team-records';
import {readTeamState} from '#/sync/capture/state';
import {knownOf, untoldDeletions} from '#/sync/pass/versions';

type Side = 'here' | 'there';

const USES: readonly Entity[] = ['writeoffs', 'material_uses'];

interface Corrected {
  gone: string[];
  stands: string[];
}

/**
 * Each side prices what it uses by the purchases that it knows. Where the other one has corrected or deleted some
 * meanwhile, these uses get the prices of what stands now.
 */
export class CorrectedPrices {
  private readonly corrected: Record<Side, Corrected> = {
    here: {gone: [], stands: []},
    there: {gone: [], stands: []},
  };
  /** Write-offs and uses with the other side's price: summing the stock may have changed them here since. */
  private readonly received = new Set<string>();

  noteReceived(entity: Entity, ids: readonly string[]): void {
    if (USES.includes(entity)) for (const id of ids) this.received.add(id);
  }

  /** What the side has taken for bought, and what stands instead. */
  note(side: Side, gone: readonly string[], stands: readonly string[]): void {
    this.corrected[side].gone.push(...gone);
    this.corrected[side].stands.push(...stands);
  }

  /** Once stock is summed. `changed` are the purchases that the other side has changed, and whether they are gone. */
  settle(tx: Database, changed: ReadonlyMap<string, boolean>, deps: ServiceDeps): void {
    const goneThere = [...changed].flatMap(([id, isGone]) => (isGone ? id : []));
    const goneHere = untoldDeletions(tx, 'purchases').filter(id => !changed.has(id));
    this.note('here', goneThere, standing(tx, 'purchase', goneThere));
    this.note('there', goneHere, standing(tx, 'purchase', goneHere));
    for (const side of ['here', 'there'] as const) {
      const gone = [...new Set(this.corrected[side].gone)];
      const stands = [...new Set(this.corrected[side].stands)];
      if (gone.length === 0) continue;
      const known = [...gone, ...stands];
      const lacked = side === 'here' ? lackedHere(tx, known) : [];
      priceInstead(tx, {gone, stands}, [...this.usedOn(tx, side, known), ...lacked], deps);
    }
  }

  /** What was used of the bought material, as far as this side has said last what it cost. */
  private usedOn(tx: Database, side: Side, purchases: readonly string[]): string[] {
    const uses = tx.all<{entity: string; id: string}>(sql`
      SELECT entity, id FROM (
        SELECT 'writeoffs' AS entity, id, material_id FROM writeoffs WHERE deleted_at IS NULL
        UNION ALL SELECT 'material_uses', id, material_id FROM material_uses WHERE deleted_at IS NULL)
      WHERE material_id IN (
        SELECT material_id FROM purchase_items WHERE ${isOneOf(sql`purchase_id`, purchases)})`);
    const known = knownOf(tx, uses);
    return uses.flatMap(({id}, i) => {
      const {version, waits} = known[i]!;
      const isHere = (waits || version === 0) && !this.received.has(id);
      return (side === 'here') === isHere ? id : [];
    });
  }
}

/**
 * What one side has used while the other one had `bought` of it gets the price that both know now. A correction of
 * what stood here before has been followed by then.
 */
export function priceByNews(
  tx: Database,
  bought: readonly string[],
  used: readonly string[],
  deps: ServiceDeps,
): void {
  if (bought.length === 0 || used.length === 0) return;
  const ofUsed = tx.values<[string]>(sql`
    SELECT DISTINCT purchase_id FROM purchase_items
    WHERE ${isOneOf(sql`purchase_id`, bought)} AND deleted_at IS NULL AND material_id IN (
      SELECT material_id FROM writeoffs WHERE ${isOneOf(sql`id`, used)} AND deleted_at IS NULL)`);
  const earlier = ancestors(tx, 'purchase', ofUsed.flat());
  // What was corrected before it was sent comes with all its versions.
  const isNews = (olds: ReadonlySet<string>) => [...olds].every(old => bought.includes(old));
  const stands = [...earlier].flatMap(([id, olds]) => (isNews(olds) ? id : []));
  priceInstead(tx, {stands}, used, deps);
}

/**
 * What this device has used before any of these purchases was entered. Only it knows what its warehouse lacked then,
 * so no other one has priced that by them.
 */
export function lackedHere(tx: Database, purchases: readonly string[]): string[] {
  // Restored books don't know yet what is theirs.
  if (readTeamState(tx).restored) return [];
  return tx
    .values<[string]>(
      sql`WITH bought AS MATERIALIZED (
        SELECT material_id, min(coalesce(p.entered_at, p.created_at)) AS first
        FROM purchases p CROSS JOIN purchase_items i ON i.purchase_id = p.id
        WHERE ${isOneOf(sql`p.id`, purchases)} GROUP BY 1)
      SELECT id FROM bought CROSS JOIN writeoffs USING (material_id)
      WHERE NOT elsewhere AND deleted_at IS NULL AND coalesce(entered_at, created_at) < first`,
    )
    .flat();
}
