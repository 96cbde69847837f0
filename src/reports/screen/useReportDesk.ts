/*
 * Opens one desk for the report on the screen and keeps it in step with the books: it is reloaded
 * on focus, when the listed tables change and after old links have been closed. The session comes
 * through useSyncExternalStore, so a change in the desk renders the screen anew. Leaving with
 * unsaved edits is held up by the guard, which tells the desk; the way on is the function kept in
 * goOn. Edits are also saved when the app goes to the background, and the desk is closed with the
 * screen.
 */
import {useFocusEffect, useNavigation} from 'expo-router';
import {useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore} from 'react';
import {seedDeps} from '#/db/app-db';
import {onBackground} from '#/platform/app-state';
import type {UnsavedEdits} from '#/reports/lines/edited-lines';
import {handedOver} from '#/reports/records/handed-over';
import {closeRetiredLinks} from '#/reports/sending/close-links';
import {useLinkStatuses} from '#/reports/sending/useLinkStatuses';
import {askToKeepEdits, tellChanged} from '#/reports/session/questions';
import type {ReportDesk} from '#/reports/session/task-runner';
import {openReportDesk} from '#/reports/session/task-runner';
import type {ReportSession} from '#/reports/session/transitions';
import {isDraft} from '#/reports/session/transitions';
import {useWorkspaceClient} from '#/server/clients';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useLeaveGuard} from '#/ui/hooks/useLeaveGuard';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {useEarlierInput, useHeldInput, useReturnQuestion} from '#/widgets/forms/useUnfinishedForm';

/** What a report shows; the background pass closes its old links, too. */
const TABLES = [
  ...['reports', 'report_lines', 'report_link_revocations', 'cash_ops', 'objects'],
  ...['outputs', 'output_items', 'output_photos', 'object_works', 'work_types'],
  ...['writeoffs', 'material_uses', 'materials', '_team_inbox'],
];

/** A draft is stored as it is edited. */
export const asksForEdits = (session: ReportSession) => session.dirty && !isDraft(session);

/** The report on its screen; whatever is changed here gets into the books before the screen goes. */
export function useReportDesk(objectId: string, id: string): [ReportDesk, ReportSession] {
  const db = useWorkspaceDb();
  const client = useWorkspaceClient();
  const {appAlert} = useWorkspaceActions();
  const closing = useClosing();
  // The desk is made before useLeaveGuard has returned the function that lets the user go. The ref
  // bridges that: the desk calls whatever it holds, which is nothing until the effect below fills
  // it.
  const goOn = useRef(() => {});
  const returned = useEarlierInput<UnsavedEdits>();
  // The initializer runs once, so the desk keeps the ids it was opened with; another report needs
  // a newly mounted screen. The callbacks below use `desk` itself, which is set only after
  // openReportDesk returns, so they mustn't be called before that.
  const [desk] = useState<ReportDesk>(() =>
    openReportDesk(db, {objectId, id, returned}, seedDeps, {
      attempt,
      askToKeepEdits: edits =>
        askToKeepEdits(appAlert, edits, {
          drop: () => desk.tell({type: 'editsDropped'}),
          keep: () => desk.tell({type: 'editsKept', leaving: true}),
        }),
      tellChanged: billed => tellChanged(appAlert, billed),
      closeLinks: () => void closeRetiredLinks(db, client(), seedDeps).then(desk.reload),
      leave: () => goOn.current(),
      goBack() {
        closing.begin();
        leave({pathname: '/report/[objectId]', params: {objectId}});
      },
    }),
  );
  const session = useSyncExternalStore(desk.subscribe, desk.session);
  // Null for a draft and for a report without edits, so nothing is held for a return in those
  // cases.
  const unsaved = useMemo(() => (asksForEdits(session) ? desk.unsaved() : null), [desk, session]);
  useHeldInput(unsaved);
  // Whoever had handed them over is asked about that.
  const [isAsked] = useState(() => returned !== null && handedOver(db, id) === null);
  // isAsked stays as it was on opening, but `unsaved` becomes null once the edits are saved or
  // dropped, and the question is withdrawn with it.
  useReturnQuestion(isAsked && unsaved ? () => desk.tell({type: 'startedOver'}) : null);
  const letGo = useLeaveGuard(asksForEdits(session), () => desk.tell({type: 'leaving'}));
  useEffect(() => {
    goOn.current = letGo;
  }, [letGo]);
  // useCallback matters here: with a new function on each rendering the focus effect would run
  // again and reload every time.
  useFocusEffect(useCallback(() => desk.reload(), [desk]));
  useLinkStatuses(objectId);
  const version = useTableVersion(TABLES);
  const {isFocused} = useNavigation();
  useEffect(() => {
    // Changes made while another screen is in front are skipped; the focus effect above catches up
    // with them on return.
    if (isFocused()) desk.reload();
  }, [desk, isFocused, version]);
  useEffect(() => {
    const stopListening = onBackground(desk.saveNow);
    return () => {
      // The listener goes first, so that saveNow can't be called on a desk that is already closed.
      stopListening();
      desk.close();
    };
  }, [desk]);
  return [desk, session];
}
