import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {teamExclusive} from '#/team/hosts/team-sync';
import {finishUnaccept} from '#/team/owner/inbox/unaccept';
import {appAlert} from '#/ui/dialogs/app-alert';
import {FormError} from '#/ui/errors/form-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import type {UndoTexts} from './inbox-card';
import {inboxFlags} from './inbox-card';
import type {OwnerSession} from './owner-session';
import type {Decisions} from './useDecisions';

type UndoCardProps = Decisions & {session: OwnerSession; req: OwnerRequest; texts: UndoTexts};

/** An acceptance that the crew or the web cabinet wants undone. */
export function UndoCard({session: {db, client, space}, req, texts, busy, run}: UndoCardProps) {
  const [answer, setAnswer] = useState<string | null>(null);
  useLossQuestion(Boolean(answer?.trim()));
  const {fixing, asked} = inboxFlags(req);
  const secondary = {kind: 'secondary', disabled: busy} as const;

  const reverse = async (request: OwnerRequest, failure: string) => {
    const result = await teamExclusive(() =>
      finishUnaccept(db, client.team, space, request, seedDeps),
    );
    if (result === 'failed') throw new FormError(`${failure} - причина на записи`);
  };
  const undo = async () =>
    reverse(await client.team.unaccept(space, req.id), 'Отменить приёмку не вышло');
  const askToUndo = () =>
    appAlert(
      'Отменить приёмку?',
      'Запись уйдёт из вашего учёта и снова будет ждать приёмки. Бригада сможет её изменить.',
      [
        {text: 'Нет', style: 'cancel'},
        {text: 'Отменить приёмку', style: 'destructive', onPress: () => run(undo)},
      ],
    );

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
          onPress={() => run(() => reverse(req, 'Исправить не вышло'))}
        />
      )}
      {!fixing && answer === null && (
        <>
          <Button title="Отменить приёмку" disabled={busy} onPress={askToUndo} />
          {asked && <Button {...secondary} title="Оставить" onPress={() => setAnswer('')} />}
        </>
      )}
      {!fixing && answer !== null && (
        <>
          <Field label="Ответ бригаде (можно пусто)" value={answer} onChangeText={setAnswer} />
          <Button
            title="Оставить приёмку"
            disabled={busy}
            onPress={() => run(() => client.team.keepAccepted(space, req.id, answer.trim()))}
          />
          <Button {...secondary} title="Отмена" onPress={() => setAnswer(null)} />
        </>
      )}
    </Card>
  );
}
