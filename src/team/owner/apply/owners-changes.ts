import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {materials, materialUses, outputItems, outputs, writeoffs} from '#/db/schema/ledger';
import type {MaterialQty} from '#/domain';
import {isPlaceLive} from '#/ledger/objects/place-to-store';
import {
  asSaved,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import type {Output} from '#/ledger/output/outputs';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {descendants} from '#/ledger/trash/versions';
import {uuid5} from '#/sync/name-ids';

/**
 * Work that was corrected and accepted anew keeps what the owner had changed in it before: its object, room and day,
 * its prices, the works that he had added, and which material it took. What the correction itself has changed stands.
 * Part of the caller's transaction, once the journal knows of the work.
 */
export function changeAgain(
  tx: Database,
  outputId: string,
  undone: readonly string[],
  clock: Pick<ServiceDeps, 'now'>,
): void {
  const accepted = tx.select().from(outputs).where(isOneOf(outputs.id, undone)).all();
  // Each acceptance has begun with what the one before it had come to.
  const ids = undone.filter(id => accepted.some(output => output.id === id)).slice(-1);
  const versions = descendants(tx, 'output', ids, id => id === outputId);
  const record = getOutputForEdit(tx, outputId);
  if (versions.length < 2 || !record) return;
  const sent = readVersion(tx, versions[0]!.id);
  const last = readVersion(tx, versions.at(-1)!.id);

  const {output} = record;
  const again = <Key extends 'object_id' | 'work_date' | 'note'>(key: Key) =>
    output[key] === sent.output[key] ? last.output[key] : output[key];
  const object_id = isPlaceLive(tx, last.output.object_id) ? again('object_id') : output.object_id;
  const place = {object_id, work_date: again('work_date'), note: again('note')};
  const saved = asSaved(record);
  const typeOf = typesOf(tx, saved.items);
  const isThere = object_id === last.output.object_id;
  const items = saved.items.map(line => {
    const [before, own] = [sent, last].map(({works}) => works.get(typeOf(line))?.price);
    return {...line, price: (isThere && own !== before ? own : null) ?? line.price};
  });
  const types = saved.items.map(typeOf);
  const besides = [...last.works].flatMap(([type, line]) =>
    isThere && !sent.works.has(type) && !types.includes(type) ? line : [],
  );
  const isIn = (lines: readonly MaterialQty[], id: string) =>
    lines.some(({material_id}) => material_id === id);
  const left = saved.writeoffs.filter(
    ({material_id: id}) => isIn(last.used, id) || !isIn(sent.used, id),
  );
  const added = [...last.used, ...toolsBeside(tx, last.output, undone)].filter(
    ({material_id: id}) =>
      !isIn(sent.used, id) &&
      !isIn(saved.writeoffs, id) &&
      hasLive(tx, materials, eq(materials.id, id)),
  );
  const isAsSent =
    added.length + besides.length === 0 &&
    left.length === saved.writeoffs.length &&
    items.every(({price}, index) => price === saved.items[index]!.price) &&
    Object.entries(place).every(([key, value]) => output[key as keyof typeof place] === value);
  if (isAsSent) return;
  const moves = object_id === output.object_id ? [] : planOutputMove(tx, items, object_id);
  const input = {
    ...{...saved, ...place},
    items: [...items, ...besides],
    writeoffs: [...left, ...added],
    allow_removed_work_ids: [...items, ...besides].map(line => line.object_work_id),
  };
  const next = separateMoments({...clock, ...idsAfter(outputId)});
  next();
  updateOutput(tx, outputId, input, next(), moves);
}

/** The same on each of the owner's devices, which may all enter the request. */
function idsAfter(outputId: string): Pick<ServiceDeps, 'newId' | 'newSideId'> {
  let [rows, besides] = [0, 0];
  return {
    newId: () => uuid5(outputId, `changed:${rows++}`),
    newSideId: () => uuid5(outputId, `beside:${besides++}`),
  };
}

/** Uses go along with the work from version to version, so that only their ids tell which the crew had sent. */
function toolsBeside(
  tx: Database,
  {id, object_id}: Output,
  sent: readonly string[],
): MaterialQty[] {
  const isOfWork = and(eq(materialUses.object_id, object_id), eq(materialUses.output_id, id));
  const uses = tx.select().from(materialUses).where(isOfWork).all();
  return uses.flatMap(use => (sent.includes(use.id) ? [] : {material_id: use.material_id, qty: 1}));
}

/** One that has gone, too. */
function readVersion(tx: Database, id: string) {
  const output = tx.select().from(outputs).where(eq(outputs.id, id)).get()!;
  const items = tx.select().from(outputItems).where(eq(outputItems.output_id, id)).all();
  const used = tx.select().from(writeoffs).where(eq(writeoffs.output_id, id)).all();
  const typeOf = typesOf(tx, items);
  return {
    output,
    works: new Map(
      items.map(line => {
        const {object_work_id, qty, price} = line;
        return [typeOf(line), {object_work_id, qty, price}];
      }),
    ),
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
