import {useSyncExternalStore} from 'react';
import {appDb} from '#/db/app-db';
import {readOr} from '#/db/read-or';
import {syncedRecord} from '#/entry/object/crews/synced-record';
import {TeamSyncStatus} from '#/entry/object/crews/TeamSyncStatus';
import type {FirstPull} from '#/sync/pass/pull/first-pull';
import {firstPullProgress, firstPullView, onFirstPull} from '#/sync/pass/pull/first-pull';
import {ANOTHERS_BOOKS} from '#/sync/pass/space';
import {teamStatusView} from '#/sync/sync-status';
import {requestTeamRetry} from '#/team/hosts/team-sync';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';

/** While the books of the account are on their way to a new device, how far they are. */
export function useFirstPull(): FirstPull | null {
  const progress = useSyncExternalStore(onFirstPull, () => firstPullProgress(appDb));
  const [view] = useDbQuery(() => readOr(null, () => firstPullView(appDb, progress)), [progress]);
  return view;
}

export function FirstPullCard({title, text, isBrokenOff}: FirstPull) {
  return (
    <Card>
      <Title>{title}</Title>
      <Muted>{text}</Muted>
      {isBrokenOff && (
        <Button title="Загрузить сейчас" kind="secondary" onPress={requestTeamRetry} />
      )}
    </Card>
  );
}

/** What only the owner's tap ends. Whose the books are is told elsewhere. */
export function StoppedSyncCard() {
  const [stopped] = useDbQuery(
    () =>
      readOr(null, () => {
        const view = teamStatusView(appDb);
        if (view.status !== 'conflict' || view.lastError === ANOTHERS_BOOKS) return null;
        return {view, clash: view.clash && (syncedRecord(appDb, view.clash)?.name ?? null)};
      }),
    [],
  );
  return stopped && <TeamSyncStatus {...stopped} />;
}
