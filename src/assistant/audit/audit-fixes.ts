/*
 * Carries out one fix that the audit proposed, by passing its fields to the function for its op.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {AuditFix} from '#/domain';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {takeAsRefund} from '#/ledger/money/refunds';
import {changePayment} from '#/reports/sending/price-for-all';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {mergeMaterials} from './merge-materials';
import {mergeWorkTypes} from './merge-works';

/** Only after the user has confirmed it. */
export function applyAuditFix(db: Database, fix: AuditFix, deps: ServiceDeps): void {
  // The op narrows the union, so each case sees just the fields of its own fix.
  switch (fix.op) {
    case 'merge_materials':
      return mergeMaterials(db, fix.keep, fix.drop, deps);
    case 'merge_work_types':
      return mergeWorkTypes(db, fix.keep, fix.drop, deps);
    case 'raise_object_price':
      return setObjectWorkPrice(db, fix.object_work_id, fix.price, deps);
    case 'recost_zero':
      recostZeroWriteoffs(db, fix.material_ids, deps);
      return;
    case 'take_as_refund':
      // takeAsRefund works on the handle that changePayment passes to the callback, not on db, so
      // that both act through the same one.
      return changePayment(db, fix.expense_id, tx => takeAsRefund(tx, fix.expense_id, deps), deps);
  }
}
