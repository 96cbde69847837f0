import type {Database} from '#/db/database';
import {liveTwinOf} from '#/ledger/prices/object-price-list';
import {idSince} from '#/ledger/successors';
import type {CommandKind, Payloads} from './payloads';

/** They mean what the page has shown: what that was joined with must not go in its place. */
const REMOVALS: readonly CommandKind[] = ['object_work_remove', 'work_type_delete'];

const NOW: Record<string, (tx: Database, id: string) => string> = {
  material_id: idSince,
  work_type_id: idSince,
  object_work_id: (tx, id) => liveTwinOf(tx, id) ?? id,
};

/** The payload as it reads since cards or price lines that it names were joined with others. */
export function afterJoins<Kind extends CommandKind>(
  tx: Database,
  kind: Kind,
  payload: Payloads[Kind],
): Payloads[Kind] {
  if (REMOVALS.includes(kind)) return payload;
  const json = JSON.stringify(payload, (field, value: unknown) =>
    typeof value === 'string' && Object.hasOwn(NOW, field) ? NOW[field]!(tx, value) : value,
  );
  return JSON.parse(json) as Payloads[Kind];
}
