import {parseRuDate} from '#/domain';
import type {ReportSession} from '#/reports/session/transitions';
import {DateField} from '#/ui/dates/DateField';
import {Card} from '#/ui/kit/Card';
import {Title} from '#/ui/kit/Text';
import {ReportNotes} from './ReportNotes';
import type {ViewNote} from './shown-blocks';

type PeriodCardProps = {
  session: ReportSession;
  today: string;
  notes: readonly ViewNote[];
  onType: (dates: {from?: string; to?: string}) => void;
};

/** The days that a draft bills. */
export function PeriodCard({session: {from, to}, today, notes, onType}: PeriodCardProps) {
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
    </Card>
  );
}
