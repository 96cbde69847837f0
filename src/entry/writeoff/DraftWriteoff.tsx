/*
 * Opens a proposed write-off as an editable form. ProposedForm takes the draft's id and renders
 * FollowedDraft with the handoff, which readProposed turns into form fields.
 */
import {bookHandoff} from '#/assistant/handoffs/handoffs';
import type {ProposalProps} from '#/assistant/handoffs/ProposedForm';
import {ProposedForm} from '#/assistant/handoffs/ProposedForm';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {readProposed} from './open-writeoff';
import {WriteoffsForm} from './WriteoffsForm';

/** The write-offs that the assistant proposes, to be checked and booked together. */
export function DraftWriteoff({draft}: {draft: string}) {
  return (
    <ProposedForm id={draft} kind="writeoff" form={FollowedDraft} done="Списание уже сделано" />
  );
}

function FollowedDraft({handoff, close}: ProposalProps<'writeoff'>) {
  const db = useWorkspaceDb();
  // May yield no form, and then nothing is drawn. Saving goes through bookHandoff, which gets the
  // form's own booking as a callback.
  const form = useFollowedForm(readProposed(db, handoff));
  return (
    form && <WriteoffsForm form={form} save={book => bookHandoff(handoff, book)} close={close} />
  );
}
