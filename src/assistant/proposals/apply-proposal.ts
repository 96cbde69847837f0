import {applyAuditFix} from '#/assistant/audit/audit-fixes';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {applyBulk} from '#/assistant/prices/bulk-prices';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {listMaterials} from '#/ledger/stock/materials';
import {fixAsOfNow} from './mending-proposals';
import type {AssistantProposal, MergedRecord} from './proposal';

/** Makes the change that the user has confirmed; gives the default prices that it changed. */
export function applyProposal(
  db: Database,
  proposal: AssistantProposal,
  deps: ServiceDeps,
): PriceUpdate[] {
  switch (proposal.kind) {
    case 'merge_materials':
      assertStillNamed(listMaterials(db), proposal);
      mergeMaterials(db, proposal.keep.id, proposal.drop.id, deps);
      return [];
    case 'merge_works':
      assertStillNamed(listWorkTypes(db), proposal);
      mergeWorkTypes(db, proposal.keep.id, proposal.drop.id, deps);
      return [];
    case 'set_prices':
      return applyBulk(db, proposal.objectId, proposal.changes, deps);
    case 'audit_fix':
      assertStillFound(db, proposal);
      applyAuditFix(db, proposal.fix, deps);
      return [];
    default:
      throw new DomainError('Откройте «Проверить» и сохраните на экране');
  }
}

/** A merge can't be undone, and the user has agreed to it by these names. */
function assertStillNamed(
  records: readonly MergedRecord[],
  {keep, drop}: AssistantProposal<'merge_materials' | 'merge_works'>,
): void {
  for (const {id, name} of [keep, drop]) {
    const now = records.find(record => record.id === id)?.name ?? name;
    if (now !== name) {
      throw new DomainError(`«${name}» теперь «${now}» - спросите ассистента ещё раз`);
    }
  }
}

/** The user has agreed to what the card said, sums included, and the books may have moved on since. */
function assertStillFound(db: Database, proposal: AssistantProposal<'audit_fix'>): void {
  if (JSON.stringify(fixAsOfNow(db, proposal)) !== JSON.stringify(proposal)) {
    throw new DomainError('Находка уже исправлена или изменилась. Запустите проверку заново.');
  }
}
