import {router} from 'expo-router';
import {crewPay, crewPayText} from '#/team/owner/inbox/crew-pay';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** On the owner's record of a crew's request: what the crew is paid for it, and the way to change that. */
export function FromCrew({id}: {id: string}) {
  const db = useWorkspaceDb();
  const [pay] = useDbQuery(() => crewPay(db, id), [db, id]);
  if (!pay) return null;
  return (
    <>
      <Muted>{crewPayText(pay)}</Muted>
      <Button
        title={TO_CREWS_RECORD}
        kind="secondary"
        onPress={() => openCrewsRecord(pay.requestId)}
      />
    </>
  );
}

export const TO_CREWS_RECORD = 'К записи бригады';

export const openCrewsRecord = (id: string) =>
  router.push({pathname: '/team/inbox/[id]', params: {id}});
