/*
 * Builds the proposals that mend the books: a merge of two materials or two works, or the fix of
 * an audit finding. Ids are looked up in the present lists, and a failed check throws an error
 * whose text says what is wrong or where to get a proper id. An audit proposal can be built again
 * later by the same function, which lets applyProposal compare the two.
 */
import {auditFindings} from '#/assistant/audit/audit-data';
import {shortFindingId} from '#/assistant/tools/figures';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {AuditFinding} from '#/domain';
import {unitsAgree} from '#/domain';
import type {WorkType} from '#/ledger/prices/work-types';
import {listWorkTypes} from '#/ledger/prices/work-types';
import type {Material} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import type {ToolArgs} from '#/server/formats/assistant';
import type {AssistantProposal, MergedRecord} from './proposal';

function namedMaterial(db: Database, materialId: string): Material {
  const material = listMaterials(db).find(({id}) => id === materialId);
  if (!material) throw new DomainError(`Материала ${materialId} нет — возьмите id из get_stock`);
  return material;
}

function namedWork(db: Database, workTypeId: string): WorkType {
  const work = listWorkTypes(db).find(({id}) => id === workTypeId);
  if (!work) throw new DomainError(`Работы ${workTypeId} нет — возьмите id из get_price`);
  return work;
}

/**
 * Units must agree because a quantity or price in one unit means nothing in the other.
 */
function mergedPair(keep: MergedRecord, drop: MergedRecord) {
  if (!unitsAgree(keep.unit, drop.unit)) {
    throw new DomainError(
      `Разные единицы: «${keep.name}» — ${keep.unit}, «${drop.name}» — ${drop.unit}. Объединять нельзя.`,
    );
  }
  const record = ({id, name, unit, default_price}: MergedRecord) => {
    // Copies only these fields, so the rest of the record stays out of the proposal. An undefined
    // default price is left out altogether, while a price of 0 is kept.
    return {id, name, unit, ...(default_price !== undefined && {default_price})};
  };
  return {keep: record(keep), drop: record(drop)};
}

/** Whether a crew holds either is asked when the merge is made. */
export function proposeMergeMaterials(
  db: Database,
  {keep_id, drop_id, reason}: ToolArgs<'propose_merge_materials'>,
  id: string,
): AssistantProposal<'merge_materials'> {
  const [keep, drop] = [namedMaterial(db, keep_id), namedMaterial(db, drop_id)];
  // Stands after the lookups, so an unknown id given twice is reported as unknown.
  if (keep_id === drop_id) throw new DomainError('Это один и тот же материал');
  const pair = mergedPair(keep, drop);
  if (keep.is_reusable !== drop.is_reusable) {
    throw new DomainError('Многоразовый инструмент и расходный материал не объединяются');
  }
  return {id, reason, kind: 'merge_materials', ...pair};
}

export function proposeMergeWorks(
  db: Database,
  {keep_id, drop_id, reason}: ToolArgs<'propose_merge_works'>,
  id: string,
): AssistantProposal<'merge_works'> {
  const [keep, drop] = [namedWork(db, keep_id), namedWork(db, drop_id)];
  if (keep_id === drop_id) throw new DomainError('Это один и тот же вид работ');
  return {id, reason, kind: 'merge_works', ...mergedPair(keep, drop)};
}

export function proposeAuditFix(
  db: Database,
  {finding_id}: ToolArgs<'propose_audit_fix'>,
  id: string,
): AssistantProposal<'audit_fix'> {
  // Accepts the full id or its short form; the first finding that fits is taken.
  const finding = auditFindings(db).find(
    found => found.id === finding_id || shortFindingId(found.id) === finding_id,
  );
  if (!finding) {
    throw new DomainError('Такой находки нет — запустите run_audit и возьмите finding_id оттуда');
  }
  const proposal = fixProposal(finding, id);
  if (!proposal) {
    throw new DomainError(
      'У этой находки нет автоматического исправления — объясните человеку, что сделать руками',
    );
  }
  return proposal;
}

/**
 * applyProposal compares the results of two calls as JSON text, which depends on the order of the
 * keys. A field that differed from call to call would make every fix look outdated.
 */
function fixProposal({id: findingId, title, detail, fix}: AuditFinding, id: string) {
  return fix
    ? {id, reason: detail, kind: 'audit_fix' as const, findingId, title, detail, fix}
    : null;
}

/** The same fix with the sums and names that it has by now; null once nothing is left to mend. */
export function fixAsOfNow(
  db: Database,
  {id, findingId}: AssistantProposal<'audit_fix'>,
): AssistantProposal<'audit_fix'> | null {
  // Looks up by the full id stored in the proposal. The proposal's own id is passed on too, so
  // that only a change in the finding can make the two differ.
  const finding = auditFindings(db).find(found => found.id === findingId);
  return finding ? fixProposal(finding, id) : null;
}
