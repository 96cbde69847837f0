import type {Database} from '#/db/database';
import {liveTwinOf} from '#/ledger/prices/object-price-list';
import {idNow} from '#/ledger/successors';
import type {CommandKind, Payloads} from './payloads';

/** They mean what the page has shown: what that was joined with must not go in its place. */
const REMOVALS: readonly CommandKind[] = ['object_work_remove', 'work_type_delete'];

/** The payload as it reads since cards or price lines that it names were joined with others. */
export function afterJoins<Kind extends CommandKind>(
  tx: Database,
  kind: Kind,
  payload: Payloads[Kind],
): Payloads[Kind] {
  if (REMOVALS.includes(kind)) return payload;
  const nowOf = (field: string, id: string) => {
    const now = idNow(tx, id);
    // What is remembered of joins ends with the app; the price list itself tells of its lines.
    return (field === 'object_work_id' && liveTwinOf(tx, now)) || now;
  };
  return JSON.parse(
    JSON.stringify(payload, (field, value: unknown) =>
      typeof value === 'string' ? nowOf(field, value) : value,
    ),
  ) as Payloads[Kind];
}
