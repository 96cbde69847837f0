import type {Dispatch, ReactElement, ReactNode, SetStateAction} from 'react';
import {useCallback, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import type {ReviewRow, ReviewStatus} from '#/domain';
import {bulk, markDisputed} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {CardSlice} from '#/ui/kit/Card';
import {PinnedFooter} from '#/ui/kit/PinnedFooter';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Body, IconText, Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import type {SourceNames} from './price-import';
import {pendingCount} from './review-row';
import {pricePerUnit, reviewSummary, sourceName} from './review-texts';
import type {DescribeRow} from './ReviewRowCard';
import {ReviewRowCard} from './ReviewRowCard';

type PriceReviewProps = {
  rows: readonly ReviewRow[];
  onChange: Dispatch<SetStateAction<readonly ReviewRow[]>>;
  onSave: () => void;
  onCancel: () => void;
  files?: SourceNames;
  describe?: DescribeRow;
  saveTitle?: string;
  cancelTitle?: string;
  /** What the host would save besides the rows. */
  extraCount?: number;
  countChanges?: (rows: readonly ReviewRow[]) => number;
  beforeActions?: ReactNode;
  /** Keeps the save button in view: nobody scrolls past a thousand cards for it. */
  pinSave?: boolean;
  /** With another number the cards forget what was typed in them. */
  round?: number;
  /** Puts the review among the rows of the host's `LongScreen`, so that only the cards in sight are drawn. */
  children: (review: readonly ReactElement[]) => ReactNode;
};

/** What needs an answer comes first. */
const SHOWN: readonly ReviewStatus[] = ['similar', 'change', 'new'];

/** Proposed prices, however many: nothing is saved that the user has not accepted. */
export function PriceReview({
  rows,
  onChange,
  onSave,
  onCancel,
  files,
  describe,
  saveTitle = 'Сохранить',
  cancelTitle = 'Отмена',
  extraCount = 0,
  countChanges = pendingCount,
  beforeActions,
  pinSave = false,
  round = 0,
  children,
}: PriceReviewProps) {
  const changeRow = useCallback(
    (changed: ReviewRow) =>
      onChange(old => markDisputed(old.map(row => (row.key === changed.key ? changed : row)))),
    [onChange],
  );
  const cards = SHOWN.flatMap(status => rows.filter(row => row.status === status)).map(row => (
    <SpacedRow key={`${round}:${row.key}`}>
      <ReviewRowCard row={row} files={files} describe={describe} onChange={changeRow} />
    </SpacedRow>
  ));
  const unchanged = useUnchanged(rows.filter(row => row.status === 'same'));
  const count = countChanges(rows);
  const save = (
    <Button
      title={count > 0 ? `${saveTitle} (${count})` : saveTitle}
      disabled={count === 0 && extraCount === 0}
      onPress={onSave}
    />
  );
  const screen = children([
    <Summary key="summary" rows={rows} />,
    ...cards,
    ...unchanged,
    <SpacedRow key="actions">
      <ButtonRow>
        <Button
          title="Принять всё"
          kind="secondary"
          onPress={() => onChange(old => bulk(old, 'all'))}
        />
        <Button
          title="Только новые"
          kind="secondary"
          onPress={() => onChange(old => bulk(old, 'new_only'))}
        />
      </ButtonRow>
      {beforeActions}
      {!pinSave && save}
      <Button title={cancelTitle} kind="secondary" onPress={onCancel} />
    </SpacedRow>,
  ]);
  return (
    <>
      {screen}
      {pinSave && <PinnedFooter>{save}</PinnedFooter>}
    </>
  );
}

function Summary({rows}: {rows: readonly ReviewRow[]}) {
  const {summary, unclear, unanswered} = reviewSummary(rows);
  return (
    <SpacedRow>
      <Muted>{summary}</Muted>
      {unclear && (
        <IconText icon="triangle-alert" tone="warn">
          {unclear}
        </IconText>
      )}
      {unanswered && <Body>{unanswered}</Body>}
    </SpacedRow>
  );
}

/** The card of the works that stay as they are, folded at first. */
function useUnchanged(rows: readonly ReviewRow[]) {
  const [open, setOpen] = useState(false);
  if (rows.length === 0) return [];
  const listed = open ? rows : [];
  return [
    <CardSlice key="unchanged" first last={!open}>
      <View style={styles.unchanged}>
        <Body bold>{`Без изменений - ${rows.length}`}</Body>
        <TextLink
          title={open ? 'Свернуть' : 'Показать'}
          expanded={open}
          onPress={() => setOpen(!open)}
        />
      </View>
    </CardSlice>,
    ...listed.map((row, index) => (
      <CardSlice key={row.key} last={index === listed.length - 1}>
        <View>
          <Body>{row.name}</Body>
          <Muted>{[pricePerUnit(row), sourceName(row)].filter(Boolean).join('. ')}</Muted>
        </View>
      </CardSlice>
    )),
  ];
}

const styles = StyleSheet.create({
  unchanged: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'space-between',
  },
});
