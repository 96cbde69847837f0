import {useMemo, useState} from 'react';
import type {Handoff} from '#/assistant/handoffs/handoffs';
import {peekHandoff} from '#/assistant/handoffs/handoffs';
import {seedDeps} from '#/db/app-db';
import {updateBuyReminder} from '#/notify/buy-reminder';
import {syncEveningReminder} from '#/notify/evening-sync';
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
  const [handoff, setHandoff] = useState(() => peekHandoff(id, 'receipt'));
  return handoff ? (
    <Proposal handoff={handoff} onStale={() => setHandoff(null)} />
  ) : (
    <EmptyScreen
      title="Предложение устарело"
      hint="Приход уже проведён или приложение перезапускалось - попросите ассистента ещё раз."
    />
  );
}

function Proposal({handoff, onStale}: {handoff: Handoff<'receipt'>; onStale: () => void}) {
  const db = useWorkspaceDb();
  const opened = useMemo(() => openProposedReceipt(handoff), [handoff]);
  const save = useSave(
    (entry: ReceiptEntry) => {
      const isBooked = postProposedReceipt(db, handoff, receiptInput(entry, 'voice'), seedDeps);
      if (isBooked) {
        void syncEveningReminder();
        updateBuyReminder();
      }
      return isBooked;
    },
    isBooked => (isBooked ? leave('/') : onStale()),
  );
  return (
    <ReceiptForm
      opened={opened}
      onSave={save}
      afterSave={<Button title="Назад в чат" kind="secondary" onPress={() => leave('/')} />}
    />
  );
}
