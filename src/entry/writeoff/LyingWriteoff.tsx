/*
 * Lets the user write off what was used up of the material lying on an object. The lines are read
 * by readLying, filled in by hand or by one of the buttons at the top, and booked by bookLying;
 * moving the leftovers is offered as the other way out.
 */
import {moveLeftovers} from '#/entry/object/move-leftovers';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Muted} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {bookLying, readLying} from './open-writeoff';
import {allUsed, usedByNorm, usedLines} from './writeoff-form';
import {WriteoffsForm} from './WriteoffsForm';

/** What lies on the object: the user says how much of it was used up, and the rest stays or is moved. */
export function LyingWriteoff({objectId, date}: {objectId: string; date: string | undefined}) {
  const db = useWorkspaceDb();
  const form = useFollowedForm(readLying(db, objectId, date));
  // No form means that there is nothing of one's own left there to write off.
  if (!form) {
    return <EmptyScreen title="Списывать нечего" hint="Своего материала на объекте больше нет." />;
  }
  // All of it goes one way, or the user says how much of each.
  const isBegun = usedLines(form.fields.lines).length > 0;
  // Every button here is disabled as soon as some line counts as used, so a shortcut can't
  // overwrite quantities already typed. The one for norms appears only if at least one line has a
  // norm to fill in.
  const start = (
    <Card>
      <Muted>
        Впишите, сколько израсходовано сверх списанного с работами: это войдёт в отчёт заказчику.
        Материал для работ, которые ещё впереди, не списывайте: он останется на объекте.
      </Muted>
      {form.fields.lines.some(line => line.byNorm) && (
        <Button
          title="По нормам работ без материала"
          disabled={isBegun}
          onPress={() => form.change(old => ({...old, lines: usedByNorm(old.lines)}))}
        />
      )}
      <Button
        title="Израсходовано всё"
        kind="secondary"
        disabled={isBegun}
        onPress={() => form.change(old => ({...old, lines: allUsed(old.lines)}))}
      />
      <Button
        title="Переместить остатки"
        icon="arrow-left-right"
        kind="secondary"
        disabled={isBegun}
        onPress={() => moveLeftovers(db, objectId)}
      />
    </Card>
  );
  // An empty string from the booking counts as not saved; any other result counts as done.
  return (
    <WriteoffsForm
      form={form}
      write={bookLying}
      save={book => book() !== ''}
      close={() => leave('/')}
      start={start}
    />
  );
}
