/*
 * Draws the state of the sync: `syncView` turns it into lines and tells which buttons are needed,
 * and the kind of a line sets its look. Records that are held back follow the lines, each leading
 * to its own screen where it has one.
 */
import {router} from 'expo-router';
import type {TeamStatusView} from '#/sync/sync-status';
import {requestTeamRetry} from '#/team/hosts/team-sync';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {syncView} from './sync-view';
import type {ObjectStatus, SyncedRecord} from './synced-record';

type TeamSyncStatusProps = Partial<ObjectStatus> & {view: TeamStatusView};

const toAccount = () => router.push({pathname: '/account', params: {back: '1'}});

/** Whether the web cabinet has what the phone has. */
export function TeamSyncStatus({view, held = [], clash}: TeamSyncStatusProps) {
  const {lines, retry, needsSignIn} = syncView(view, clash);
  const texts = lines.map(({kind, text}) =>
    kind === 'note' ? (
      <Muted key={text}>{text}</Muted>
    ) : (
      <Body key={text} bold={kind === 'title'} danger={kind === 'alarm'}>
        {text}
      </Body>
    ),
  );
  // A single line stands bare, without a card. The held records and the buttons come after this
  // return, so they are drawn only when the view has some other number of lines.
  if (lines.length === 1) return texts;
  return (
    <Card>
      {texts}
      {view.status !== 'conflict' &&
        held.map(record => <HeldRecord key={record.name} {...record} />)}
      {needsSignIn && <Button title="Войти в аккаунт" onPress={toAccount} />}
      {retry && <Button title={retry} kind="secondary" onPress={requestTeamRetry} />}
    </Card>
  );
}

/** Leads to where the record is put right. */
function HeldRecord({name, opening}: SyncedRecord) {
  // Without an `opening` there is nowhere to go, so the name is plain text.
  if (!opening) return <Body>{name}</Body>;
  const open = () => router.push(opening);
  return <Button title={`Открыть: ${name}`} kind="secondary" onPress={open} />;
}
