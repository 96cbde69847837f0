/*
 * Edits the two ends of a draft's period as typed text, and offers to move the end when unbilled
 * work or material follows it. The typed dates live in the session: onType sends one end at a
 * time, and the new value returns through the props. The end is parsed here just for the query
 * about what comes later.
 */
import {formatDate, parseRuDate} from '#/domain';
import {moreUntil} from '#/reports/lines/never-billed';
import type {SentPeriod} from '#/reports/records/records';
import {openOther} from '#/reports/session/questions';
import type {ReportSession} from '#/reports/session/transitions';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Title, Warning} from '#/ui/kit/Text';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {ReportNotes} from './ReportNotes';
import type {ViewNote} from './shown-blocks';

type PeriodCardProps = {
  session: ReportSession;
  today: string;
  notes: readonly ViewNote[];
  overlap: SentPeriod | null;
  onOpen: (id: string) => void;
  onType: (dates: {from?: string; to?: string}) => void;
};

/** The days that a draft bills. */
export function PeriodCard(props: PeriodCardProps) {
  const {session, today, notes, overlap, onOpen, onType} = props;
  const {from, to} = session;
  const db = useWorkspaceDb();
  const objectId = session.head?.object_id;
  // While the date is half typed there is nothing to parse, so the query below gives null and the
  // offer to extend disappears until the end is a date again.
  const until = parseRuDate(to);
  // today is not read inside, but it is a dependency so that the question is put again when the
  // day changes; new Date() alone would not cause that.
  const [more] = useDbQuery(
    () => (objectId && until ? moreUntil(db, objectId, until, new Date()) : null),
    [db, objectId, until, today],
  );
  return (
    <Card>
      <Title>Период</Title>
      <DateField label="С" state={dateState(from, typed => onType({from: typed}))} max={today} />
      <DateField label="По" state={dateState(to, typed => onType({to: typed}))} max={today} />
      {more && (
        <>
          <Warning text={`После ${to} есть ещё работа или материал, которых нет в отчётах.`} />
          <Button
            title={`Продлить по ${more === today ? 'сегодня' : formatDate(more)}`}
            kind="secondary"
            onPress={() => onType({to: formatDate(more)})}
          />
        </>
      )}
      <ReportNotes notes={notes} />
      {overlap && (
        <Button title={openOther(overlap)} kind="secondary" onPress={() => onOpen(overlap.id)} />
      )}
    </Card>
  );
}
