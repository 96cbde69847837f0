/*
 * Lets the user settle a price on which the sources differ, by tapping one of the prices found.
 * The choice isn't stored here: a variant is selected when its price equals that of the row, so a
 * price typed by hand marks the matching variant too, and one that matches none leaves all
 * unmarked.
 */
import {StyleSheet, View} from 'react-native';
import type {Money, PriceVariant, ReviewRow} from '#/domain';
import {formatRub} from '#/domain';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Body, Muted} from '#/ui/kit/Text';
import {radius, spacing, TAP_MIN, tapSelect, usePalette} from '#/ui/theme';
import type {SourceNames} from './price-import';
import {variantsTitle} from './review-texts';

type VariantsProps = {row: ReviewRow; files?: SourceNames; onPick: (price: Money) => void};

/** The sources disagree: the user taps the price that is meant. */
export function Variants({row, files, onPick}: VariantsProps) {
  const variants = row.incoming.variants ?? [];
  // One price leaves nothing to choose, and a row without variants counts as an empty list.
  if (variants.length < 2) return null;
  return (
    <View role="radiogroup" style={styles.group}>
      <Muted>{variantsTitle(row)}</Muted>
      {variants.map(variant => (
        <Variant
          key={variant.price}
          variant={variant}
          selected={variant.price === row.price}
          from={placesOf(variant, files).join(', ')}
          onPress={() => onPick(variant.price)}
        />
      ))}
    </View>
  );
}

/** The columns with this price, or else the files. */
function placesOf({columns, src}: PriceVariant, files?: SourceNames): readonly string[] {
  // File names step in when `columns` is absent, not when it is an empty list. A source that has
  // no names adds nothing, so the result may be empty; it then joins to an empty string, which
  // `Variant` leaves out of both its label and its text.
  return columns ?? src.flatMap(source => files?.[source] ?? []);
}

type VariantProps = {variant: PriceVariant; selected: boolean; from: string; onPress: () => void};

/**
 * The visible text is short, as in «price (3)», so the label for screen readers spells out that 3
 * is how often the price occurs.
 */
function Variant({variant: {price, count}, selected, from, onPress}: VariantProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="radio"
      aria-checked={selected}
      aria-label={[`${formatRub(price)}, встречается ${count}`, from].filter(Boolean).join(', ')}
      onPress={() => {
        tapSelect();
        onPress();
      }}
      style={fading(
        [
          styles.variant,
          {borderColor: selected ? palette.ink : palette.control, backgroundColor: palette.field},
        ],
        0.7,
      )}
    >
      <Body bold={selected}>{`${formatRub(price)} (${count})`}</Body>
      {from !== '' && <Muted>{from}</Muted>}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  group: {gap: spacing.sm},
  variant: {
    minHeight: TAP_MIN,
    justifyContent: 'center',
    paddingHorizontal: 12,
    paddingVertical: spacing.sm,
    borderWidth: 1.5,
    borderRadius: radius.md,
  },
});
