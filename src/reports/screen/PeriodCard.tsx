import {parseRuDate} from '#/domain';
import type {SentPeriod} from '#/reports/records/records';
import {openOther} from '#/reports/session/questions';
import type {ReportSession} from '#/reports/session/transitions';
import {DateField} from '#/ui/dates/DateField';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Title} from '#/ui/kit/Text';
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
  const dateState = (text: string, setText: (typed: string) => void) => ({
    text,
    setText,
    iso: parseRuDate(text),
  });
  return (
    <Card>
      <Title>Период</Title>
      <DateField label="С" state={dateState(from, typed => onType({from: typed}))} max={today} />
      <DateField label="По" state={dateState(to, typed => onType({to: typed}))} max={today} />
      <ReportNotes notes={notes} />
      {overlap && (
        <Button title={openOther(overlap)} kind="secondary" onPress={() => onOpen(overlap.id)} />
      )}
    </Card>
  );
}
