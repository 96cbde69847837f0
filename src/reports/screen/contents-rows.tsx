import type {ReactElement} from 'react';
import {CardSlice} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';
import {ReportNotes} from './ReportNotes';
import type {ContentsCard} from './shown-blocks';

/** What the customer will read, as one card that is drawn as it is scrolled. */
export function contentsRows({empty, sections, total, notes}: ContentsCard): ReactElement[] {
  return [
    <CardSlice key="contents" first>
      <Title>В отчёте</Title>
      {empty && <Muted>{empty}</Muted>}
    </CardSlice>,
    ...sections.flatMap(({title, subtotal, rows}) => [
      <CardSlice key={title}>
        <Row strong label={title} value={subtotal} />
      </CardSlice>,
      ...rows.map(({text, amount}, index) => (
        <CardSlice key={`${title} ${index}`}>
          <Row secondary label={text} value={amount} />
        </CardSlice>
      )),
    ]),
    <CardSlice key="total" last>
      <Row strong label="Итого" value={total} />
      <ReportNotes notes={notes} />
    </CardSlice>,
  ];
}
