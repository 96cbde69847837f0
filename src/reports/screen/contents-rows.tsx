/*
 * Turns the contents of a report into slices of one card: a heading, each section with its rows,
 * and the total with the notes. The result is an array, so the caller can spread it among the
 * other rows of its list.
 */
import type {ReactElement} from 'react';
import {Fragment} from 'react';
import {cardSlices} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';
import {ReportNotes} from './ReportNotes';
import type {ContentsCard} from './shown-blocks';

/** What the customer will read, as one card that is drawn as it is scrolled. */
export function contentsRows({empty, sections, total, notes}: ContentsCard): ReactElement[] {
  // Section titles serve as keys and so must differ; rows add their index, because two of them may
  // read the same.
  return cardSlices([
    <Fragment key="contents">
      <Title>В отчёте</Title>
      {empty && <Muted>{empty}</Muted>}
    </Fragment>,
    ...sections.flatMap(({title, subtotal, rows}) => [
      <Row key={title} strong label={title} value={subtotal} />,
      ...rows.map(({text, amount}, index) => (
        <Row key={`${title} ${index}`} secondary label={text} value={amount} />
      )),
    ]),
    <Fragment key="total">
      <Row strong label="Итого" value={total} />
      <ReportNotes notes={notes} />
    </Fragment>,
  ]);
}
