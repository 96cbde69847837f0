import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useRef, useState, useSyncExternalStore} from 'react';
import {seedDeps} from '#/db/app-db';
import {onBackground} from '#/platform/app-state';
import {askToKeepEdits} from '#/reports/session/questions';
import type {ReportDesk} from '#/reports/session/task-runner';
import {openReportDesk} from '#/reports/session/task-runner';
import type {ReportSession} from '#/reports/session/transitions';
import {isDraft} from '#/reports/session/transitions';
import {attempt} from '#/ui/errors/show-error';
import {useLeaveGuard} from '#/ui/hooks/useLeaveGuard';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';

/** The report on its screen; whatever is changed here gets into the books before the screen goes. */
export function useReportDesk(objectId: string, id: string): [ReportDesk, ReportSession] {
  const db = useWorkspaceDb();
  const {appAlert} = useWorkspaceActions();
  const goOn = useRef(() => {});
  const [desk] = useState(() =>
    openReportDesk(db, {objectId, id}, seedDeps, {
      attempt,
      askToKeepEdits: () =>
        askToKeepEdits(appAlert, {
          drop: () => desk.tell({type: 'editsDropped'}),
          keep: () => desk.tell({type: 'editsKept', leaving: true}),
        }),
      leave: () => goOn.current(),
      goBack: () => leave({pathname: '/report/[objectId]', params: {objectId}}),
    }),
  );
  const session = useSyncExternalStore(desk.subscribe, desk.session);
  const isHeld = session.dirty && !isDraft(session);
  const letGo = useLeaveGuard(isHeld, () => desk.tell({type: 'leaving'}));
  useEffect(() => {
    goOn.current = letGo;
  }, [letGo]);
  useFocusEffect(useCallback(() => desk.reload(), [desk]));
  useEffect(() => {
    const stopListening = onBackground(desk.saveNow);
    return () => {
      stopListening();
      desk.saveNow();
    };
  }, [desk]);
  return [desk, session];
}
