/*
 * Tells on home how syncing stands: the progress of a first pull, a clash that was settled, and a
 * stop that needs the owner. The readings go to the app's own database, not to that of the
 * workspace in the context, and a null result means there is nothing to show. The first pull also
 * listens to a store outside React, so its view follows the progress; the other two cards read
 * without dependencies of their own.
 */
import {router} from 'expo-router';
import {useSyncExternalStore} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {readOr} from '#/db/read-or';
import {settledNote} from '#/entry/object/crews/settled-note';
import {syncedRecord} from '#/entry/object/crews/synced-record';
import {TeamSyncStatus} from '#/entry/object/crews/TeamSyncStatus';
import type {FirstPull} from '#/sync/pass/pull/first-pull';
import {firstPullProgress, firstPullView, onFirstPull} from '#/sync/pass/pull/first-pull';
import {putAwaySettled} from '#/sync/pass/rivals/settled-clashes';
import {ANOTHERS_BOOKS} from '#/sync/pass/space';
import {teamStatusView} from '#/sync/sync-status';
import {requestTeamRetry} from '#/team/hosts/team-sync';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Card} from '#/ui/kit/Card';
import {Body, Muted, Title} from '#/ui/kit/Text';

/** While the books of the account are on their way to a new device, how far they are. */
export function useFirstPull(): FirstPull | null {
  // React compares snapshots by identity, so the progress must stay the same value while nothing
  // has changed. Each new value is a dependency below and makes the view be read again.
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

/** One record after the other: what two of his devices have both changed is settled, and he is only told. */
export function SettledClashCard() {
  const [note] = useDbQuery(() => readOr(null, () => settledNote(appDb, seedDeps)), []);
  if (!note) return null;
  const {id, name, text, opening} = note;
  // Puts away the clash by the id of the note on screen, so another one that was settled meanwhile
  // is not dismissed unseen.
  const putAway = () => attempt(() => putAwaySettled(appDb, id));
  const understood = <Button title="Понятно" kind="secondary" onPress={putAway} />;
  return (
    <Card>
      <Body bold>Изменено на двух устройствах</Body>
      <Body>{name}</Body>
      <Muted>{text}</Muted>
      {opening ? (
        <ButtonRow>
          <Button
            title={opening.pathname === '/trash' ? 'Корзина' : 'Открыть'}
            kind="secondary"
            onPress={() => router.push(opening)}
          />
          {understood}
        </ButtonRow>
      ) : (
        understood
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
        // Statuses other than a conflict give no card here, and neither does a conflict over whose
        // books these are.
        if (view.status !== 'conflict' || view.lastError === ANOTHERS_BOOKS) return null;
        // A clash whose synced record is not found gets null for its name, so the status can still
        // be shown without it.
        return {view, clash: view.clash && (syncedRecord(appDb, view.clash)?.name ?? null)};
      }),
    [],
  );
  return stopped && <TeamSyncStatus {...stopped} />;
}
