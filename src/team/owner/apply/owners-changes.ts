import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {
  materials,
  materialUses,
  outputItems,
  outputPhotos,
  outputs,
  writeoffs,
} from '#/db/schema/ledger';
import type {MaterialQty} from '#/domain';
import {isPlaceLive} from '#/ledger/objects/place-to-store';
import {
  asSaved,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {TrashKind} from '#/ledger/trash/trash';
import {descendants} from '#/ledger/trash/versions';
import {uuid5} from '#/sync/name-ids';

/**
 * The rule for all that is accepted anew: what the crew has changed since stands, the rest is as the owner had it. By
 * lines, what he had taken out or replaced stays out.
 */
function linesAgain<Line>(
  keyOf: (line: Line) => string,
  [sent, last, now]: readonly [sent: readonly Line[], last: readonly Line[], now: readonly Line[]],
): Line[] {
  const keys = new Set([...now, ...last].map(keyOf));
  return [...keys].flatMap(key => {
    const [before, own, present] = [sent, last, now].map(lines =>
      lines.filter(line => keyOf(line) === key),
    ) as [Line[], Line[], Line[]];
    const isOut = before.length > 0 && own.length === 0;
    return isOut || isSame(present, before) ? own : present;
  });
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/**
 * Work that was undone and is accepted anew keeps what the owner had changed in it. Its volumes are those that he
 * accepts. Part of the caller's transaction, once the journal knows of the work.
 */
export function changeAgain(
  tx: Database,
  outputId: string,
  undone: readonly string[],
  clock: Pick<ServiceDeps, 'now'>,
): void {
  const accepted = tx.select().from(outputs).where(isOneOf(outputs.id, undone)).all();
  // Each acceptance has begun with what the one before it had come to.
  const first = undone.filter(id => accepted.some(output => output.id === id)).at(-1);
  const own = first && ownVersion(tx, 'output', first, id => id === outputId);
  const record = getOutputForEdit(tx, outputId);
  if (!own || !record) return;
  const [sent, last] = [first, own].map(id => readVersion(tx, id)) as [SentWork, SentWork];

  const {output} = record;
  const again = <Key extends 'object_id' | 'work_date' | 'note'>(key: Key) =>
    output[key] === sent.output[key] ? last.output[key] : output[key];
  const object_id = isPlaceLive(tx, last.output.object_id) ? again('object_id') : output.object_id;
  const saved = {...asSaved(record), note: output.note};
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
  // Uses go along with the work from version to version, so that only their ids tell which the crew had sent.
  const sentTools = [...sent.tools, ...last.tools].filter(({id}) => undone.includes(id));
  const used = [
    [...sent.used, ...sentTools.map(asUsed)],
    [...last.used, ...last.tools.map(asUsed)].filter(line => isCard(tx, line)),
    saved.writeoffs,
  ] as const;
  const next = {
    ...saved,
    ...{object_id, work_date: again('work_date'), note: again('note')},
    items: [...items, ...besides],
    writeoffs: linesAgain(line => line.material_id, used),
    photo_uris: linesAgain(uri => uri, [sent.photos, last.photos, saved.photo_uris]),
  };
  if (isSame(next, saved)) return;
  const moves = object_id === output.object_id ? [] : planOutputMove(tx, items, object_id);
  const input = {...next, allow_removed_work_ids: next.items.map(line => line.object_work_id)};
  const moments = separateMoments({...clock, ...idsAfter(outputId)});
  moments();
  updateOutput(tx, outputId, input, moments(), moves);
}

/** What the owner had made of an accepted record in the end, if he had changed it. Of one that he has split it is none. */
function ownVersion(
  tx: Database,
  kind: TrashKind,
  id: string,
  isOther: (id: string) => boolean,
): string | null {
  const [last, ...others] = descendants(tx, kind, [id], isOther).filter(
    version => descendants(tx, kind, [version.id], isOther).length === 1,
  );
  return last && last.id !== id && others.length === 0 ? last.id : null;
}

/** The same on each of the owner's devices, which may all enter the request. */
function idsAfter(outputId: string): Pick<ServiceDeps, 'newId' | 'newSideId'> {
  let [rows, besides] = [0, 0];
  return {
    newId: () => uuid5(outputId, `changed:${rows++}`),
    newSideId: () => uuid5(outputId, `beside:${besides++}`),
  };
}

const asUsed = ({material_id}: Pick<MaterialQty, 'material_id'>) => ({material_id, qty: 1});

const isCard = (tx: Database, {material_id}: MaterialQty) =>
  hasLive(tx, materials, eq(materials.id, material_id));

/** One that has gone, too. */
function readVersion(tx: Database, id: string) {
  const output = tx.select().from(outputs).where(eq(outputs.id, id)).get()!;
  const items = tx.select().from(outputItems).where(eq(outputItems.output_id, id)).all();
  const used = tx.select().from(writeoffs).where(eq(writeoffs.output_id, id)).all();
  const photos = tx.select().from(outputPhotos).where(eq(outputPhotos.output_id, id)).all();
  const isOfWork = and(
    eq(materialUses.object_id, output.object_id),
    eq(materialUses.output_id, id),
  );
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
    tools: tx.select().from(materialUses).where(isOfWork).all(),
    photos: photos.map(({uri}) => uri),
  };
}

type SentWork = ReturnType<typeof readVersion>;

/** Each object has a price line of its own for one work. */
function typesOf(tx: Database, items: readonly {object_work_id: string}[]) {
  const ids = items.map(line => line.object_work_id);
  const types = new Map(
    objectWorksByIds(tx, ids).map(line => [line.object_work_id, line.work_type_id]),
  );
  return ({object_work_id: id}: {object_work_id: string}) => types.get(id) ?? id;
}
