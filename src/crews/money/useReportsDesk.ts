import {useFocusEffect} from 'expo-router';
import {useCallback, useMemo, useRef, useState} from 'react';
import type {OwnerSession} from '#/crews/requests/owner-session';
import {bookAccepted, fetchInbox} from '#/crews/requests/owner-session';
import {useDecisions} from '#/crews/requests/useDecisions';
import {seedDeps} from '#/db/app-db';
import {withDeadline} from '#/domain/waiting/deadline';
import type {OwnerReport} from '#/server/formats/team/crew-reports';
import {teamExclusive} from '#/team/hosts/team-sync';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {noteDecisions} from '#/team/owner/inbox/noted-decisions';
import type {Doubts} from '#/team/owner/inbox/report-doubts';
import type {Accounts} from '#/team/owner/payouts/accounts';
import {lastAccounts, loadAccounts} from '#/team/owner/payouts/accounts';
import type {Payment} from '#/team/owner/payouts/payments';
import {cancelPayment} from '#/team/owner/payouts/payments';
import {retryPayout} from '#/team/owner/payouts/payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {askToAcceptReport} from './ask-to-accept-report';
import {accountsOn} from './debts';
import {cancelQuestion, loadErrorText, returnQuestion} from './desk-texts';

/** Whoever stands at the door with the money mustn't wait for a bad network. */
const PATIENCE_MS = 5_000;

/** What fails shows on its payout, and the next pass tries again. */
const exchangePayouts = ({db, client, space}: OwnerSession) =>
  teamExclusive(() => syncPayouts(db, client.team, space, seedDeps)).catch(() => {});

async function loadDesk(session: OwnerSession): Promise<Accounts> {
  const {db, client, space} = session;
  await exchangePayouts(session);
  // Which work the reports list is known from the inbox.
  const [accounts] = await Promise.all([
    loadAccounts(db, client.team, space, seedDeps),
    fetchInbox(session),
  ]);
  return accounts;
}

/** The reports and debts as the server last gave them, and what the owner does about them. Every load sends his payouts first. */
export function useReportsDesk(session: OwnerSession, object?: string) {
  const {db, client, space} = session;
  const [known] = useState(() => lastAccounts(db, space));
  const [heard, setHeard] = useState<Accounts | null>(null);
  const [error, setError] = useState('');
  // What was kept shows only where no answer comes: debts may have changed since.
  const accounts = heard ?? (error === '' ? null : known);
  const loaded = useMemo(() => accounts && accountsOn(accounts, object), [accounts, object]);
  // Only the last load is shown.
  const lastTurn = useRef(0);
  const load = useCallback(async () => {
    const turn = ++lastTurn.current;
    try {
      const fresh = await loadDesk(session);
      if (turn !== lastTurn.current) return;
      setHeard(fresh);
      setError('');
    } catch (failure) {
      if (turn === lastTurn.current) setError(loadErrorText(failure));
    }
  }, [session]);
  useFocusEffect(useCallback(() => void load(), [load]));
  const refresh = useTeamLive({askServer: load});
  const {busy, run} = useDecisions(load);

  return {
    ...{accounts, loaded, error, busy, load, refresh},
    /** Brings in what the cabinet and other phones have paid by now. */
    hearPayouts: () => withDeadline(exchangePayouts(session), PATIENCE_MS).catch(() => {}),
    /** What was kept from earlier may have changed since. */
    mayDecide: heard !== null,
    accept: (report: OwnerReport, doubts: Doubts) =>
      askToAcceptReport(db, report, doubts, (rates, decisions) =>
        run(async () => {
          noteDecisions(db, report.lines, decisions, seedDeps);
          await client.team.acceptReport(space, report.id, rates);
          await bookAccepted(session);
        }),
      ),
    sendBack: (report: OwnerReport, reason: string, done: () => void) =>
      askBeforeLoss('Вернуть отчёт?', returnQuestion(report, reason), 'Вернуть', () =>
        run(() => client.team.returnReport(space, report.id, reason).then(done)),
      ),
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
