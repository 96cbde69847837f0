/*
 * Builds the request body for a record of the member's books: an output, a purchase or a
 * write-off. recordBody picks the reader for the entity, which queries the record and returns its
 * content, and then adds the parts common to all three. Anything that the owner could not be sent
 * in one request is refused with a DomainError that tells the member what to split or remove.
 */
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {writeoffDay} from '#/domain';
import type {BrigadeLink, CrewEntity} from '#/ledger/crews/links';
import {memberProposalsEnabled} from '#/ledger/crews/proposals';
import type {RequestKind} from '#/server/formats/team/requests';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {uuid5} from '#/sync/name-ids';
import type {DraftBody, DraftFile, DraftMaterial} from './draft-format';
import {
  draftFile,
  REQUEST_FILES_LIMIT,
  REQUEST_LINES_LIMIT,
  REQUEST_PROPOSALS_LIMIT,
} from './draft-format';
import {
  outputFiles,
  outputHead,
  outputMaterials,
  outputWorks,
  purchaseFiles,
  purchaseHead,
  purchaseLines,
  writeoffHead,
  writeoffMaterials,
} from './record-queries';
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

/**
 * What a reader hands back before it is a body: object, note and photos are still raw, and
 * recordBody trims or converts them. Customer and paid_by may be left out in favour of the
 * defaults there.
 */
type Content = Pick<DraftBody, 'date' | 'items' | 'materials' | 'proposals'> &
  Partial<Pick<DraftBody, 'customer' | 'paid_by'>> & {
    object: string;
    note?: string | null;
    photos?: readonly string[];
  };

type Reader = (db: Database, recordId: string, link: BrigadeLink, mayPropose: boolean) => Content;

/**
 * The kind is tied to the reader here, so a new CrewEntity does not compile until it has both.
 */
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
  mayPropose = memberProposalsEnabled(db),
): {kind: RequestKind; body: DraftBody} {
  const [kind, read] = READERS[entity];
  const {object, note, photos = [], ...content} = read(db, recordId, link, mayPropose);
  // The order of the spread matters: content may replace the defaults for customer and paid_by,
  // while the fields after it are set here for every kind. Long texts are cut to the schema's
  // limits rather than refused.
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
  // Only local files are sent, and the limit counts what is left after this filter.
  const kept = uris.filter(uri => uri.startsWith('file://'));
  assertAtMost(REQUEST_FILES_LIMIT, kept, TOO_MANY.files);
  // The file id is derived from the request id and the position, so building the body again for
  // the same request and photos gives the same ids. Another request id gives other file ids.
  return kept.map((uri, index) => draftFile(uri, uuid5(requestId, `file:${index}`)));
}

/** What an output has used, as the owner of `space` is told. */
export function materialsOfOutput(db: Database, id: string, space: string): DraftMaterial[] {
  return materialLines(outputMaterials(db).all({id, space}).flatMap(splitGiven));
}

function workContent(db: Database, id: string, {space}: BrigadeLink, mayPropose: boolean): Content {
  // The record must exist: a missing row is not handled here, and the same goes for the other
  // readers.
  const output = outputHead(db).get({id})!;
  const {items, proposals} = workLines(db, id, mayPropose);
  const used = materialsOfOutput(db, id, space);
  // Items and proposals share the limit of 30, and proposals have their own limit of 10 besides.
  // With 25 items and 6 proposals each list would fit alone, but the 31 lines together are
  // refused.
  assertAtMost(REQUEST_LINES_LIMIT, [...items, ...proposals], TOO_MANY.works);
  assertAtMost(REQUEST_PROPOSALS_LIMIT, proposals, TOO_MANY.proposals);
  assertAtMost(REQUEST_LINES_LIMIT, used, TOO_MANY.materials);
  const photos = outputFiles(db).all({id});
  // Empty lists are left out altogether instead of being stored as empty arrays.
  return {
    ...output,
    items,
    photos: photos.map(({uri}) => uri),
    ...(used.length > 0 && {materials: used}),
    ...(proposals.length > 0 && {proposals}),
  };
}

function workLines(db: Database, id: string, mayPropose: boolean) {
  const lines = outputWorks(db).all({id});
  // Lines are keyed by the owner's ref, or by the member's own work where there is none, and the
  // limits are checked on the result.
  const works = summed(lines, ({ref, work}) => ref ?? work);
  const proposed = works.filter(({ref}) => !ref);
  // A work without a ref can only go as a proposal. If proposing is not allowed the whole record
  // is refused, so that no line is dropped silently.
  if (proposed.length > 0 && !mayPropose) throw new DomainError(NOT_IN_PRICE_LIST);
  // Items take the ref, the quantity and a label for the phone; a price goes only with a proposal.
  return {
    items: works
      .filter(({ref}) => ref)
      .map(({ref, qty, name}) => ({ref, qty, label: name.slice(0, TEXT_MAX.label)})),
    proposals: proposed.map(({work, name, unit, qty, price}) =>
      proposalLine(work, name, unit, qty, price),
    ),
  };
}

function purchaseContent(db: Database, id: string): Content {
  const {photo, ...purchase} = purchaseHead(db).get({id})!;
  const lines = purchaseLines(db).all({id});
  assertAtMost(REQUEST_LINES_LIMIT, lines, TOO_MANY.items);
  const photos = purchaseFiles(db).all({id});
  // Purchase lines go without a ref, described by namedMaterial, and carry a price only when the
  // purchase is not for the customer. The photo on the purchase itself is a fallback for when it
  // has no file rows, so it is not sent beside them.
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

function writeoffContent(db: Database, id: string, {space}: BrigadeLink): Content {
  const writeoff = writeoffHead(db).get({id})!;
  const used = materialLines(writeoffMaterials(db).all({id, space}).flatMap(splitGiven));
  // A material that has a ref is marked as given by the owner, while any other is described by
  // name and unit. With no note or photos returned, recordBody stores an empty note and no files.
  return {
    object: writeoff.object,
    date: writeoffDay(writeoff),
    items: used.map(({ref, name, unit, qty}) =>
      ref ? {ref, given: true, qty, label: name} : {ref: null, name, unit, qty, label: name},
    ),
  };
}
