import {and, asc, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {
  materials,
  materialUses,
  outputItems,
  outputPhotos,
  outputs,
  purchaseItems,
  purchasePhotos,
  purchases,
  writeoffs,
} from '#/db/schema/ledger';
import type {MaterialQty} from '#/domain';
import {writeoffDay} from '#/domain';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import type {Purchase} from '#/ledger/buying/purchases';
import type {RecordRef} from '#/ledger/crews/origins';
import {isPlaceLive} from '#/ledger/objects/place-to-store';
import {usedForVolumes} from '#/ledger/output/corrected-material';
import {
  asSaved,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {qtyByMaterial} from '#/ledger/output/outputs';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {TrashKind} from '#/ledger/trash/trash';
import {descendants} from '#/ledger/trash/versions';
import {uuid5} from '#/sync/name-ids';
import {followed} from '#/ui/forms/follow';
import {findRecords} from './id-budget';

/** A record as the crew had sent it, as the owner had it when that was undone, and as the crew sends it now. */
type Versions<Version> = readonly [sent: Version, last: Version, now: Version];

const each = <From, To>(
  [sent, last, now]: Versions<From>,
  read: (of: From) => To,
): Versions<To> => [read(sent), read(last), read(now)];

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/**
 * The rule for all that is accepted anew: what the crew has changed since stands, the rest is as the owner had it. Only
 * by how much the crew is paid he accepts anew.
 */
function fieldsAgain<Fields extends {object_id: string | null}>(
  tx: Database,
  [sent, last, now]: Versions<Fields>,
): Fields {
  const fields = followed(sent, now, last);
  // In a warehouse each of his devices would have it.
  const hasPlace = fields.object_id !== null && isPlaceLive(tx, fields.object_id);
  return hasPlace ? fields : {...fields, object_id: now.object_id};
}

/** The same of each material; what he had taken out or replaced stays out. */
function usedAgain(versions: Versions<readonly MaterialQty[]>): MaterialQty[] {
  const [, last, now] = versions;
  return [...new Set([...now, ...last].map(line => line.material_id))].flatMap(id => {
    const [before, own, present] = each(versions, lines =>
      lines.filter(line => line.material_id === id),
    );
    const isOut = before.length > 0 && own.length === 0;
    return isOut || isSame(present, before) ? own : present;
  });
}

interface Change {
  versions: Versions<string>;
  /** The ids that undone acceptances have used. */
  undone: readonly string[];
}

type Changing = [kind: TrashKind, change: (tx: Database, of: Change, deps: ServiceDeps) => void];

const CHANGES: Readonly<Record<string, Changing>> = {
  outputs: ['output', changeWork],
  purchases: ['purchase', changePurchase],
  writeoffs: ['writeoff', changeWriteoff],
};

/**
 * What was undone and is accepted anew keeps what the owner had changed in it. Part of the caller's transaction, once
 * the journal knows of the records.
 */
export function changeAgain(
  tx: Database,
  records: readonly RecordRef[],
  undone: readonly string[],
  clock: Pick<ServiceDeps, 'now'>,
): void {
  if (undone.length === 0) return;
  const isNew = (id: string) => records.some(record => record.id === id);
  const isWork = records.some(({entity}) => entity === 'outputs');
  const moments = separateMoments({...clock, newId: () => ''});
  moments();
  for (const {entity, id} of records) {
    const [kind, change] = CHANGES[entity] ?? [];
    if (!kind || !change || (isWork && entity !== 'outputs')) continue;
    const sent = lastAccepted(tx, {entity, id}, undone);
    const [last, ...others] = sent ? lastVersions(tx, kind, sent, isNew) : [];
    // What he has split is no one record.
    if (!sent || !last || last === sent || others.length > 0) continue;
    change(tx, {versions: [sent, last, id], undone}, {...moments(), ...idsAfter(id)});
  }
}

/** Each acceptance has begun with what the one before it had come to. Of write-offs there may be several. */
function lastAccepted(
  tx: Database,
  {entity, id}: RecordRef,
  undone: readonly string[],
): string | undefined {
  const materialOf = (one: string) => findRow(tx, writeoffs, one)?.material_id;
  return findRecords(tx, undone)
    .filter(one => one.entity === entity && materialOf(one.id) === materialOf(id))
    .sort((a, b) => undone.indexOf(a.id) - undone.indexOf(b.id))
    .at(-1)?.id;
}

/** What the owner had made of an accepted record in the end. */
function lastVersions(
  tx: Database,
  kind: TrashKind,
  id: string,
  isNew: (id: string) => boolean,
): string[] {
  const heirsOf = (version: string) => descendants(tx, kind, [version], isNew);
  return heirsOf(id).flatMap(version => (heirsOf(version.id).length === 1 ? version.id : []));
}

/** The purchase whose place one takes that is accepted anew. */
export function purchaseBefore(
  tx: Database,
  id: string,
  undone: readonly string[],
): Purchase | undefined {
  const sent = lastAccepted(tx, {entity: 'purchases', id}, undone);
  const [last] = sent ? lastVersions(tx, 'purchase', sent, () => false) : [];
  return last ? findRow(tx, purchases, last) : undefined;
}

/** The same on each of the owner's devices, which may all enter the request. */
function idsAfter(recordId: string): Pick<ServiceDeps, 'newId' | 'newSideId'> {
  let [rows, besides] = [0, 0];
  return {
    newId: () => uuid5(recordId, `changed:${rows++}`),
    newSideId: () => uuid5(recordId, `beside:${besides++}`),
  };
}

const isCard = (tx: Database, {material_id}: Pick<MaterialQty, 'material_id'>) =>
  hasLive(tx, materials, eq(materials.id, material_id));

function changeWriteoff(tx: Database, {versions}: Change, deps: ServiceDeps): void {
  const read = each(versions, id => {
    const row = findRow(tx, writeoffs, id)!;
    const {material_id, qty, object_id} = row;
    return {material_id, qty, object_id, for_date: writeoffDay(row)};
  });
  const next = fieldsAgain(tx, read);
  if (!isSame(next, read[2]) && isCard(tx, next)) updateWriteoff(tx, versions[2], next, deps);
}

function readPurchase(tx: Database, id: string) {
  const purchase = findRow(tx, purchases, id)!;
  const {object_id, doc_date, supplier, is_customer_supplied, no_document} = purchase;
  const items = tx.select().from(purchaseItems).where(eq(purchaseItems.purchase_id, id)).all();
  const photos = tx
    .select()
    .from(purchasePhotos)
    .where(eq(purchasePhotos.purchase_id, id))
    .orderBy(asc(purchasePhotos.position))
    .all();
  return {
    fields: {object_id, doc_date, supplier, is_customer_supplied, no_document},
    items: items.map(({material_id, qty, price}) => ({material_id, qty, price})),
    photos: photos.map(({uri}) => uri),
  };
}

function changePurchase(tx: Database, {versions}: Change, deps: ServiceDeps): void {
  const read = each(versions, id => readPurchase(tx, id));
  const [sent, last, now] = read;
  // The crew is paid by its lines, so that they are as he accepts them; it may not have said what they cost.
  const priceOf = (material: string) =>
    last.items.find(
      own =>
        own.material_id === material &&
        sent.items.some(({material_id, qty}) => material_id === material && qty === own.qty),
    )?.price ?? 0;
  const saved = {...now.fields, items: now.items, photo_uris: now.photos};
  const next = {
    ...fieldsAgain(
      tx,
      each(read, ({fields}) => fields),
    ),
    items: now.items.map(line => ({...line, price: line.price || priceOf(line.material_id)})),
    photo_uris: followed(sent.photos, last.photos, now.photos),
  };
  if (!isSame(next, saved)) updatePurchase(tx, versions[2], next, deps);
}

function changeWork(tx: Database, {versions, undone}: Change, deps: ServiceDeps): void {
  const record = getOutputForEdit(tx, versions[2])!;
  const read = each(versions, id => readWork(tx, id));
  const [sent, last, now] = read;
  const fields = fieldsAgain(
    tx,
    each(read, work => work.fields),
  );
  const {object_id} = fields;
  const saved = {...asSaved(record), note: now.fields.note};
  // Uses go along with the work from version to version, so that only their ids tell which the crew had sent.
  const sentTools = [...sent.tools, ...last.tools].filter(({id}) => undone.includes(id));
  // What he had added by a norm follows the volume that the crew has corrected.
  const isAsSent = (line: MaterialQty) => sent.used.some(before => isSame(before, line));
  const own = qtyByMaterial(last.used.filter(line => !isAsSent(line)));
  const ownNow = usedForVolumes(tx, own, [...last.works.values()], saved.items);
  const lastUsed = [
    ...last.used.filter(isAsSent),
    ...Array.from(ownNow, ([material_id, qty]) => ({material_id, qty})),
  ];
  const used = [
    [...sent.used, ...sentTools.map(asUsed)],
    [...lastUsed, ...last.tools.map(asUsed)].filter(line => isCard(tx, line)),
    saved.writeoffs,
  ] as const;
  const next = {
    ...saved,
    ...fields,
    // Elsewhere the work has other prices.
    items: object_id === last.fields.object_id ? worksAgain(tx, saved.items, read) : saved.items,
    writeoffs: usedAgain(used),
    photo_uris: followed(sent.photos, last.photos, saved.photo_uris),
  };
  if (isSame(next, saved)) return;
  const moves = object_id === now.fields.object_id ? [] : planOutputMove(tx, next.items, object_id);
  const input = {...next, allow_removed_work_ids: next.items.map(line => line.object_work_id)};
  updateOutput(tx, versions[2], input, deps, moves);
}

type PricedLine = ReturnType<typeof asSaved>['items'][number];

/** The crew's works as he accepts them now, at the prices that he had given them, and those that he had added. */
function worksAgain(
  tx: Database,
  now: readonly PricedLine[],
  [{works: sent}, {works: last}]: Versions<Pick<ReturnType<typeof readWork>, 'works'>>,
): PricedLine[] {
  const typeOf = typesOf(tx, now);
  const types = now.map(typeOf);
  const priced = now.map((line, i) => {
    const [before, own] = [sent, last].map(works => works.get(types[i]!)?.price);
    return {...line, price: (own === before ? null : own) ?? line.price};
  });
  const added = [...last].filter(([type]) => !sent.has(type) && !types.includes(type));
  return [...priced, ...added.map(([, line]) => line)];
}

const asUsed = ({material_id}: Pick<MaterialQty, 'material_id'>) => ({material_id, qty: 1});

function readWork(tx: Database, id: string) {
  const {object_id, work_date, note} = findRow(tx, outputs, id)!;
  const items = tx.select().from(outputItems).where(eq(outputItems.output_id, id)).all();
  const used = tx.select().from(writeoffs).where(eq(writeoffs.output_id, id)).all();
  const photos = tx.select().from(outputPhotos).where(eq(outputPhotos.output_id, id)).all();
  const isOfWork = and(eq(materialUses.object_id, object_id), eq(materialUses.output_id, id));
  const typeOf = typesOf(tx, items);
  return {
    fields: {object_id, work_date, note},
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

/** Each object has a price line of its own for one work. */
function typesOf(tx: Database, items: readonly {object_work_id: string}[]) {
  const ids = items.map(line => line.object_work_id);
  const types = new Map(
    objectWorksByIds(tx, ids).map(line => [line.object_work_id, line.work_type_id]),
  );
  return ({object_work_id: id}: {object_work_id: string}) => types.get(id) ?? id;
}
