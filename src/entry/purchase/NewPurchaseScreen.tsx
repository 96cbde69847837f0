import {useState} from 'react';
import {toIsoDate} from '#/domain';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {PurchaseParams} from './purchase-record';
import {openPurchase} from './purchase-record';
import {PurchaseForm} from './PurchaseForm';

export function NewPurchaseScreen(params: PurchaseParams) {
  const db = useWorkspaceDb();
  const [opened] = useState(() => openPurchase(db, params, toIsoDate(new Date())));
  return opened ? (
    <PurchaseForm opened={opened} jobId={params.jobId} />
  ) : (
    <EmptyScreen title="Закупка недоступна" hint="Запись уже удалена." />
  );
}
