import type {SQL} from 'drizzle-orm';
import {and, asc, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {
  materials,
  objects,
  objectWorks,
  outputItems,
  outputPhotos,
  outputs,
  purchaseItems,
  purchasePhotos,
  purchases,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {brigadeMaterials, brigadeWorks, teamState} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {writeoffDay} from '#/domain';
import type {BrigadeLink, CrewEntity} from '#/ledger/crews/links';
import {memberProposalsEnabled} from '#/ledger/crews/proposals';
import type {RequestKind} from '#/server/formats/team/requests';
import {uuid5} from '#/team/name-ids';
import type {DraftBody, DraftFile, DraftMaterial} from './draft-format';
import {
  mimeOfFile,
  REQUEST_FILES_LIMIT,
  REQUEST_LINES_LIMIT,
  REQUEST_PROPOSALS_LIMIT,
  TEXT_MAX,
} from './draft-format';
import {materialLines, namedMaterial, proposalLine, splitGiven, summed} from './request-lines';

const NOT_IN_PRICE_LIST =
  'Работа не из прайса заказчика: предложить её пока нельзя - уберите строку или впишите в примечание';
const TOO_MANY = {
  works: `Заказчику уходит до ${REQUEST_LINES_LIMIT} работ в одной записи - разделите выработку`,
  proposals: `Предложить можно до ${REQUEST_PROPOSALS_LIMIT} работ в одной записи - разделите выработку`,
  materials: `Заказчику уходит до ${REQUEST_LINES_LIMIT} материалов в одной выработке - разделите её`,
  items: `Заказчику уходит до ${REQUEST_LINES_LIMIT} позиций в одной закупке - разделите её`,
  files: `Заказчику уходит до ${REQUEST_FILES_LIMIT} фото на запись`,
};

type Content = Pick<DraftBody, 'date' | 'items' | 'materials' | 'proposals'> &
  Partial<Pick<DraftBody, 'customer' | 'paid_by'>> & {
    object: string;
    note?: string | null;
    photos?: readonly string[];
  };

type Reader = (db: Database, recordId: string, link: BrigadeLink) => Content;

const READERS: Record<CrewEntity, [RequestKind, Reader]> = {
  outputs: ['work', workContent],
  purchases: ['purchase', purchaseContent],
  writeoffs: ['writeoff', writeoffContent],
};

/** A record of the member's books as the owner is to get it under this request id. */
export function recordBody(
  db: Database,
  entity: CrewEntity,
  recordId: string,
  link: BrigadeLink,
  requestId: string,
): {kind: RequestKind; body: DraftBody} {
  const [kind, read] = READERS[entity];
  const {object, note, photos = [], ...content} = read(db, recordId, link);
  const body: DraftBody = {
    customer: false,
    paid_by: 'owner',
    ...content,
    note: (note ?? '').slice(0, TEXT_MAX.note),
    files: filesOf(photos, requestId),
    object_name: object.slice(0, TEXT_MAX.name),
    space_name: link.space_name.slice(0, TEXT_MAX.name),
    attempted: false,
  };
  return {kind, body};
}

function assertAtMost(limit: number, lines: readonly unknown[], refusal: string): void {
  if (lines.length > limit) throw new DomainError(refusal);
}

function filesOf(uris: readonly string[], requestId: string): DraftFile[] {
  const kept = uris.filter(uri => uri.startsWith('file://'));
  assertAtMost(REQUEST_FILES_LIMIT, kept, TOO_MANY.files);
  return kept.map((uri, index) => ({
    uri,
    name: uri.split('/').at(-1) || `photo-${index + 1}.jpg`,
    mime: mimeOfFile(uri),
    file_id: uuid5(requestId, `file:${index}`),
    uploaded: false,
  }));
}

function workContent(db: Database, outputId: string, link: BrigadeLink): Content {
  const output = db
    .select({date: outputs.work_date, note: outputs.note, object: objects.name})
    .from(outputs)
    .innerJoin(objects, eq(objects.id, outputs.object_id))
    .where(eq(outputs.id, outputId))
    .get()!;
  const {items, proposals} = workLines(db, outputId);
  const used = writtenOff(db, link, eq(writeoffs.output_id, outputId));
  assertAtMost(REQUEST_LINES_LIMIT, [...items, ...proposals], TOO_MANY.works);
  assertAtMost(REQUEST_PROPOSALS_LIMIT, proposals, TOO_MANY.proposals);
  assertAtMost(REQUEST_LINES_LIMIT, used, TOO_MANY.materials);
  const photos = db
    .select({uri: outputPhotos.uri})
    .from(outputPhotos)
    .where(and(eq(outputPhotos.output_id, outputId), isNull(outputPhotos.deleted_at)))
    .orderBy(storageOrder(outputPhotos))
    .all();
  return {
    ...output,
    items,
    photos: photos.map(({uri}) => uri),
    ...(used.length > 0 && {materials: used}),
    ...(proposals.length > 0 && {proposals}),
  };
}

function workLines(db: Database, outputId: string) {
  const lines = db
    .select({
      work: outputItems.object_work_id,
      qty: outputItems.qty,
      ref: brigadeWorks.remote_id,
      price: objectWorks.price,
      name: workTypes.name,
      unit: workTypes.unit,
    })
    .from(outputItems)
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .leftJoin(brigadeWorks, eq(brigadeWorks.object_work_id, outputItems.object_work_id))
    .where(and(eq(outputItems.output_id, outputId), isNull(outputItems.deleted_at)))
    .orderBy(storageOrder(outputItems))
    .all();
  const works = summed(lines, ({ref, work}) => ref ?? work);
  const proposed = works.filter(({ref}) => !ref);
  if (proposed.length > 0 && !memberProposalsEnabled(db)) throw new DomainError(NOT_IN_PRICE_LIST);
  return {
    items: works
      .filter(({ref}) => ref)
      .map(({ref, qty, name}) => ({ref, qty, label: name.slice(0, TEXT_MAX.label)})),
    proposals: proposed.map(({work, name, unit, qty, price}) =>
      proposalLine(work, name, unit, qty, price),
    ),
  };
}

function purchaseContent(db: Database, purchaseId: string): Content {
  const {photo, ...purchase} = db
    .select({
      date: purchases.doc_date,
      note: purchases.supplier,
      customer: purchases.is_customer_supplied,
      photo: purchases.photo_uri,
      object: objects.name,
    })
    .from(purchases)
    .innerJoin(objects, eq(objects.id, purchases.object_id))
    .where(eq(purchases.id, purchaseId))
    .get()!;
  const {qty, price} = purchaseItems;
  const lines = db
    .select({name: materials.name, unit: materials.unit, qty, price})
    .from(purchaseItems)
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(and(eq(purchaseItems.purchase_id, purchaseId), isNull(purchaseItems.deleted_at)))
    .orderBy(storageOrder(purchaseItems))
    .all();
  assertAtMost(REQUEST_LINES_LIMIT, lines, TOO_MANY.items);
  const photos = db
    .select({uri: purchasePhotos.uri})
    .from(purchasePhotos)
    .where(and(eq(purchasePhotos.purchase_id, purchaseId), isNull(purchasePhotos.deleted_at)))
    .orderBy(asc(purchasePhotos.position), storageOrder(purchasePhotos))
    .all();
  return {
    ...purchase,
    paid_by: 'member',
    items: lines.map(line => ({
      ref: null,
      ...namedMaterial(line),
      qty: line.qty,
      ...(!purchase.customer && {price: line.price}),
    })),
    photos: photos.length === 0 && photo ? [photo] : photos.map(({uri}) => uri),
  };
}

function writeoffContent(db: Database, writeoffId: string, link: BrigadeLink): Content {
  const writeoff = db
    .select({for_date: writeoffs.for_date, created_at: writeoffs.created_at, object: objects.name})
    .from(writeoffs)
    .innerJoin(objects, eq(objects.id, writeoffs.object_id))
    .where(eq(writeoffs.id, writeoffId))
    .get()!;
  return {
    object: writeoff.object,
    date: writeoffDay(writeoff),
    items: writtenOff(db, link, eq(writeoffs.id, writeoffId)).map(({ref, name, unit, qty}) =>
      ref ? {ref, given: true, qty, label: name} : {ref: null, name, unit, qty, label: name},
    ),
  };
}

const handoversAreOn = sql`(select ${teamState.member_handovers} = 1 from ${teamState})`;

function writtenOff(db: Database, {space}: BrigadeLink, which: SQL): DraftMaterial[] {
  const handedOver = and(
    eq(brigadeMaterials.material_id, writeoffs.material_id),
    eq(brigadeMaterials.space, space),
    handoversAreOn,
  );
  const lines = db
    .select({
      name: materials.name,
      unit: materials.unit,
      qty: writeoffs.qty,
      customer_qty: writeoffs.customer_qty,
      ref: brigadeMaterials.remote_id,
    })
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .leftJoin(brigadeMaterials, handedOver)
    .where(and(which, isNull(writeoffs.deleted_at)))
    .orderBy(storageOrder(writeoffs))
    .all();
  return materialLines(lines.flatMap(splitGiven));
}
