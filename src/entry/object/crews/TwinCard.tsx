/*
 * Offers to move today's entries from the user's own object to a crew's object that resembles it.
 * `askToMove` only plans the move and asks; `move` does the writing once the user agrees, then
 * requests a sync and tells how many entries went and how many stayed.
 */
import {seedDeps} from '#/db/app-db';
import {bookDay} from '#/domain';
import {deviceSha1} from '#/sync/files/device-files';
import {requestMemberSync} from '#/team/hosts/team-sync';
import {moveTodayToBrigade, planMoveToBrigade} from '#/team/member/routing/move';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {usePalette} from '#/ui/theme';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import type {Twin} from './twin';
import {moveQuestion} from './twin';

type TwinCardProps = {objectId: string; twin: Twin | null};

/** Offers to pass today's work on to the owner of the crew's object that was probably meant. */
export function TwinCard({objectId, twin}: TwinCardProps) {
  const db = useWorkspaceDb();
  const palette = usePalette();
  const {appAlert} = useWorkspaceActions();
  const [busy, run] = useBusy();
  // With no entries today there is nothing to move, even if a twin was found.
  if (!twin || twin.today === 0) return null;
  const {object, today} = twin;

  // The sync is requested after the move has finished, so that the moved entries are there for it;
  // if the move throws, neither the sync nor the message follows. With 3 moved and 1 kept the
  // message tells both numbers, and with none kept the second sentence is left out.
  const move = async (date: string) => {
    const deps = {...seedDeps, sha1: deviceSha1};
    const {moved, kept} = await moveTodayToBrigade(db, objectId, object, date, deps);
    requestMemberSync();
    const left = kept.length > 0 ? ` В личном учёте осталось: ${kept.length}.` : '';
    appAlert('Перенесено', `Записей: ${moved}. Они в «Объекты → ${object.name}».${left}`);
  };
  // The day is taken once and handed on to `move`, so the question and the move concern the same
  // day even when the answer comes after midnight. When the plan doesn't allow the move, only its
  // text is shown and there is nothing to confirm.
  const askToMove = () => {
    const date = bookDay(new Date());
    const {text, canMove} = moveQuestion(planMoveToBrigade(db, objectId, object, date));
    if (!canMove) return appAlert('Перенести не получится', text);
    appAlert('Перенести владельцу?', text, [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Перенести', onPress: () => run(() => move(date))},
    ]);
  };
  return (
    <Card style={{backgroundColor: palette.bronzeTint}}>
      <Body bold>Это объект бригады?</Body>
      <Muted>
        {`У бригады «${object.brigade || object.space_name}» есть объект «${object.name}». Записи по нему должны уходить владельцу, а сегодняшние (${today}) легли в ваш личный учёт.`}
      </Muted>
      <Button
        title="Перенести запись владельцу"
        disabled={busy}
        onPress={() => attempt(askToMove)}
      />
    </Card>
  );
}
