/*
 * Shows a receipt that the assistant proposes and books it when the user saves. `ProposedForm`
 * gets the id and draws `Proposal` with the handoff, which is opened as a receipt and edited in
 * `ReceiptForm`. The entry then goes through `receiptInput` and `bookOnce` to posting, and `close`
 * follows.
 */
import {useMemo} from 'react';
import type {ProposalProps} from '#/assistant/handoffs/ProposedForm';
import {ProposedForm} from '#/assistant/handoffs/ProposedForm';
import {seedDeps} from '#/db/app-db';
import {useBookOnce} from '#/entry/purchase/useBookOnce';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {attempt} from '#/ui/errors/show-error';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {openProposedReceipt} from './open-receipt';
import type {ReceiptEntry} from './post-receipt';
import {postProposedReceipt, receiptInput} from './post-receipt';
import {ReceiptForm} from './ReceiptForm';

/** The purchase that the assistant proposes. */
export function ProposedReceipt({id}: {id: string}) {
  return <ProposedForm id={id} kind="receipt" form={Proposal} done="Приход уже проведён" />;
}

function Proposal({handoff, close}: ProposalProps<'receipt'>) {
  const db = useWorkspaceDb();
  // Remains one object as long as the handoff does.
  const opened = useMemo(() => openProposedReceipt(handoff), [handoff]);
  const save = useSave(
    (input: PurchaseInput) => postProposedReceipt(db, handoff, input, seedDeps),
    close,
  );
  const bookOnce = useBookOnce();
  const askAndSave = (entry: ReceiptEntry) =>
    attempt(() => {
      // The source is fixed as "voice" and no document total is passed, unlike with a job.
      const input = receiptInput(entry, 'voice');
      bookOnce(input, save);
    });
  return (
    <ReceiptForm
      opened={opened}
      onSave={askAndSave}
      afterSave={<Button title="Назад в чат" kind="secondary" onPress={() => leave('/')} />}
    />
  );
}
