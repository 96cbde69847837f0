import type {TeamStatusView} from '#/sync/sync-status';
import {requestTeamRetry} from '#/team/hosts/team-sync';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {syncView} from './sync-view';

type TeamSyncStatusProps = {view: TeamStatusView; onRetry: () => void};

/** Gives the pass time to begin before its outcome is read. */
const READ_AGAIN_MS = 1500;

/** Whether the web cabinet has what the phone has. */
export function TeamSyncStatus({view, onRetry}: TeamSyncStatusProps) {
  const {lines, retry} = syncView(view);
  const texts = lines.map(({kind, text}) =>
    kind === 'note' ? (
      <Muted key={text}>{text}</Muted>
    ) : (
      <Body key={text} bold={kind === 'title'} danger={kind === 'alarm'}>
        {text}
      </Body>
    ),
  );
  if (!retry) return texts;
  const tryAgain = () => {
    requestTeamRetry();
    setTimeout(onRetry, READ_AGAIN_MS);
  };
  return (
    <Card>
      {texts}
      <Button title={retry} kind="secondary" onPress={tryAgain} />
    </Card>
  );
}
