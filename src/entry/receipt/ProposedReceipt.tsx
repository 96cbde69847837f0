import {useMemo} from 'react';
import type {Handoff} from '#/assistant/handoffs/handoffs';
import type {CloseHandoff} from '#/assistant/handoffs/useHandoff';
import {useHandoff} from '#/assistant/handoffs/useHandoff';
import {seedDeps} from '#/db/app-db';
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
    (entry: ReceiptEntry) =>
      postProposedReceipt(db, handoff, receiptInput(entry, 'voice'), seedDeps),
    close,
  );
  return (
    <ReceiptForm
      opened={opened}
      onSave={save}
      afterSave={<Button title="Назад в чат" kind="secondary" onPress={() => leave('/')} />}
    />
  );
}
