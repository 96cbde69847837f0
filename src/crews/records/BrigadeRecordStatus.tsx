/*
 * Shows a crew member where a record stands with the owner and offers the step that fits.
 * useBrigadeRecordChip reads the state from the workspace database, BrigadeRecordStatus picks the
 * actions by the chip's key, and RecordStatus draws a state it is given without reading anything.
 * A request to undo an acceptance goes to the server first and is noted locally once it has been
 * answered.
 */
import {nowIso} from '#/db/app-db';
import {brigadeChip} from '#/ledger/crews/chips';
import type {CrewEntity} from '#/ledger/crews/links';
import {worksFor} from '#/ledger/crews/links';
import type {RecordChipState} from '#/ledger/crews/record-status';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {recordReport} from '#/ledger/crews/revisions';
import {memberBackgroundClient} from '#/server/clients';
import {requestMemberSync} from '#/team/hosts/team-sync';
import {noteUndoAsked} from '#/team/member/drafts/undo-asked';
import {seenOwnerReplace} from '#/team/member/versions/owner-versions';
import {refusalText} from '#/team/proposals/proposal';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {SoftChip} from '#/widgets/crews/SoftChip';
import {useRemarks} from '#/widgets/forms/useRemarks';
import {FromEarlierAccount} from './FromEarlierAccount';

/** What the state of a member's record is read from. */
export const RECORD_STATUS_TABLES = ['_team_drafts', 'brigade_reports', 'brigade_links'];

/** Null for a record that is for no owner. */
export function useBrigadeRecordChip(entity: CrewEntity, id: string | null | undefined) {
  const db = useWorkspaceDb();
  // The state, the chip and the right to ask are read in one query, so they describe the same
  // moment. The query depends on the entity and id and is run anew when these change.
  const [status] = useDbQuery(() => {
    const state = id ? brigadeRecordChipState(db, entity, id) : null;
    // Covers both a missing id and a record without a state; the component then draws nothing.
    if (!id || !state) return null;
    // Once the report that holds the record is accepted, asking to undo is no longer offered.
    const isBilled = recordReport(db, entity, id)?.status === 'accepted';
    // The member must also still work for the owner of that space.
    const mayAsk = !isBilled && worksFor(db, state.space);
    return {state, chip: brigadeChip(state, 'member'), mayAsk};
  }, [db, entity, id]);
  return status;
}

type BrigadeRecordStatusProps = {
  entity: CrewEntity;
  /**
   * May be missing, as the hook takes null and undefined alike.
   */
  id?: string | null;
  /** What he came to correct, as he would write it to the owner. */
  toChange?: string;
};

/** How far a crew member's record has come with the object's owner, and what he can do about it. */
export function BrigadeRecordStatus({entity, id, toChange}: BrigadeRecordStatusProps) {
  const db = useWorkspaceDb();
  const status = useBrigadeRecordChip(entity, id);
  if (!status) return null;
  // The chip decides which action appears: owner_replaced brings the notice to confirm, accepted
  // and kept bring the request to undo if mayAsk holds. The block for an earlier account depends
  // on the state and not on the chip, so it can stand beside either.
  const {state, chip, mayAsk} = status;
  return (
    <>
      <RecordStatus state={state} />
      {chip.key === 'owner_replaced' && (
        <>
          <Muted>
            Вы правили запись без связи, а заказчик успел изменить её раньше - действует его версия.
          </Muted>
          <Button
            title="Понятно"
            kind="secondary"
            onPress={() => attempt(() => seenOwnerReplace(db, state.request_id, nowIso()))}
          />
        </>
      )}
      {id && state.from_earlier_account && (
        <FromEarlierAccount record={{entity, id}} state={state} />
      )}
      {(chip.key === 'accepted' || chip.key === 'kept') && mayAsk && (
        <AskToUndo state={state} toChange={toChange} />
      )}
    </>
  );
}

type AskToUndoProps = Pick<BrigadeRecordStatusProps, 'toChange'> & {state: RecordChipState};

/**
 * Has two looks, a single button while no text is held for the request and the form once there is
 * one.
 */
function AskToUndo({state: {space, request_id}, toChange = ''}: AskToUndoProps) {
  const db = useWorkspaceDb();
  // The text is held under the request's id, so remarks on different records don't mix.
  const {text, write, close} = useRemarks()(request_id);
  const [busy, run] = useBusy();
  // Compared with null because an empty string is an open form: without toChange the button writes
  // exactly that.
  if (text === null) {
    const open = () => write(toChange);
    return <Button title="Попросить отменить приёмку" kind="secondary" onPress={open} />;
  }
  const ask = async () => {
    // If this call fails, the steps below are skipped: nothing is noted as asked, and the form
    // stays open with the text. Outer spaces are cut off, and the button is disabled for a text of
    // spaces alone.
    const request = await memberBackgroundClient().team.askUnaccept(space, request_id, text.trim());
    noteUndoAsked(db, request, nowIso());
    close();
    // Comes after the note, so that the sync starts with the request already recorded on this
    // device.
    requestMemberSync();
  };
  return (
    <>
      <Field label="Что нужно изменить (заказчик увидит)" value={text} onChangeText={write} />
      <Button title="Попросить" disabled={busy || !text.trim()} onPress={() => run(ask)} />
      <Button title="Отмена" kind="secondary" disabled={busy} onPress={close} />
    </>
  );
}

/** The state alone, as for a list, which reads the states of all its lines at once. */
export function RecordStatus({state}: {state: RecordChipState}) {
  // The chip is worked out here from the state, so a list needs no query for each line. Refused
  // works and a sending error are added below it when there are some.
  return (
    <>
      <SoftChip chip={brigadeChip(state, 'member')} prefix="Заказчику: " />
      {state.refused.map((work, index) => (
        <Muted key={index}>{refusalText(work)}</Muted>
      ))}
      {state.error ? <Muted>{`не отправлено: ${state.error}`}</Muted> : null}
    </>
  );
}
