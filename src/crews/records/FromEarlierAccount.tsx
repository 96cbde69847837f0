/*
 * Shows the member one of two things about a record from his earlier account. If the record counts
 * as accepted, it is a plain notice with nothing to press. Otherwise it is a hint and a button
 * that hands the record to `takeOverRecords`.
 */
import {seedDeps} from '#/db/app-db';
import type {CrewRecord} from '#/ledger/crews/guards';
import type {RecordChipState} from '#/ledger/crews/record-status';
import {isAccepted} from '#/ledger/crews/revisions';
import {requestMemberSync} from '#/team/hosts/team-sync';
import {takeOverRecords} from '#/team/member/drafts/record-drafts';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

type FromEarlierAccountProps = {record: CrewRecord; state: RecordChipState};

/** On a record that the member entered before he signed in with another number. */
export function FromEarlierAccount({record, state}: FromEarlierAccountProps) {
  const db = useWorkspaceDb();
  if (isAccepted(state)) {
    return <Muted>За эту запись заказчик рассчитывается с вашим прежним аккаунтом.</Muted>;
  }
  // Adds the warning for a record that the owner may still have before him. A pending one with
  // `attempted` set gets it; a draft whose send never began doesn't.
  const mayWait = state.attempted && state.status !== 'rejected' && state.status !== 'cancelled';
  const takeOver = () => {
    // The sync is asked for only when `attempt` reports success.
    if (attempt(() => takeOverRecords(db, [record], seedDeps))) requestMemberSync();
  };
  return (
    <>
      <Muted>
        {`Запись внесена с прежнего аккаунта и не войдёт в ваши отчёты. Возьмите её на этот аккаунт или удалите.${mayWait ? ` ${DECLINE_FIRST}` : ''}`}
      </Muted>
      <Button title="Взять на этот аккаунт" kind="secondary" onPress={takeOver} />
    </>
  );
}

/** Only the earlier account could withdraw it. */
const DECLINE_FIRST =
  'Прежняя ещё ждёт заказчика: попросите его отклонить её, иначе он примет работу дважды.';
