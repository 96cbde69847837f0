import type {Handoff} from '#/assistant/handoffs/handoffs';
import {bookHandoff} from '#/assistant/handoffs/handoffs';
import type {CloseHandoff} from '#/assistant/handoffs/useHandoff';
import {useHandoff} from '#/assistant/handoffs/useHandoff';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {readProposed} from './open-writeoff';
import {WriteoffsForm} from './WriteoffsForm';

/** The write-offs that the assistant proposes, to be checked and booked together. */
export function DraftWriteoff({draft}: {draft: string}) {
  const [handoff, close] = useHandoff(draft, 'writeoff');
  return handoff ? (
    <FollowedDraft handoff={handoff} close={close} />
  ) : (
    <EmptyScreen
      title="Предложение устарело"
      hint="Списание уже сделано или приложение перезапускалось - попросите ассистента ещё раз."
    />
  );
}

type DraftProps = {handoff: Handoff<'writeoff'>; close: CloseHandoff};

function FollowedDraft({handoff, close}: DraftProps) {
  const db = useWorkspaceDb();
  const form = useFollowedForm(readProposed(db, handoff));
  return (
    form && <WriteoffsForm form={form} save={book => bookHandoff(handoff, book)} close={close} />
  );
}
