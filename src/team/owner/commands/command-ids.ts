/*
 * Settles, before the transaction opens, which ids a command may use. Hashing is asynchronous and
 * the transaction's callback is not, so `applyAnew` awaits the ids first. `idBudget` gives the
 * count for ordinary rows, and `extraIds` the ids that handlers later look up by line.
 */
import type {Database} from '#/db/database';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {recordNow} from '#/ledger/trash/versions';
import type {Sha1} from '#/sync/name-ids';
import {uuidV5} from '#/sync/name-ids';
import {ID_BUDGET} from '#/team/owner/apply/id-budget';
import type {Novelty} from './handler';
import type {CommandKind, Payloads} from './payloads';

/**
 * Each number must cover all the ids the handler draws. Kinds left out get `ID_BUDGET`.
 */
const BUDGETS: {[Kind in CommandKind]?: (db: Database, payload: Payloads[Kind]) => number} = {
  purchase_create: (_, {items}) => 3 * items.length + 20,
  purchase_edit(db, {purchase_id, items}) {
    const old = getPurchaseForEdit(db, recordNow(db, 'purchase', purchase_id));
    // With 4 new lines, 5 old ones and 2 photos this gives 12 + 21 + 60 = 93.
    const carried = old ? old.photos.length + old.items.length : 0;
    return 3 * items.length + 3 * carried + 60;
  },
  output_edit(db, {output_id, items}) {
    const old = getOutputForEdit(db, output_id);
    const carried = old ? old.photos.length + 3 * old.writeoffs.length : 0;
    return items.length + carried + 60;
  },
  price_import: (_, {items}) => items.length + 10,
  object_create: db => listWorkTypes(db).length + 50,
};

/** How many ids the command may draw. A record's id depends on its index alone, not on this count. */
export function idBudget<Kind extends CommandKind>(
  db: Database,
  kind: Kind,
  payload: Payloads[Kind],
): number {
  return BUDGETS[kind]?.(db, payload) ?? ID_BUDGET;
}

export const extraName = (novelty: Novelty, index: number) => `${novelty}:${index}`;

/** The ids of the new materials and works of the payload's lines, by `extraName`. */
export async function extraIds(
  commandId: string,
  payload: Payloads[CommandKind],
  sha1: Sha1,
): Promise<Map<string, string>> {
  const lines: object[] = 'items' in payload ? payload.items : [];
  // The index counts every line, also those that add nothing new, because handlers look ids up by
  // that same position.
  const names = lines.flatMap((line, index) => {
    if ('new_material' in line) return extraName('material', index);
    return 'new_work_type' in line ? extraName('work_type', index) : [];
  });
  const named = async (name: string) => [name, await uuidV5(commandId, name, sha1)] as const;
  return new Map(await Promise.all(names.map(named)));
}
