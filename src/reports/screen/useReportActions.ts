import {router} from 'expo-router';
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {sharePdf} from '#/reports/documents/report-pdf';
import type {AcceptanceSheet} from '#/reports/sending/acceptance';
import {customerAcceptance} from '#/reports/sending/acceptance';
import {reportSender} from '#/reports/sending/sender';
import type {ReportFormat} from '#/reports/sending/sent-reports';
import {
  acceptReport,
  MANUAL_ACCEPT,
  sendAndAccept,
  sendReport,
  unacceptReport,
  VERBAL_ACCEPT,
} from '#/reports/sending/sent-reports';
import {askToDelete, askToUnaccept} from '#/reports/session/questions';
import type {ReportDesk, ReportSurroundings} from '#/reports/session/task-runner';
import {reportPeriod} from '#/reports/session/transitions';
import {attempt, showError} from '#/ui/errors/show-error';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {confirmWithdraw} from './confirm-withdraw';
import type {HeadAction, ReportView} from './shown-blocks';

/** The question for the day of an acceptance, and what follows the answer. */
interface OpenSheet extends AcceptanceSheet {
  accept: (date: string) => void;
}

/** What the buttons of a report do. */
export function useReportActions(desk: ReportDesk, id: string, {overlap}: ReportSurroundings) {
  const db = useWorkspaceDb();
  const {appAlert, isCurrent} = useWorkspaceActions();
  const [sheet, setSheet] = useState<OpenSheet | null>(null);
  const write = (change: () => void) => {
    if (attempt(change)) desk.reload();
  };
  const [sender] = useState(() =>
    reportSender({
      ask: appAlert,
      showError,
      isCurrent,
      write(version, pressed) {
        if (attempt(() => sendReport(db, id, version, seedDeps))) {
          desk.tell({type: 'saved', as: pressed});
        }
      },
      openSheet(question, version, pressed) {
        const accept = (date: string) => {
          if (attempt(() => sendAndAccept(db, id, version, seedDeps, VERBAL_ACCEPT, date))) {
            desk.tell({type: 'saved', as: pressed});
          }
        };
        setSheet({...question, accept});
      },
    }),
  );

  const send = (format: ReportFormat) => {
    const pressed = {session: desk.session(), overlap, today: toIsoDate(new Date())};
    if (format === 'verbal') sender.acceptVerbally(pressed);
    else void sender.sendDocument(format, sharePdf, pressed);
  };
  const act = (action: HeadAction, {outstanding}: ReportView) => {
    const {head} = desk.session();
    if (!head) return;
    const {object_id: objectId, period_from: from, period_to: to, format} = head;
    switch (action) {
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
      case 'unaccept':
        return askToUnaccept(appAlert, () => write(() => unacceptReport(db, id, seedDeps)));
      case 'withdraw': {
        const report = {id, period: {from, to}, isLink: format === 'link'};
        return confirmWithdraw(db, report, desk.reload);
      }
    }
  };
  const remove = () =>
    askToDelete(appAlert, reportPeriod(desk.session(), toIsoDate(new Date())), () =>
      desk.tell({type: 'deletionConfirmed'}),
    );
  return {send, act, remove, sheet, closeSheet: () => setSheet(null)};
}
