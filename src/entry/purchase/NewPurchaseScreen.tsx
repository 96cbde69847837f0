import {useState} from 'react';
import {toIsoDate} from '#/domain';
import {PurchaseForm} from '#/entry/purchase/PurchaseForm';
import type {PurchaseParams} from '#/entry/purchase/purchase-record';
import {openPurchase} from '#/entry/purchase/purchase-record';
import {EmptyScreen} from '#/ui/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace';

export function NewPurchaseScreen({shared, ...params}: PurchaseParams) {
  const db = useWorkspaceDb();
  const [opened] = useState(() => openPurchase(db, params, toIsoDate(new Date())));
  return opened ? (
    <PurchaseForm opened={opened} takesShared={shared === '1'} />
  ) : (
    <EmptyScreen title="Закупка недоступна" hint="Запись уже удалена." />
  );
}
