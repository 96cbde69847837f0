import {useMemo} from 'react';
import type {Handoff} from '#/assistant/handoffs/handoffs';
import type {CloseHandoff} from '#/assistant/handoffs/useHandoff';
import {useHandoff} from '#/assistant/handoffs/useHandoff';
import {seedDeps} from '#/db/app-db';
import {useBookOnce} from '#/entry/purchase/useBookOnce';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {attempt} from '#/ui/errors/show-error';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {openProposedReceipt} from './open-receipt';
import type {ReceiptEntry} from './post-receipt';
import {postProposedReceipt, receiptInput} from './post-receipt';
import {ReceiptForm} from './ReceiptForm';

/** The purchase that the assistant proposes. */
export function ProposedReceipt({id}: {id: string}) {
  const [handoff, close] = useHandoff(id, 'receipt');
  return handoff ? (
    <Proposal handoff={handoff} close={close} />
  ) : (
    <EmptyScreen
      title="Предложение устарело"
      hint="Приход уже проведён или приложение перезапускалось - попросите ассистента ещё раз."
    />
  );
}

function Proposal({handoff, close}: {handoff: Handoff<'receipt'>; close: CloseHandoff}) {
  const db = useWorkspaceDb();
  const opened = useMemo(() => openProposedReceipt(handoff), [handoff]);
  const save = useSave(
    (input: PurchaseInput) => postProposedReceipt(db, handoff, input, seedDeps),
    close,
  );
  const bookOnce = useBookOnce();
  const askAndSave = (entry: ReceiptEntry) =>
    attempt(() => {
      const input = receiptInput(entry, 'voice');
      bookOnce(input, () => save(input));
    });
  return (
    <ReceiptForm
      opened={opened}
      onSave={askAndSave}
      afterSave={<Button title="Назад в чат" kind="secondary" onPress={() => leave('/')} />}
    />
  );
}
