/*
 * Lets the owner answer a wish to undo an acceptance. While a fix is under way it can only be
 * applied at once; otherwise he undoes the acceptance or keeps it, and an open reply replaces both
 * buttons with a field. Each action that changes something goes through run.
 */
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import type {Remark} from '#/widgets/forms/useRemarks';
import type {UndoTexts} from './inbox-card';
import {inboxFlags} from './inbox-card';
import {askToUndo, reverse} from './undo';
import type {RequestProps} from './useDecisions';

type UndoCardProps = RequestProps & {texts: UndoTexts; answer: Remark};

/** An acceptance that the crew or the web cabinet wants undone. */
export function UndoCard({session, req, texts, answer, busy, run}: UndoCardProps) {
  const {client, space} = session;
  // Null means that no reply is open, while an empty string is an open reply with nothing in it
  // yet.
  const {text, write, close} = answer;
  // Being asked changes what «Оставить» does: it opens the reply first, whereas after a mere
  // failure it keeps the acceptance at once. The reply is trimmed, may be empty, and closes only
  // after the server has answered, so a failed call leaves the text in the field.
  const {fixing, asked} = inboxFlags(req);
  const secondary = {kind: 'secondary', disabled: busy} as const;
  return (
    <Card>
      <Body bold>{texts.heading}</Body>
      {texts.reason && <Muted>{texts.reason}</Muted>}
      {texts.failure && <Body danger>{texts.failure}</Body>}
      {texts.progress && <Muted>{texts.progress}</Muted>}
      {fixing && (
        <Button
          {...secondary}
          title="Применить сейчас"
          onPress={() => run(() => reverse(session, req, 'Исправить не вышло'))}
        />
      )}
      {!fixing && text === null && (
        <>
          <Button
            title="Отменить приёмку"
            disabled={busy}
            onPress={() => askToUndo(session, req, run)}
          />
          {(asked || texts.failure) && (
            <Button
              {...secondary}
              title="Оставить"
              onPress={() =>
                asked ? write('') : run(() => client.team.keepAccepted(space, req.id))
              }
            />
          )}
        </>
      )}
      {!fixing && text !== null && (
        <>
          <Field label="Ответ бригаде (можно пусто)" value={text} onChangeText={write} />
          <Button
            title="Оставить приёмку"
            disabled={busy}
            onPress={() =>
              run(() => client.team.keepAccepted(space, req.id, text.trim()).then(close))
            }
          />
          <Button {...secondary} title="Отмена" onPress={close} />
        </>
      )}
    </Card>
  );
}
