/*
 * Lists the changes from the web cabinet that failed on one object, each with its name, reason and
 * time. The query reads the failures along with the names of the records they concern, and
 * `LongScreen` gets the finished rows. The note above them tells what to do, or that there are no
 * errors.
 */
import {formatMoment} from '#/domain';
import {cabinetFailures} from '#/team/owner/cabinet';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {LongScreen} from '#/ui/kit/LongScreen';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Body, Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {syncedRecord} from './synced-record';

/** What was done to the object on a computer and didn't get into the books, and why. */
export function CabinetFailuresScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  // A failure may have no record, or one that `syncedRecord` doesn't find; `subject` is then empty
  // and the card goes without that line.
  const [failures] = useDbQuery(
    () =>
      cabinetFailures(db, id).map(({record, ...failure}) => ({
        ...failure,
        subject: record && syncedRecord(db, record)?.name,
      })),
    [db, id],
  );
  const rows = failures.map(({id: key, name, subject, reason, at}) => (
    <SpacedRow key={key}>
      <Card>
        <Body bold>{name}</Body>
        {subject && <Body>{subject}</Body>}
        <Body>{reason}</Body>
        <Muted>{formatMoment(at)}</Muted>
      </Card>
    </SpacedRow>
  ));
  return (
    <LongScreen rows={rows}>
      <Muted>
        {rows.length > 0
          ? 'Этого телефон не записал. Если изменение ещё нужно, обновите страницу кабинета и внесите его снова.'
          : 'Ошибок нет.'}
      </Muted>
    </LongScreen>
  );
}
