import {useFocusEffect} from 'expo-router';
import {useCallback, useMemo, useRef, useState} from 'react';
import {askForRates} from '#/crews/rates/changed-rates';
import type {OwnerSession} from '#/crews/requests/owner-session';
import {bookAccepted, fetchInbox} from '#/crews/requests/owner-session';
import {useDecisions} from '#/crews/requests/useDecisions';
import {seedDeps} from '#/db/app-db';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {OwnerReport} from '#/server/formats/team/crew-reports';
import {teamExclusive} from '#/team/hosts/team-sync';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {noteLying} from '#/team/owner/inbox/noted-decisions';
import type {Doubts} from '#/team/owner/inbox/report-doubts';
import {lyingIn} from '#/team/owner/inbox/report-doubts';
import type {Accounts} from '#/team/owner/payouts/accounts';
import {lastAccounts, loadAccounts} from '#/team/owner/payouts/accounts';
import type {Payment} from '#/team/owner/payouts/payments';
import {cancelPayment} from '#/team/owner/payouts/payments';
import {retryPayout} from '#/team/owner/payouts/payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {accountsOn} from './debts';
import {acceptQuestion, cancelQuestion, loadErrorText, returnQuestion} from './desk-texts';

type Lying = ReturnType<typeof lyingIn>;

async function loadDesk(session: OwnerSession): Promise<Accounts> {
  const {db, client, space} = session;
  const {team} = client;
  // What fails shows on its payout, and the next pass tries again.
  await teamExclusive(() => syncPayouts(db, team, space, seedDeps)).catch(() => {});
  // Which work the reports list is known from the inbox.
  const [accounts] = await Promise.all([
    loadAccounts(db, team, space, seedDeps),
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

  const acceptNow = ({id, lines}: OwnerReport, rates: AcceptedRates, lying: Lying) =>
    run(async () => {
      noteLying(db, lines, lying, seedDeps);
      await client.team.acceptReport(space, id, rates);
      await bookAccepted(session);
    });

  return {
    ...{accounts, loaded, error, busy, load, refresh},
    /** What was kept from earlier may have changed since. */
    mayDecide: heard !== null,
    accept(report: OwnerReport, doubts: Doubts) {
      const accept = (taken: Lying) =>
        askForRates(report, rates => acceptNow(report, rates, taken));
      const lying = lyingIn(doubts);
      const asItIs = () => accept(new Map());
      // What is doubted is hardly ever right, and the debt stays: the way back comes first then.
      const isDoubted = [...doubts.values()].flat().some(({kind}) => kind !== 'lying');
      const style = isDoubted ? 'destructive' : 'default';
      const ways: DialogButton[] =
        lying.size > 0
          ? [
              {text: 'Принять и списать', style, onPress: () => accept(lying)},
              {text: 'Принять как есть', style: 'destructive', onPress: asItIs},
            ]
          : [{text: 'Принять', style, onPress: asItIs}];
      const back: DialogButton = {text: 'Отмена', style: isDoubted ? 'default' : 'cancel'};
      appAlert('Принять отчёт?', acceptQuestion(report, doubts), [back, ...ways], {
        cancelable: true,
      });
    },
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
