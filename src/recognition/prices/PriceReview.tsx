import type {Dispatch, ReactNode, SetStateAction} from 'react';
import {useCallback, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import type {ReviewRow, ReviewStatus} from '#/domain';
import {bulk} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {CardSlice} from '#/ui/kit/Card';
import {LongScreen} from '#/ui/kit/LongScreen';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Body, IconText, Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {pendingCount} from './review-row';
import {perUnit, reviewSummary, sourceName} from './review-texts';
import {ReviewRowCard} from './ReviewRowCard';
import type {SourceNames} from './Variants';

type PriceReviewProps = {
  rows: readonly ReviewRow[];
  onChange: Dispatch<SetStateAction<readonly ReviewRow[]>>;
  onSave: () => void;
  onCancel: () => void;
  files?: SourceNames;
  saveTitle?: string;
  cancelTitle?: string;
  /** Stands above the rows. */
  children?: ReactNode;
};

/** What needs an answer comes first. */
const SHOWN: readonly ReviewStatus[] = ['similar', 'change', 'new'];

/** A screen with proposed prices, however many: nothing is saved that the user has not accepted. */
export function PriceReview({
  rows,
  onChange,
  onSave,
  onCancel,
  files,
  saveTitle = 'Сохранить',
  cancelTitle = 'Отмена',
  children,
}: PriceReviewProps) {
  const changeRow = useCallback(
    (changed: ReviewRow) =>
      onChange(old => old.map(row => (row.key === changed.key ? changed : row))),
    [onChange],
  );
  const {summary, unclear, unanswered} = reviewSummary(rows);
  const cards = SHOWN.flatMap(status => rows.filter(row => row.status === status)).map(row => (
    <SpacedRow key={row.key}>
      <ReviewRowCard row={row} files={files} onChange={changeRow} />
    </SpacedRow>
  ));
  const unchanged = useUnchanged(rows.filter(row => row.status === 'same'));
  const count = pendingCount(rows);
  return (
    <LongScreen
      rows={[...cards, ...unchanged]}
      foot={
        <>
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
          <Button
            title={count > 0 ? `${saveTitle} (${count})` : saveTitle}
            disabled={count === 0}
            onPress={onSave}
          />
          <Button title={cancelTitle} kind="secondary" onPress={onCancel} />
        </>
      }
    >
      {children}
      <Muted>{summary}</Muted>
      {unclear && (
        <IconText icon="triangle-alert" tone="warn">
          {unclear}
        </IconText>
      )}
      {unanswered && <Body>{unanswered}</Body>}
    </LongScreen>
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
          <Muted>{[perUnit(row), sourceName(row)].filter(Boolean).join('. ')}</Muted>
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
