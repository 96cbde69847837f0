import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {outputItems, outputs, writeoffs} from '#/db/schema/ledger';
import {
  asSaved,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {descendants} from '#/ledger/trash/versions';

/**
 * Work that was corrected and accepted anew keeps what the owner had changed in it before: its object, room and day,
 * its prices, and the material that he had added. What the correction itself has changed stands. Part of the caller's
 * transaction.
 */
export function changeAgain(
  tx: Database,
  outputId: string,
  undone: readonly string[],
  deps: ServiceDeps,
): void {
  const accepted = tx.select().from(outputs).where(isOneOf(outputs.id, undone)).all();
  const ids = accepted.map(({id}) => id);
  const versions = descendants(tx, 'output', ids, id => id === outputId).sort((a, b) =>
    a.deleted_at! < b.deleted_at! ? -1 : 1,
  );
  const [sent, ...changed] = versions.map(({id}) => readVersion(tx, id));
  const last = changed.at(-1);
  const record = getOutputForEdit(tx, outputId);
  if (!sent || !last || !record) return;

  const {output} = record;
  const again = <Key extends 'object_id' | 'work_date' | 'note'>(key: Key) =>
    output[key] === sent.output[key] ? last.output[key] : output[key];
  const saved = asSaved(record);
  const typeOf = typesOf(tx, saved.items);
  const items = saved.items.map(line => {
    const type = typeOf(line);
    const isSame = sent.prices.get(type) === line.price;
    return {...line, price: (isSame && last.prices.get(type)) || line.price};
  });
  const isKnown = (id: string) =>
    [...sent.used, ...saved.writeoffs].some(({material_id}) => material_id === id);
  const added = last.used.filter(({material_id}) => !isKnown(material_id));
  const place = {object_id: again('object_id'), work_date: again('work_date'), note: again('note')};
  const isAsSent =
    added.length === 0 &&
    items.every(({price}, index) => price === saved.items[index]!.price) &&
    Object.entries(place).every(([key, value]) => output[key as keyof typeof place] === value);
  if (isAsSent) return;
  const moves =
    place.object_id === output.object_id ? [] : planOutputMove(tx, items, place.object_id);
  const input = {...saved, ...place, items, writeoffs: [...saved.writeoffs, ...added]};
  const next = separateMoments(deps);
  next();
  updateOutput(tx, outputId, input, next(), moves);
}

/** One that has gone, too. */
function readVersion(tx: Database, id: string) {
  const [output] = tx
    .select()
    .from(outputs)
    .where(isOneOf(outputs.id, [id]))
    .all();
  const items = tx
    .select()
    .from(outputItems)
    .where(isOneOf(outputItems.output_id, [id]))
    .all();
  const used = tx
    .select()
    .from(writeoffs)
    .where(isOneOf(writeoffs.output_id, [id]))
    .all();
  const typeOf = typesOf(tx, items);
  return {
    output: output!,
    prices: new Map(items.map(line => [typeOf(line), line.price])),
    used: used.map(({material_id, qty}) => ({material_id, qty})),
  };
}

/** Each object has a price line of its own for one work. */
function typesOf(tx: Database, items: readonly {object_work_id: string}[]) {
  const ids = items.map(line => line.object_work_id);
  const types = new Map(
    objectWorksByIds(tx, ids).map(line => [line.object_work_id, line.work_type_id]),
  );
  return ({object_work_id: id}: {object_work_id: string}) => types.get(id) ?? id;
}
