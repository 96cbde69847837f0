/*
 * Loads one object's requests from the server as two lists, those awaiting a decision and those
 * accepted but not yet applied, and draws both with the same card. One load function serves the
 * screen's focus, the live refresh, the decisions and the retry button, so their results meet in a
 * single state. The requests asked back come from the local database and are listed above both. A
 * failed load shows its error over whatever lists were there before.
 */
import {useFocusEffect} from 'expo-router';
import {useCallback, useRef, useState} from 'react';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {errorText} from '#/sync/pass/failures';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {askedBack} from '#/team/owner/inbox/waiting';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useWorkspace} from '#/ui/workspace/context';
import {useRemarks} from '#/widgets/forms/useRemarks';
import {AskedBack} from './AskedBack';
import {ownerSession, pendingOn, toApplyOn} from './owner-session';
import {RequestCard} from './RequestCard';
import {useDecisions} from './useDecisions';

interface Requests {
  /** Null until the server has answered once. */
  pending: OwnerRequest[] | null;
  toApply: OwnerRequest[];
  error: string;
}

function useObjectRequests(objectId: string) {
  const workspace = useWorkspace();
  const [requests, setRequests] = useState<Requests>({pending: null, toApply: [], error: ''});
  // An answer that a later one has overtaken would bring a decided request back.
  const loads = useRef({started: 0, shown: 0});
  // Its identity changes with the workspace or the object, and that makes the focus effect load
  // again.
  const load = useCallback(async () => {
    const session = ownerSession(workspace);
    if (!session) return;
    // Loads are numbered as they start. If load 1 answers after load 2 has been shown, 1 < 2 drops
    // it; if it answers first, it is shown until load 2 replaces it.
    const turn = ++loads.current.started;
    // Both lists come or neither: one failed call makes the whole load an error. The rejection is
    // turned into a value here, so it passes the same turn check as a success.
    const loaded = await Promise.all([
      pendingOn(session, objectId),
      toApplyOn(session, objectId),
    ]).then(
      ([pending, toApply]) => ({pending, toApply, error: ''}),
      (error: unknown) => ({error: errorText(error) || 'Нет связи с сервером'}),
    );
    if (turn < loads.current.shown) return;
    loads.current.shown = turn;
    // A failure carries only its error, so the spread keeps the lists already loaded; a success
    // brings both lists and empties the error.
    setRequests(old => ({...old, ...loaded}));
  }, [workspace, objectId]);
  // A focus effect may return only a cleanup function or nothing, hence void in front of the
  // promise.
  useFocusEffect(useCallback(() => void load(), [load]));
  return {...requests, load};
}

/** What crews have sent for one object, straight from the server. */
export function ObjectRequestsScreen({id}: {id: string}) {
  const workspace = useWorkspace();
  const {db} = workspace;
  const session = ownerSession(workspace);
  const {pending, toApply, error, load} = useObjectRequests(id);
  const decisions = useDecisions(load);
  const reason = useRemarks(pending?.map(req => req.id));
  const refresh = useTeamLive({askServer: load});
  const [asked] = useDbQuery(() => askedBack(db, id), [db, id]);
  // An accepted purchase may have added some.
  const [materials] = useDbQuery(() => nameableMaterials(db), [db, pending], {still: true});

  // This return stands after the hooks, so their order stays the same when a session appears or
  // goes.
  if (!session) {
    return (
      <Screen>
        <Card>
          <Muted>Записи бригад появятся здесь, когда объект будет синхронизирован.</Muted>
        </Card>
      </Screen>
    );
  }
  const card = (req: OwnerRequest) => (
    <RequestCard
      key={req.id}
      reason={reason(req.id)}
      {...{session, req, materials, ...decisions}}
    />
  );
  return (
    <Screen onRefresh={refresh}>
      {error !== '' && (
        <Card>
          <Body danger>{`Не удалось загрузить: ${error}`}</Body>
          <Button title="Повторить" kind="secondary" onPress={() => void load()} />
        </Card>
      )}
      {!pending && error === '' && <Muted>Загружаем...</Muted>}
      {asked.map(req => (
        <AskedBack key={req.id} req={req} />
      ))}
      {toApply.length > 0 && <Title>{`Принято, не проведено: ${toApply.length}`}</Title>}
      {toApply.map(card)}
      {pending?.length === 0 && toApply.length + asked.length === 0 && (
        <Card>
          <Muted>Записей, которые ждут решения, нет.</Muted>
        </Card>
      )}
      {pending?.map(card)}
    </Screen>
  );
}
