import type {ReactElement, ReactNode, RefObject} from 'react';
import {useCallback, useRef, useState} from 'react';
import {View} from 'react-native';
import type {ReviewRow, ReviewStatus} from '#/domain';
import {bulk, disputedRows, openRows, pricePerUnit} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import type {RowScroller} from '#/ui/kit/LongScreen';
import {PinnedFooter} from '#/ui/kit/PinnedFooter';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Body, Muted, Warning} from '#/ui/kit/Text';
import type {SourceNames} from './price-import';
import type {ChangeCounts} from './review-row';
import {countChanges} from './review-row';
import {reviewSummary, sourceName} from './review-texts';
import type {DescribeRow} from './ReviewRowCard';
import {ReviewRowCard} from './ReviewRowCard';
import {sharedQuestions} from './shared-questions';
import {useFoldedList} from './useFoldedList';

type PriceReviewProps = {
  rows: readonly ReviewRow[];
  onChange: (edit: (old: readonly ReviewRow[]) => readonly ReviewRow[]) => void;
  onSave: () => void;
  onCancel: () => void;
  files?: SourceNames;
  describe?: DescribeRow;
  saveTitle: string;
  cancelTitle?: string;
  /** What the host would save besides the rows. */
  extraCount?: number;
  toSave?: (rows: readonly ReviewRow[]) => ChangeCounts;
  beforeActions?: ReactNode;
  /**
   * Keeps the save button in view: nobody scrolls past a thousand cards for it. Above it stands the
   * way to what has no answer yet, so the host hands the scroller to its `LongScreen`.
   */
  pinSave: boolean;
  /** Stands below the pinned save button. */
  wayOn?: ReactNode;
  /** With another number the cards forget what was typed in them. */
  round?: number;
  /** Puts the review among the rows of the host's `LongScreen`, so that only the cards in sight are drawn. */
  children: (review: readonly ReactElement[], scroller: RefObject<RowScroller | null>) => ReactNode;
};

/** What most often needs an answer comes first. */
const SHOWN: readonly ReviewStatus[] = ['similar', 'change', 'new'];

function placesOf(rows: readonly ReviewRow[], open: ReadonlySet<ReviewRow>) {
  const byStatus = SHOWN.flatMap(status => rows.filter(row => row.status === status));
  const listed = [true, false].flatMap(own => byStatus.filter(row => open.has(row) === own));
  return new Map(listed.map(({key}, place) => [key, place]));
}

function changesBulk(rows: readonly ReviewRow[], mode: 'all' | 'new_only'): boolean {
  return bulk(rows, mode).some((row, index) => row.accept !== rows[index]?.accept);
}

/** Proposed prices, however many: nothing is saved that the user has not accepted. */
export function PriceReview({
  rows,
  onChange,
  onSave,
  onCancel,
  files,
  describe,
  saveTitle,
  cancelTitle = 'Отмена',
  extraCount = 0,
  toSave = countChanges,
  beforeActions,
  pinSave,
  wayOn,
  round = 0,
  children,
}: PriceReviewProps) {
  const changeRow = useCallback(
    (changed: ReviewRow) =>
      onChange(old => old.map(row => (row.key === changed.key ? changed : row))),
    [onChange],
  );
  const scroller = useRef<RowScroller>(null);
  const keyOf = (row: ReviewRow) => `${round}:${row.key}`;
  const disputed = disputedRows(rows);
  const open = openRows(rows, disputed);
  // Of the questions that a round opens with, none is far down the list, and no answer moves a card.
  const [order, setOrder] = useState(() => ({round, places: placesOf(rows, open)}));
  if (order.round !== round) setOrder({round, places: placesOf(rows, open)});
  const placeOf = ({key}: ReviewRow) => order.places.get(key) ?? rows.length;
  const listed = rows
    .filter(({status}) => status !== 'same')
    .sort((a, b) => placeOf(a) - placeOf(b));
  const cards = listed.map(row => (
    <SpacedRow key={keyOf(row)}>
      <ReviewRowCard
        row={row}
        disputed={disputed.has(row)}
        files={files}
        describe={describe}
        onChange={changeRow}
      />
    </SpacedRow>
  ));
  const unchanged = useFoldedList({
    title: 'Без изменений',
    lines: rows
      .filter(({status}) => status === 'same')
      .map(row => <Unchanged key={row.key} row={row} />),
  });
  const counts = toSave(rows);
  const count = counts.added + (counts.joined ?? 0) + counts.replaced;
  const hasChanges = count > 0 || extraCount > 0;
  // What is left after saving are questions, which no button answers all at once.
  const bulkButton = (title: string, mode: 'all' | 'new_only') =>
    changesBulk(rows, mode) && (
      <Button title={title} kind="secondary" onPress={() => onChange(old => bulk(old, mode))} />
    );
  const acceptAll = bulkButton('Принять всё', 'all');
  const newOnly = bulkButton('Только новые', 'new_only');
  const firstOpen = pinSave && listed.find(row => open.has(row));
  const shared = sharedQuestions(rows, onChange, files);
  const save = (
    <Button
      title={
        count > 0 ? `${saveTitle} (${count})` : hasChanges || open.size > 0 ? saveTitle : 'Готово'
      }
      kind={firstOpen ? 'secondary' : 'primary'}
      disabled={!hasChanges && open.size > 0}
      onPress={onSave}
    />
  );
  const screen = children(
    [
      <Summary key="summary" rows={rows} counts={counts} open={open} />,
      ...shared.map(({card}) => card),
      ...cards,
      ...unchanged,
      <SpacedRow key="actions">
        {acceptAll && newOnly ? (
          <ButtonRow>
            {acceptAll}
            {newOnly}
          </ButtonRow>
        ) : (
          acceptAll || newOnly
        )}
        {beforeActions}
        {!pinSave && save}
        <Button title={cancelTitle} kind="secondary" onPress={onCancel} />
      </SpacedRow>,
    ],
    scroller,
  );
  return (
    <>
      {screen}
      {pinSave && (
        <PinnedFooter>
          {firstOpen && (
            <Button
              title={`Ответить на вопросы (${open.size})`}
              onPress={() =>
                scroller.current?.show(
                  shared.find(({asks}) => asks(firstOpen))?.key ?? keyOf(firstOpen),
                )
              }
            />
          )}
          {save}
          {wayOn}
        </PinnedFooter>
      )}
    </>
  );
}

type SummaryProps = {
  rows: readonly ReviewRow[];
  counts: ChangeCounts;
  open: ReadonlySet<ReviewRow>;
};

function Summary({rows, counts, open}: SummaryProps) {
  const {summary, unclear, unanswered} = reviewSummary(rows, counts, open);
  return (
    <SpacedRow>
      <Muted>{summary}</Muted>
      <Warning text={unclear} />
      {unanswered && <Body>{unanswered}</Body>}
    </SpacedRow>
  );
}

function Unchanged({row}: {row: ReviewRow}) {
  return (
    <View>
      <Body>{row.name}</Body>
      <Muted>{[pricePerUnit(row), sourceName(row)].filter(Boolean).join('. ')}</Muted>
    </View>
  );
}
