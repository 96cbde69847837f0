import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {Money} from '#/domain';
import {liveTwinOf} from '#/ledger/prices/object-price-list';
import {idSince} from '#/ledger/successors';
import type {CommandKind, Payloads} from './payloads';
import {PRICES_CHANGED} from './seen';

/**
 * They mean what the page has shown: what that was joined with must not go in its place, nor take its
 * name, or its unit for a stock counted in another.
 */
const OF_CARD_SHOWN: readonly CommandKind[] = [
  'object_work_remove',
  'work_type_delete',
  'work_type_edit',
  'material_edit',
];

const NOW: Record<string, (tx: Database, id: string) => string> = {
  material_id: idSince,
  work_type_id: idSince,
  object_work_id: (tx, id) => liveTwinOf(tx, id) ?? id,
};

/** Of two works that were joined since, neither price is known to be the right one. */
function assertNoRivals(tx: Database, {items}: Payloads['price_import']): void {
  const priced = new Map<string, {work_type_id: string; price: Money}>();
  for (const line of items) {
    if (!('work_type_id' in line)) continue;
    const now = idSince(tx, line.work_type_id);
    const other = priced.get(now) ?? line;
    if (other.work_type_id !== line.work_type_id && other.price !== line.price) {
      throw new DomainError(PRICES_CHANGED);
    }
    priced.set(now, line);
  }
}

/** The payload as it reads since cards or price lines that it names were joined with others. */
export function afterJoins<Kind extends CommandKind>(
  tx: Database,
  kind: Kind,
  payload: Payloads[Kind],
): Payloads[Kind] {
  if (OF_CARD_SHOWN.includes(kind)) return payload;
  if (kind === 'price_import') assertNoRivals(tx, payload as Payloads['price_import']);
  const json = JSON.stringify(payload, (field, value: unknown) =>
    typeof value === 'string' && Object.hasOwn(NOW, field) ? NOW[field]!(tx, value) : value,
  );
  return JSON.parse(json) as Payloads[Kind];
}
