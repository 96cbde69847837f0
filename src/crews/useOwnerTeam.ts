/*
 * Binds one OwnerTeam to a React screen. The hook builds it from the workspace, rerenders on its
 * snapshots, tells it when the screen is mounted and focused, and returns its state, its actions
 * and a few values derived from the local database.
 */
import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useMemo, useSyncExternalStore} from 'react';
import {seedDeps} from '#/db/app-db';
import {scopedKeloClient} from '#/server/clients';
import {freeSlots} from '#/team/crews/crew-rows';
import {OwnerTeam, teamObjects} from '#/team/crews/owner-team';
import {unbilledWork} from '#/team/owner/payouts/unbilled-work';
import {appAlert} from '#/ui/dialogs/app-alert';
import {sendText} from '#/ui/dialogs/send-text';
import {showError} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import type {Workspace} from '#/ui/workspace/context';
import {useWorkspace} from '#/ui/workspace/context';

export type OwnerTeamView = ReturnType<typeof useOwnerTeam>;

function ownerTeamOf({db, account}: Workspace): OwnerTeam {
  // Without an account the session is null, yet the team is still built, so the hook has the same
  // shape either way.
  return new OwnerTeam({
    db,
    deps: seedDeps,
    session: account === null ? null : {account, client: scopedKeloClient(account)},
    showError,
    appAlert,
    // The code stands on the crew's card, whatever becomes of the sheet.
    share: text => sendText(text, () => {}),
    unbilledWork: (crews, objectIds) => unbilledWork(db, crews, objectIds),
  });
}

/** The owner's crews for one screen: loaded whenever it comes into sight, and anew for another account. */
export function useOwnerTeam() {
  const w = useWorkspace();
  // Everything below hangs on this identity: a new workspace gives a new team, and the
  // subscription and both effects move over to it.
  const team = useMemo(() => ownerTeamOf(w), [w]);
  const state = useSyncExternalStore(team.subscribe, team.getSnapshot);
  const [objects] = useDbQuery(() => teamObjects(w.db), [w.db]);
  useEffect(() => {
    team.setShown(true);
    // Runs on unmount and also when the team is replaced, so the old one does not go on counting
    // as shown.
    return () => team.setShown(false);
  }, [team]);
  // The void keeps the result of the load from being taken for a cleanup function.
  useFocusEffect(useCallback(() => void team.loadOnFocus(), [team]));

  return {
    ...state,
    api: team.api,
    ensureSpace: team.ensureSpace,
    task: team.task,
    ask: team.ask,
    load: team.load,
    saveOwnerName: team.saveOwnerName,
    createInvite: team.createInvite,
    reissueInvite: team.reissueInvite,
    cancelInvite: team.cancelInvite,
    shareCode: team.shareCode,
    rename: team.rename,
    recolor: team.recolor,
    setScope: team.setScope,
    revoke: team.revoke,
    w,
    objects,
    slots: freeSlots(state.rows),
    // An id that is not among the team's objects gets a fixed phrase, so the caller always has
    // text to show.
    objectName: (id: string) =>
      objects.find(object => object.id === id)?.name ?? 'объект закрыт для бригад',
  };
}
