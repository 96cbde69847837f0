import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {brigadeMaterials} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {kopecks, roundQty} from '#/domain';
import type {PurchaseItem, PurchaseLine} from '#/ledger/buying/purchases';
import {enterPurchase} from '#/ledger/buying/purchases';
import type {BrigadeLink, CrewEntity} from '#/ledger/crews/links';
import type {OutputMaterial} from '#/ledger/output/outputs';
import {createOutput} from '#/ledger/output/outputs';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {MemberRequest} from '#/server/formats/team/requests';
import {idsUnder} from '#/sync/name-ids';
import {namedMaterial, summed} from '#/team/member/drafts/request-lines';
import {ownersLines} from '#/team/member/mirror/owners-lines';
import {addProposedLine, addRemovedLine} from '#/team/member/mirror/recorded-lines';

type Enter = (tx: Database, link: BrigadeLink, request: MemberRequest, deps: ServiceDeps) => string;

const ENTER: Record<CrewEntity, Enter> = {
  outputs: enterOutput,
  purchases: enterBought,
  writeoffs: enterWriteoff,
};

/** Enters what a request says as the record that it was sent for, under that record's id. */
export function enterAnew(
  tx: Database,
  link: BrigadeLink,
  entity: CrewEntity,
  recordId: string,
  request: MemberRequest,
  now: string,
): void {
  const others = idsUnder(recordId, 'part');
  let isEntered = false;
  function newId(): string {
    if (isEntered) return others();
    isEntered = true;
    return recordId;
  }
  const deps = {now: () => now, newId, newSideId: idsUnder(recordId, 'side'), byOwner: true};
  ENTER[entity](tx, link, request, deps);
}

function enterOutput(
  tx: Database,
  link: BrigadeLink,
  {status, date, note, lines, materials = [], proposals = []}: MemberRequest,
  deps: ServiceDeps,
): string {
  const {object_id} = link;
  const now = deps.now();
  const lineOf = ownersLines(tx, object_id);
  const worked = lines.map(line => ({
    object_work_id: lineOf(line) ?? addRemovedLine(tx, link, line, now),
    qty: Number(line.qty),
  }));
  // An accepted one stands among the lines; a refused one leaves the record, unless that was refused with it.
  const proposed = proposals.filter(
    one => one.status === 'open' || (status === 'rejected' && one.status === 'rejected'),
  );
  for (const work of proposed) addProposedLine(tx, object_id, work, now);
  const items = [...worked, ...proposed.map(({id, qty}) => ({object_work_id: id, qty}))];
  const output = {
    ...{object_id, work_date: date ?? '', items, note},
    writeoffs: usedMaterial(tx, link.space, materials, deps),
    allow_removed_work_ids: items.map(item => item.object_work_id),
  };
  return createOutput(tx, output, deps);
}

function enterBought(
  tx: Database,
  link: BrigadeLink,
  {date, note, lines}: MemberRequest,
  deps: ServiceDeps,
): string {
  const items = boughtItems(tx, lines, deps);
  const purchase = {object_id: link.object_id, doc_date: date ?? '', supplier: note, items};
  return enterPurchase(tx, purchase, deps);
}

/** What a request says was bought, on the member's own cards; its record has these items `before`. */
export function boughtItems(
  tx: Database,
  lines: MemberRequest['lines'],
  deps: ServiceDeps,
  before: readonly Pick<PurchaseItem, 'material_id' | 'price'>[] = [],
): PurchaseLine[] {
  const cards = cardsByName(tx, namedMaterial);
  return lines.map((line, position) => {
    const item = before[position];
    const card = nameOf(line);
    const namesakes = cards.named(card);
    const known = namesakes.find(id => id === item?.material_id) ?? namesakes[0];
    return {
      material_id: known ?? cards.add({...card, is_consumable: false}, deps),
      qty: Number(line.qty),
      price: kopecks(line.price ?? item?.price ?? 0),
    };
  });
}

/** What the owner handed over and the member's own part travel as two lines of one write-off. */
export const writtenOff = (lines: MemberRequest['lines']): Quantity =>
  roundQty(lines.reduce((sum, line) => sum + Number(line.qty), 0));

function enterWriteoff(
  tx: Database,
  link: BrigadeLink,
  {date, lines}: MemberRequest,
  deps: ServiceDeps,
): string {
  const qty = writtenOff(lines);
  const named = lines.find(({ref}) => ref) ?? lines[0] ?? {};
  const material_id = cardsOf(tx, link.space, deps)(named);
  const writeoff = {object_id: link.object_id, material_id, qty, for_date: date};
  return createManualWriteoff(tx, writeoff, deps);
}

/** What the lines of a request have used, on the member's own cards. */
export function usedMaterial(
  tx: Database,
  space: string,
  lines: NonNullable<MemberRequest['materials']>,
  deps: ServiceDeps,
): OutputMaterial[] {
  const cardOf = cardsOf(tx, space, deps);
  const used = lines.map(line => ({material_id: cardOf(line), qty: line.qty}));
  return summed<OutputMaterial>(used, ({material_id}) => material_id);
}

type Named = Partial<Pick<MemberRequest['lines'][number], 'ref' | 'name' | 'unit'>>;

const nameOf = ({name, unit}: Named) => namedMaterial({name: name ?? '', unit: unit ?? ''});

/** The card that a used line means: one that the owner has handed over, or the member's own of that name. */
function cardsOf(tx: Database, space: string, deps: ServiceDeps): (line: Named) => string {
  const given = tx.select().from(brigadeMaterials).where(eq(brigadeMaterials.space, space)).all();
  const own = cardsByName(tx, namedMaterial);
  return line => {
    const handed = line.ref && given.find(({remote_id}) => remote_id === line.ref);
    if (handed) return handed.material_id;
    const card = nameOf(line);
    // What was used beyond the owner's material counts as the member's, though it has no other card.
    const namesake = given.find(({name, unit}) => name === card.name && unit === card.unit);
    const known = own.named(card)[0] ?? namesake?.material_id;
    return known ?? own.add({...card, is_consumable: false}, deps);
  };
}
