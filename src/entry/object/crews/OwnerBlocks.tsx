/*
 * Holds what the owner of an object sees of its crews, in three blocks for different places on the
 * card: who works there, what waits for his answer, and the ways to rates, reports and requests.
 * The crews come from the brigade map by the object's id, while the waiting work, the cabinet's
 * summary and the request counts are passed in. `CrewsAtWork` and `CrewCards` draw nothing while
 * the team isn't available.
 */
import {router} from 'expo-router';
import type {RequestCounts} from '#/crews/requests/useRequestCounts';
import {formatRub} from '#/domain';
import {NoticeCard} from '#/entry/object/NoticeCard';
import type {BuildingObject} from '#/ledger/objects/objects';
import type {CabinetSummary} from '#/team/owner/cabinet';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {TeamBadge, TeamCrewLine} from '#/widgets/crews/owner-badges';
import {useBrigadeMap} from '#/widgets/crews/useBrigadeMap';
import {useTeamAvailable} from '#/widgets/crews/useTeamAvailable';
import type {CrewData, WaitingForOwner} from './crew-data';
import {LiveSyncStatus} from './LiveSyncStatus';

/** Under the object's name: that crews work on it, and which. */
export function CrewsAtWork({objectId}: {objectId: string}) {
  // The hook stands first in the condition below on purpose: after the check for no crews it would
  // be skipped at some renders, and React needs the same hooks in the same order each time.
  const crews = useBrigadeMap().get(objectId) ?? [];
  if (!useTeamAvailable() || crews.length === 0) return null;
  return (
    <>
      <TeamBadge />
      <TeamCrewLine objectId={objectId} />
    </>
  );
}

/** Among the object's money: what its crews wait for. */
export function CrewsWaiting({waiting}: {waiting: WaitingForOwner | null}) {
  // Null on an object where the user is the crew member, and also when the waiting records
  // couldn't be read.
  if (!waiting) return null;
  const {total, rows, handovers} = waiting;
  // The button counts all the handovers but opens the material of one member, that of the first in
  // the list.
  const [newest] = handovers;
  return (
    <>
      {newest && (
        <Button
          title={`Материал бригад: ждёт вас - ${handovers.length}`}
          kind="secondary"
          onPress={() =>
            router.push({pathname: '/crew/[id]/material', params: {id: newest.member_id}})
          }
        />
      )}
      {rows > 0 && (
        <Muted>
          {`ожидает приёмки от бригад: ${formatRub(total)} · записей ${rows} - в итоги не входит`}
        </Muted>
      )}
    </>
  );
}

type CrewCardsProps = {
  object: Pick<BuildingObject, 'id' | 'shared_at'>;
  crews: CrewData;
  requests: RequestCounts;
};

/** Below the object's money: its crews' rates, reports and requests, and what the web cabinet has of it. */
export function CrewCards({object: {id, shared_at}, crews, requests}: CrewCardsProps) {
  const onObject = useBrigadeMap().get(id) ?? [];
  if (!useTeamAvailable()) return null;
  // A crew with an open `invite` gets no button for rates, yet it still counts in `onObject`,
  // which decides whether the reports button is there.
  const joined = onObject.filter(crew => !crew.invite);
  const openRequests = () => router.push({pathname: '/object/[id]/requests', params: {id}});
  // With one joined crew the rates button has a general title; with two or more each button names
  // its crew. Accepted requests that aren't posted are shown even before the object is shared,
  // with another note, while reports and new requests need `shared_at`. With 2 pending and 1 asked
  // the title counts 3 and the note has both sentences; at zero a sentence turns into false and
  // the filter drops it.
  return (
    <>
      {joined.map(crew => (
        <Button
          key={crew.id}
          title={
            joined.length > 1 ? `Расценки на объекте: ${crew.name}` : 'Расценки бригады на объекте'
          }
          kind="secondary"
          onPress={() =>
            router.push({pathname: '/crew/[id]/rates', params: {id: crew.id, object: id}})
          }
        />
      ))}
      <LiveSyncStatus objectId={id} />
      <CabinetChanges objectId={id} {...crews.cabinet} />
      {requests.toApply > 0 && (
        <NoticeCard
          danger
          title={`Принято, не проведено: ${requests.toApply}`}
          note={
            shared_at
              ? 'Записи бригад приняты, но не проведены на телефоне. Откройте и нажмите «Повторить проводку».'
              : 'Объект ещё не в кабинете: он откроется сам при следующей синхронизации, потом записи можно провести.'
          }
          onPress={openRequests}
        />
      )}
      {shared_at && onObject.length > 0 && (
        <Button
          title="Отчёты бригад по объекту"
          kind="secondary"
          onPress={() => router.push({pathname: '/team/reports', params: {object: id}})}
        />
      )}
      {shared_at && requests.pending + requests.asked > 0 && (
        <NoticeCard
          title={`От бригад: ${requests.pending + requests.asked}`}
          note={[
            requests.asked > 0 && `Отмена приёмки: ${requests.asked}.`,
            requests.pending > 0 && 'Записи ждут решения: принять или отклонить.',
          ]
            .filter(Boolean)
            .join(' ')}
          onPress={openRequests}
        />
      )}
    </>
  );
}

/**
 * With 4 applied and 0 failed the summary is plain text; a single failure turns it into a link to
 * the list of failures. Two zeros draw nothing, and zeros are also what `readCrewData` gives when
 * the summary can't be read.
 */
function CabinetChanges({objectId, applied, failed}: CabinetSummary & {objectId: string}) {
  if (applied + failed === 0) return null;
  const summary = `Изменения с ПК: проведено ${applied}, ошибок ${failed}`;
  if (failed === 0) return <Muted>{summary}</Muted>;
  const openFailures = () =>
    router.push({pathname: '/object/[id]/cabinet', params: {id: objectId}});
  return <TextLink title={summary} onPress={openFailures} />;
}
