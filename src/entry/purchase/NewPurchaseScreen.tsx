/*
 * Opens the purchase form on what `readPurchase` finds for the route's params, or tells that the
 * record is gone when there is no form to show.
 */
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import type {PurchaseParams} from './purchase-record';
import {PurchaseForm} from './PurchaseForm';
import {readPurchase} from './read-purchase';

export function NewPurchaseScreen(params: PurchaseParams) {
  const db = useWorkspaceDb();
  const form = useFollowedForm(readPurchase(db, params));
  const {jobId, spentId, note, amount, toChange} = params;
  // A note «труба» with amount 500 gives «труба» - 500 ₽; an amount without a note isn't shown.
  const words = note && [`«${note}»`, amount && `${amount} ₽`].filter(Boolean).join(' - ');
  return form ? (
    <PurchaseForm form={form} jobId={jobId} spentId={spentId} words={words} toChange={toChange} />
  ) : (
    <EmptyScreen title="Закупка недоступна" hint="Запись уже удалена." />
  );
}
