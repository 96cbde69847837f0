/*
 * Draws the bar under a list of chosen works: how many are chosen, a link to finish, and the
 * buttons that start a bulk price change. It holds no state and changes no price itself. A press
 * only reports the kind of operation through onAction, and the caller goes on from there, asking
 * for a figure where that kind needs one.
 */
import {StyleSheet, Text, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {FittedText} from '#/ui/kit/FittedText';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {TextLink} from '#/ui/kit/TextLink';
import {fontOf, fs, radius, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import type {PriceOp} from './price-ops';

type BulkBarProps = {
  /** How many works are chosen. */
  count: number;
  /** What the prices can go back to, if anything. */
  base: string | null;
  /**
   * Gets the kind alone, without a percent, step or price; «base» is the one kind that needs no
   * figure from the user.
   */
  onAction: (kind: PriceOp['kind']) => void;
  /**
   * Leaves the choosing; unlike the operations it stays enabled when nothing is chosen.
   */
  onDone: () => void;
};

/**
 * The last button appears only when base is given, and shows that text as its title; without it
 * «Установить цену» has the second row to itself.
 */
export function BulkBar({count, base, onAction, onDone}: BulkBarProps) {
  const palette = usePalette();
  // The bottom inset is added to the padding, so the buttons stay clear of the system's gesture
  // area.
  const {bottom} = useSafeAreaInsets();
  // Builds every operation button the same way, so with a count of 0 all of them are disabled
  // together.
  const button = (title: string, kind: PriceOp['kind']) => (
    <BarButton title={title} disabled={count === 0} onPress={() => onAction(kind)} />
  );
  return (
    <View
      style={[
        styles.bar,
        {
          backgroundColor: palette.surface,
          borderColor: palette.line,
          paddingBottom: spacing.sm + bottom,
        },
      ]}
    >
      <View style={styles.head}>
        <Text aria-live="polite" style={[type.bodyStrong, styles.count, {color: palette.ink}]}>
          {`Выбрано: ${count}`}
        </Text>
        <TextLink title="Готово" onPress={onDone} />
      </View>
      <View style={styles.buttons}>
        {button('+ %', 'up')}
        {button('\u2212 %', 'down')}
        {button('Округлить', 'round')}
      </View>
      <View style={styles.buttons}>
        {button('Установить цену', 'set')}
        {base && button(base, 'base')}
      </View>
    </View>
  );
}

type BarButtonProps = {title: string; onPress: () => void; disabled?: boolean};

/**
 * The style entry `disabled && styles.disabled` is false for an enabled button, which React Native
 * skips in a style array.
 */
export function BarButton({title, onPress, disabled = false}: BarButtonProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="button"
      disabled={disabled}
      onPress={onPress}
      style={fading(
        [
          styles.button,
          {backgroundColor: palette.field, borderColor: palette.control},
          disabled && styles.disabled,
        ],
        0.7,
      )}
    >
      <FittedText
        style={[fontOf(type.bodyStrong), styles.title, {fontSize: fs(15), color: palette.ink}]}
      >
        {title}
      </FittedText>
    </Pressable>
  );
}

/**
 * In `button`, flex: 1 together with minWidth: 0 lets the buttons of a row share its width
 * equally, however long their titles are.
 */
const styles = StyleSheet.create({
  bar: {
    gap: spacing.sm,
    paddingHorizontal: spacing.md,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  head: {flexDirection: 'row', alignItems: 'center'},
  count: {flex: 1},
  buttons: {flexDirection: 'row', gap: spacing.sm},
  button: {
    flex: 1,
    minWidth: 0,
    minHeight: TAP_MIN,
    justifyContent: 'center',
    paddingHorizontal: spacing.sm,
    borderWidth: 1.5,
    borderRadius: radius.md,
  },
  title: {textAlign: 'center'},
  disabled: {opacity: 0.4},
});
