import {memo, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import type {Money, ReviewRow} from '#/domain';
import {kopecksToInput, parseRubles, perUnit, pricePerUnit, workUnits} from '#/domain';
import {onKeys} from '#/platform/keyboard';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Icon} from '#/ui/kit/Icon';
import {Pressable} from '#/ui/kit/Pressable';
import {Body, IconText, Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {spacing, TAP_MIN, tapSelect, usePalette} from '#/ui/theme';
import {Chip} from './Chip';
import type {SourceNames} from './price-import';
import {
  answerSimilar,
  awaitsUnit,
  becomesNew,
  canAccept,
  isRecognised,
  setRowName,
  setRowPrice,
  setRowUnit,
  toggleAccept,
} from './review-row';
import {
  priceLine,
  rowTitle,
  rowTrouble,
  rowWarnings,
  sourceName,
  statusTitle,
  unitWarning,
} from './review-texts';
import {Variants} from './Variants';

type RowProps = {row: ReviewRow; onChange: (row: ReviewRow) => void};

/** The host's own chip and price line for a row; null leaves the usual ones. */
export type DescribeRow = (row: ReviewRow) => {chip: string; line: string} | null;

/** One proposed price, with the user's decision on it. */
export const ReviewRowCard = memo(function ReviewRowCard({
  row,
  disputed,
  files,
  describe,
  onChange,
}: RowProps & {disputed: boolean; files?: SourceNames; describe?: DescribeRow}) {
  const palette = usePalette();
  const described = describe?.(row);
  const [open, setOpen] = useState(false);
  const [priceText, setPriceText] = useState(row.price > 0 ? kopecksToInput(row.price) : '');
  const typePrice = (text: string) => {
    setPriceText(text);
    onChange(setRowPrice(row, parseRubles(text) ?? 0));
  };
  const answer = (changed: ReviewRow) => {
    // What is still missing is typed in the card.
    if (changed.wanted) setOpen(true);
    onChange(changed);
  };
  const trouble = rowTrouble(row, disputed);
  const pickPrice = (price: Money) => typePrice(kopecksToInput(price));
  return (
    <Card
      style={[
        row.flags.includes('low_confidence') && {backgroundColor: palette.warnBg},
        row.accept && {borderColor: palette.ink},
      ]}
    >
      <View style={styles.head}>
        {isRecognised(row) && <AcceptBox row={row} onChange={onChange} />}
        <Pressable
          role="button"
          aria-label={`${rowTitle(row)}, править`}
          aria-expanded={open}
          onPress={() => setOpen(!open)}
          style={({pressed}) => [styles.opener, pressed && styles.pressed]}
        >
          <View style={styles.texts}>
            <Body bold>{rowTitle(row)}</Body>
            <View style={styles.chips}>
              <Chip
                label={described?.chip ?? statusTitle(row)}
                tone={described ? 'change' : row.status}
              />
              {rowWarnings(row).map(warning => (
                <Chip key={warning} label={warning} tone="warn" />
              ))}
            </View>
            <Body>{described?.line ?? priceLine(row)}</Body>
          </View>
          <Icon name={open ? 'chevron-up' : 'chevron-down'} size={20} color={palette.inkMuted} />
        </Pressable>
      </View>
      {trouble && (
        <IconText icon="triangle-alert" tone="warn">
          {trouble}
        </IconText>
      )}
      <Variants row={row} files={files} onPick={pickPrice} />
      {row.status === 'similar' && <SimilarAnswer row={row} onChange={answer} />}
      {open && (
        <>
          {becomesNew(row) && (
            <Field
              label="Название"
              value={row.name}
              onChangeText={name => onChange(setRowName(row, name))}
            />
          )}
          {row.status === 'new' && <UnitChoice label="Единица" row={row} onChange={onChange} />}
          <Field
            label={`Цена ${perUnit(row.unit)}, ₽`}
            value={priceText}
            onChangeText={typePrice}
            parse={parseRubles}
          />
          {sourceName(row) && <Muted>{sourceName(row)}</Muted>}
        </>
      )}
    </Card>
  );
});

function AcceptBox({row, onChange}: RowProps) {
  const {ink, inkMuted} = usePalette();
  const disabled = !row.accept && !canAccept(row);
  const toggle = () => {
    tapSelect();
    onChange(toggleAccept(row));
  };
  return (
    <Pressable
      role="checkbox"
      aria-checked={row.accept}
      aria-label={row.accept ? 'Принять: да' : 'Принять: нет'}
      disabled={disabled}
      onPress={toggle}
      {...(!disabled && onKeys({' ': toggle}))}
      style={({pressed}) => [styles.box, pressed && styles.pressed, disabled && styles.disabled]}
    >
      <Icon
        name={row.accept ? 'square-check' : 'square'}
        size={26}
        color={row.accept ? ink : inkMuted}
      />
    </Pressable>
  );
}

/** Asks whether the row is the known work that it resembles. */
function SimilarAnswer({row, onChange}: RowProps) {
  const {candidate} = row;
  if (!candidate) return null;
  const answer = (asNew: boolean | null) => () => onChange(answerSimilar(row, asNew));
  if (isRecognised(row)) {
    const outcome = row.asNew ? 'Будет новой работой' : `Обновится «${candidate.name}»`;
    return (
      <>
        <TextLink title={`${outcome} · изменить ответ`} onPress={answer(null)} />
        {awaitsUnit(row) && <UnitChoice label="Какая единица?" row={row} onChange={onChange} />}
      </>
    );
  }
  const warning = unitWarning(row);
  return (
    <>
      <Body>{`Похоже, это «${candidate.name}» (${pricePerUnit(candidate)}) - то же самое?`}</Body>
      {warning && (
        <IconText icon="triangle-alert" tone="warn">
          {warning}
        </IconText>
      )}
      <ButtonRow>
        <Button title="Да, обновить её" kind="secondary" onPress={answer(false)} />
        <Button title="Нет, новая работа" kind="secondary" onPress={answer(true)} />
      </ButtonRow>
    </>
  );
}

function UnitChoice({label, row, onChange}: RowProps & {label: string}) {
  return (
    <Choice
      label={label}
      options={workUnits().map(unit => ({value: unit, label: unit}))}
      value={row.flags.includes('bad_unit') ? null : row.unit}
      onChange={unit => onChange(setRowUnit(row, unit))}
    />
  );
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'flex-start', gap: spacing.xs},
  box: {
    width: TAP_MIN,
    height: TAP_MIN,
    marginLeft: -spacing.sm,
    marginTop: -spacing.sm,
    alignItems: 'center',
    justifyContent: 'center',
  },
  opener: {flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.sm},
  texts: {flex: 1, gap: spacing.xs},
  chips: {flexDirection: 'row', flexWrap: 'wrap', gap: spacing.xs},
  pressed: {opacity: 0.6},
  disabled: {opacity: 0.35},
});
