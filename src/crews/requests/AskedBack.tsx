import {router} from 'expo-router';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {undoTexts} from './inbox-card';
import {lineText, requestTitle} from './request-lines';

/** Among the requests that wait: an accepted one that the crew wants back, to be decided in the record. */
export function AskedBack({req}: {req: OwnerRequest}) {
  const undo = undoTexts(req);
  return (
    <Card>
      <Title>{requestTitle(req)}</Title>
      <Muted>{req.brigade || 'Бригада'}</Muted>
      {req.lines.map((line, index) => (
        <Muted key={index}>{lineText(req, line)}</Muted>
      ))}
      {undo && <Body bold>{[undo.heading, undo.reason].filter(Boolean).join(': ')}</Body>}
      {undo?.failure && <Body danger>{undo.failure}</Body>}
      <Button
        title="Открыть запись"
        onPress={() => router.push({pathname: '/team/inbox/[id]', params: {id: req.id}})}
      />
    </Card>
  );
}
