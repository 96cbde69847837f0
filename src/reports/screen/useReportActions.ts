/*
 * Gives the report screen the handlers of its buttons: the actions of the head, deletion, opening
 * another report and sending. An action opens another screen, tells the desk, asks the user first,
 * or changes the books through write, which then reloads the desk so that the session shows what
 * is stored. The sheet is shared state: both the acceptance here and the sending hook fill it with
 * a question and the callback for its answer, and closeSheet clears it.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {customerAcceptance} from '#/reports/sending/acceptance';
import {reportPayments} from '#/ledger/bills/billing';
import {isLinkLost} from '#/reports/sending/link-answers';
import {
  acceptReport,
  forgiveRest,
  MANUAL_ACCEPT,
  unacceptReport,
} from '#/reports/sending/sent-reports';
import {askToDelete, askToForgive, askToUnaccept} from '#/reports/session/questions';
import type {ReportDesk} from '#/reports/session/task-runner';
import {reportPeriod} from '#/reports/session/transitions';
import {useWorkspaceClient} from '#/server/clients';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {confirmWithdraw} from './confirm-withdraw';
import type {HeadAction, ReportView} from './shown-blocks';
import type {OpenSheet} from './useReportSending';
import {useReportSending} from './useReportSending';

/** What the buttons of a report do. */
export function useReportActions(desk: ReportDesk, id: string) {
  const db = useWorkspaceDb();
  const client = useWorkspaceClient();
  const {appAlert} = useWorkspaceActions();
  const [sheet, setSheet] = useState<OpenSheet | null>(null);
  // The desk is reloaded only when attempt reports success, so a failed change leaves the session
  // as it was.
  const write = (change: () => void) => {
    if (attempt(change)) desk.reload();
  };
  const openReport = (other: string) => {
    // Needs a report that has been loaded: without a head this would throw.
    const objectId = desk.session().head!.object_id;
    router.push({pathname: '/report/[objectId]/[id]', params: {objectId, id: other}});
  };
  const send = useReportSending(desk, id, {showSheet: setSheet, openReport});
  const act = (action: HeadAction, {outstanding}: ReportView) => {
    // The head is read at the moment of the press, so the action works on the desk's present
    // state, not on that of the last rendering.
    const {head} = desk.session();
    if (!head) return;
    const {object_id: objectId, period_from: from, period_to: to} = head;
    switch (action) {
      case 'name':
        return router.push('/menu/profile');
      case 'payment':
        return desk.tell({type: 'paymentNamed'});
      case 'accept':
        return setSheet({
          ...customerAcceptance(head),
          accept: date => write(() => acceptReport(db, id, seedDeps, MANUAL_ACCEPT, date)),
        });
      case 'pay':
        return router.push({
          pathname: '/cash/new',
          params: {objectId, amount: outstanding, reportId: id},
        });
      case 'forgive':
        // The payment is read again from the books. The `!` rests on headButtons, which shows this
        // button only when there is a payment.
        return askToForgive(appAlert, reportPayments(db, objectId).get(id)!, () =>
          write(() => forgiveRest(db, id, seedDeps)),
        );
      case 'unaccept':
        return askToUnaccept(appAlert, () => write(() => unacceptReport(db, id, seedDeps)));
      case 'withdraw': {
        // A link sent from another phone isn't counted as a link here, since this phone can't
        // close it.
        const report = {
          id,
          period: {from, to},
          isLink: head.format === 'link' && !isLinkLost(head),
          isVerbal: head.format === 'verbal',
        };
        return confirmWithdraw(db, report, desk.reload, client());
      }
    }
  };
  // Only asks. The desk does the rest when it is told of the confirmation.
  const remove = () =>
    askToDelete(appAlert, reportPeriod(desk.session(), toIsoDate(new Date())), () =>
      desk.tell({type: 'deletionConfirmed'}),
    );
  return {send, act, remove, openReport, sheet, closeSheet: () => setSheet(null)};
}
