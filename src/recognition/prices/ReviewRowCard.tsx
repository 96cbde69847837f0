/*
 * Shows one row of a price review as a card and turns every edit into a new row for `onChange`;
 * the row itself stays with the parent. The card's own state is just what the parent has no need
 * of: whether it is unfolded, which fields the row has asked for, and the raw text of the price.
 * Typing, tapping a variant, ticking the box and answering the question below all go through
 * helpers that take the row and give back the changed one. That row comes round again as a prop,
 * and titles, warnings and fields are derived from it afresh.
 */
import {memo, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import type {Money, ReviewRow, RowNeed, WorkUnit} from '#/domain';
import {becomesNew, canAccept, isSettled, kopecksToInput, parseRubles} from '#/domain';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Body, Muted, Warning} from '#/ui/kit/Text';
import {spacing, TAP_MIN, tapSelect, usePalette} from '#/ui/theme';
import {UnitChoice} from '#/widgets/prices/UnitChoice';
import {Chip} from './Chip';
import type {SourceNames} from './price-import';
import {setRowName, setRowPrice, setRowUnit, toBeTyped, toggleAccept} from './review-row';
import {
  priceLabel,
  priceLine,
  rowTitle,
  rowTrouble,
  rowWarnings,
  sourceName,
  statusTitle,
} from './review-texts';
import {RowQuestion} from './RowQuestion';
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
  // Without `describe`, or when it answers null, the chip and the line below fall back to
  // `statusTitle` and `priceLine`. A described row gets the tone of a change whatever its status
  // is.
  const described = describe?.(row);
  const [open, setOpen] = useState(false);
  // A field stays while it is filled in, though the row asks for it no more.
  const [asked, setAsked] = useState<readonly RowNeed[]>([]);
  // State is set during rendering here, so React renders the card again at once, before the new
  // field could be missed on screen. The length check is what ends this: needs already in `asked`
  // are filtered out, so the second pass finds nothing missing. Nothing is taken out of `asked`
  // again, which is why a price field stays in place after its first digit makes the row complete.
  const missing = toBeTyped(row).filter(need => !asked.includes(need));
  if (missing.length > 0) setAsked([...asked, ...missing]);
  // A field is on screen when the user has unfolded the card or the row has asked for it at least
  // once. Name and unit depend on `becomesNew` as well, as a known work keeps its own.
  const shows = (field: RowNeed) => open || asked.includes(field);

  const [typed, setTyped] = useState('');
  // The typed text counts for as long as it means the row's price, so a half-written number isn't
  // reformatted under the cursor. Empty text stands for 0: with a price of 0 the field stays empty
  // instead of showing a zero. If the price then becomes 150000 kopecks from elsewhere, such as a
  // tapped variant, the text no longer matches and `kopecksToInput` fills the field.
  const isTyped = (parseRubles(typed) ?? 0) === row.price;
  const priceText = isTyped ? typed : kopecksToInput(row.price);
  // Text that doesn't parse sets the price to 0 rather than leaving the previous one, so the row
  // never keeps a price that the field no longer shows.
  const typePrice = (text: string) => {
    setTyped(text);
    onChange(setRowPrice(row, parseRubles(text) ?? 0));
  };
  // `typed` needs no reset here: once the row comes back with another price, `isTyped` turns false
  // and the field follows the row.
  const pickPrice = (price: Money) => onChange(setRowPrice(row, price));
  const trouble = rowTrouble(row, disputed);
  return (
    <Card
      style={[
        row.flags.includes('low_confidence') && {backgroundColor: palette.warnBg},
        row.accept && {borderColor: palette.ink},
      ]}
    >
      <View style={styles.head}>
        {isSettled(row) && <AcceptBox row={row} onChange={onChange} />}
        <Pressable
          role="button"
          aria-label={`${rowTitle(row)}, править`}
          aria-expanded={open}
          onPress={() => setOpen(!open)}
          style={fading(styles.opener)}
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
      <Warning text={trouble} />
      <Variants row={row} files={files} onPick={pickPrice} />
      {becomesNew(row) && shows('name') && (
        <Field
          label="Название"
          value={row.name}
          onChangeText={name => onChange(setRowName(row, name))}
        />
      )}
      {becomesNew(row) && shows('unit') && (
        <UnitChoice
          value={row.flags.includes('bad_unit') ? null : (row.unit as WorkUnit)}
          onChange={unit => onChange(setRowUnit(row, unit))}
        />
      )}
      {shows('price') && (
        <Field
          label={priceLabel(row)}
          value={priceText}
          onChangeText={typePrice}
          parse={parseRubles}
        />
      )}
      {open && sourceName(row) && <Muted>{sourceName(row)}</Muted>}
      <RowQuestion row={row} onChange={onChange} />
    </Card>
  );
});

function AcceptBox({row, onChange}: RowProps) {
  const {ink, inkMuted} = usePalette();
  // A ticked row can be unticked whatever state it is in; it is ticking that needs `canAccept`.
  // The card mounts this box for settled rows alone, and the others are answered in `RowQuestion`.
  const disabled = !row.accept && !canAccept(row);
  return (
    <Pressable
      role="checkbox"
      aria-checked={row.accept}
      aria-label={row.accept ? 'Принять: да' : 'Принять: нет'}
      disabled={disabled}
      onPress={() => {
        tapSelect();
        onChange(toggleAccept(row));
      }}
      style={fading([styles.box, disabled && styles.disabled])}
    >
      <Icon
        name={row.accept ? 'square-check' : 'square'}
        size={26}
        color={row.accept ? ink : inkMuted}
      />
    </Pressable>
  );
}

/**
 * The box is a full `TAP_MIN` square around a smaller icon, and its negative margins pull that
 * extra room into the card's padding so that the icon lines up with the content.
 */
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
  disabled: {opacity: 0.35},
});
