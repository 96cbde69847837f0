import {useFocusEffect} from 'expo-router';
import {useCallback, useRef, useState} from 'react';
import {acceptButtons} from '#/crews/rates/changed-rates';
import type {OwnerSession} from '#/crews/requests/owner-session';
import {fetchInbox} from '#/crews/requests/owner-session';
import {useDecisions} from '#/crews/requests/useDecisions';
import {seedDeps} from '#/db/app-db';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {OwnerReport, ReportStatus} from '#/server/formats/team/crew-reports';
import {deviceApplyDeps} from '#/sync/files/attachments';
import {teamExclusive} from '#/team/hosts/team-sync';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {applyApprovedRequests} from '#/team/owner/apply/acceptance';
import type {Doubts} from '#/team/owner/inbox/report-doubts';
import type {Payment} from '#/team/owner/payouts/payments';
import {cancelPayment} from '#/team/owner/payouts/payments';
import {listPayouts, retryPayout} from '#/team/owner/payouts/payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {appAlert} from '#/ui/dialogs/app-alert';
import type {Accounts} from './debts';
import {countedPayouts} from './debts';
import {acceptQuestion, cancelQuestion, loadErrorText, returnQuestion} from './desk-texts';

interface Loaded extends Accounts {
  tab: ReportStatus;
  reports: OwnerReport[];
}

/** What fails here shows on its payout or its record, and the next pass tries again. */
const leaveToPass = () => {};

async function loadDesk(
  session: OwnerSession,
  tab: ReportStatus,
  object?: string,
): Promise<Loaded> {
  const {db, client, space} = session;
  const {team} = client;
  await teamExclusive(() => syncPayouts(db, team, space, seedDeps)).catch(leaveToPass);
  const counted = countedPayouts(listPayouts(db, {object}));
  const [reports, settlement, accepted, members] = await Promise.all([
    team.memberReports(space, {status: tab, object}),
    team.settlement(space, {object}),
    team.allMemberReports(space, 'accepted'),
    team.members(space),
    // Which work the reports list is known from there.
    fetchInbox(session),
  ]);
  return {tab, reports, settlement, accepted, members, counted};
}

/** The reports and debts as the server last gave them, and what the owner does about them. Every load sends his payouts first. */
export function useReportsDesk(session: OwnerSession, tab: ReportStatus, object?: string) {
  const {db, client, space} = session;
  const [loaded, setLoaded] = useState<Loaded | null>(null);
  const [error, setError] = useState('');
  // A load after an action is for the tab that is open by then, and only the last load is shown.
  const wanted = useRef({tab, turn: 0});
  const load = useCallback(async () => {
    const turn = ++wanted.current.turn;
    try {
      const fresh = await loadDesk(session, wanted.current.tab, object);
      if (turn !== wanted.current.turn) return;
      setLoaded(fresh);
      setError('');
    } catch (failure) {
      if (turn === wanted.current.turn) setError(loadErrorText(failure));
    }
  }, [session, object]);
  useFocusEffect(
    useCallback(() => {
      wanted.current.tab = tab;
      void load();
    }, [load, tab]),
  );
  const refresh = useTeamLive({askServer: load});
  const {busy, run} = useDecisions(load);

  async function acceptNow(id: string, rates: AcceptedRates): Promise<void> {
    await client.team.acceptReport(space, id, rates);
    const context = deviceApplyDeps(client.razu, space);
    await teamExclusive(() => applyApprovedRequests(db, client.team, space, context)).catch(
      leaveToPass,
    );
  }

  return {
    ...{loaded, error, busy, load, refresh},
    accept(report: OwnerReport, doubts: Doubts) {
      // What is doubted is hardly ever right, and the debt stays: the way back comes first then.
      const isDoubted = doubts.size > 0;
      const style = isDoubted ? 'destructive' : 'default';
      const ways = acceptButtons(report, rates => run(() => acceptNow(report.id, rates)));
      appAlert(
        'Принять отчёт?',
        acceptQuestion(report, doubts),
        [
          {text: 'Отмена', style: isDoubted ? 'default' : 'cancel'},
          ...ways.map(way => ({...way, style}) as const),
        ],
        {cancelable: true},
      );
    },
    sendBack: ({id}: OwnerReport, reason: string, done: () => void) =>
      appAlert('Вернуть отчёт?', returnQuestion(reason), [
        {text: 'Отмена', style: 'cancel'},
        {
          text: 'Вернуть',
          style: 'destructive',
          onPress: () => run(() => client.team.returnReport(space, id, reason).then(done)),
        },
      ]),
    cancel: (payment: Payment) =>
      appAlert('Отменить выплату?', cancelQuestion(payment), [
        {text: 'Нет', style: 'cancel'},
        {
          text: 'Отменить выплату',
          style: 'destructive',
          onPress: () => run(() => teamExclusive(() => cancelPayment(db, payment.id, seedDeps))),
        },
      ]),
    retry: ({id}: Payment) => run(() => teamExclusive(() => retryPayout(db, id))),
  };
}
