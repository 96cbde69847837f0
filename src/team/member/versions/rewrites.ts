/*
 * Rewrites an existing output, purchase or write-off to match the owner's corrected version. Each
 * rewrite reads the current record, fills what the version leaves out from it, refuses a version
 * with no usable content by throwing a DomainError, and hands the result to the ledger's update
 * function, whose new id it returns. The caller supplies the transaction, so a throw part-way is
 * meant to undo the whole step. Outputs need the most work, as their lines, proposed works and
 * material each follow their own rule.
 */
import {eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasLive} from '#/db/has-rows';
import {objectWorks, outputItems} from '#/db/schema/ledger';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {brigadeLink} from '#/ledger/crews/links';
import {proposedWorkIds} from '#/ledger/crews/proposals';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import {getOutputForEdit, takenMaterial, updateOutput} from '#/ledger/output/output-edits';
import type {OutputLine, OutputMaterial} from '#/ledger/output/outputs';
import {getWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {MemberRequest} from '#/server/formats/team/requests';
import {materialsOfOutput} from '#/team/member/drafts/record-body';
import {usesTheSame} from '#/team/member/drafts/request-lines';
import {ownersLines} from '#/team/member/mirror/owners-lines';
import {boughtItems, usedMaterial, writtenOff} from './entered-anew';

/** A request as the owner has corrected it. */
export type OwnerVersion = Pick<
  MemberRequest,
  'status' | 'owner_rev' | 'owner_edited_at' | 'date' | 'note' | 'lines' | 'materials' | 'proposals'
>;

type Line = OwnerVersion['lines'][number];

const UNKNOWN_WORK = 'В версии заказчика работа, которой нет в прайсе объекта - обновите объекты';

export function rewriteOutput(
  tx: Database,
  id: string,
  {date, note, lines, materials, proposals = []}: OwnerVersion,
  deps: ServiceDeps,
): string {
  const current = getOutputForEdit(tx, id);
  if (!current) throw new DomainError('Выработка удалена');
  const {output, photos} = current;
  const recorded = new Set(current.items.map(item => item.object_work_id));
  // An open proposal is kept only if the record still holds that work. Accepted ones are expected
  // among the lines, and refused ones drop out.
  const stillProposed = proposals.filter(({id, status}) => status === 'open' && recorded.has(id));
  const items = [
    ...ownersWorks(tx, output.object_id, lines),
    ...stillProposed.map(({id, qty}) => ({object_work_id: id, qty})),
  ];
  // Checked after both sources are joined, so a version with no lines but one open proposal is
  // still valid.
  if (items.length === 0) throw new DomainError('В версии заказчика нет работ');

  // Null or undefined keeps the recorded value, while an empty note is passed on and clears the
  // old one; hence ?? and not ||.
  const rewritten = {
    object_id: output.object_id,
    work_date: date ?? output.work_date,
    note: note ?? output.note,
    items,
    writeoffs: ownersMaterial(tx, current, materials, deps),
    photo_uris: photos,
    allow_removed_work_ids: items.map(item => item.object_work_id),
  };
  const newId = updateOutput(tx, id, rewritten, deps);
  // Has to follow the update: before it, the old items would still count as a use, and an accepted
  // work that the new version dropped would stay on.
  retireDecided(tx, output.object_id, proposals, deps.now());
  return newId;
}

/**
 * What the owner's version says was used. Nothing is worked out here: he may go by other norms, and
 * both books have to tell the same.
 */
function ownersMaterial(
  tx: Database,
  current: OutputForEdit,
  materials: OwnerVersion['materials'],
  deps: ServiceDeps,
): OutputMaterial[] {
  const {output, tools} = current;
  const space = brigadeLink(tx, output.object_id)?.space;
  // A version without a materials list says nothing about material, so the record's own stays. An
  // empty list is different: it passes this check as a statement that nothing was used.
  if (!space || !materials || usesTheSame(materialsOfOutput(tx, output.id, space), materials)) {
    return takenMaterial(current);
  }
  // The version's materials replace the write-offs, but the tools are carried over from the
  // record; the empty writeoffs list keeps the old material from being added a second time.
  return [...usedMaterial(tx, space, materials, deps), ...takenMaterial({writeoffs: [], tools})];
}

function ownersWorks(tx: Database, objectId: string, lines: readonly Line[]): OutputLine[] {
  const lineOf = ownersLines(tx, objectId);
  return lines.map(line => {
    const object_work_id = lineOf(line);
    // Refusing here, instead of skipping the line, keeps the member's total from silently
    // differing from the owner's.
    if (!object_work_id) throw new DomainError(UNKNOWN_WORK);
    return {object_work_id, qty: Number(line.qty)};
  });
}

/**
 * Forms offer no proposed work that the owner has refused. One that he has taken into his price list
 * comes from there as an ordinary one, and goes with its last use.
 */
export function retireDecided(
  tx: Database,
  objectId: string,
  proposals: NonNullable<OwnerVersion['proposals']>,
  now: string,
): void {
  const own = proposedWorkIds(tx, objectId);
  for (const {id, status} of proposals) {
    // Works that did not start as proposals in this object are never touched. A refused one is
    // retired even if another output uses it; an accepted one stays while any use is left.
    if (!own.has(id) || status === 'open' || (status === 'accepted' && isUsed(tx, id))) continue;
    changeRow(tx, objectWorks, id, {deleted_at: now, updated_at: now});
  }
}

function isUsed(tx: Database, objectWorkId: string): boolean {
  return hasLive(tx, outputItems, eq(outputItems.object_work_id, objectWorkId));
}

export function rewritePurchase(
  tx: Database,
  id: string,
  {date, note, lines}: OwnerVersion,
  deps: ServiceDeps,
): string {
  const current = getPurchaseForEdit(tx, id);
  if (!current) throw new DomainError('Закупка удалена');
  if (lines.length === 0) throw new DomainError('В версии заказчика нет позиций');
  const {purchase, items} = current;
  // Old items are matched to lines by position, to settle namesakes and fill in a missing price.
  // The version's note holds the supplier.
  const rewritten = {
    doc_date: date ?? purchase.doc_date,
    supplier: note ?? purchase.supplier,
    items: boughtItems(tx, lines, deps, items),
  };
  return updatePurchase(tx, id, rewritten, deps);
}

export function rewriteWriteoff(
  tx: Database,
  id: string,
  {lines}: OwnerVersion,
  deps: ServiceDeps,
): string {
  const {material_id, object_id} = getWriteoff(tx, id);
  const qty = writtenOff(lines);
  // The negated form also refuses NaN, which qty <= 0 would let through.
  if (!(qty > 0)) throw new DomainError('В версии заказчика нет количества');
  return updateWriteoff(tx, id, {material_id, object_id, qty}, deps);
}
