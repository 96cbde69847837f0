/*
 * Draws one item of the buy list as two nested press targets: the circle hands the item to
 * onToggle, the rest of the row opens it for editing. The row holds no state, so its tick changes
 * only when the parent passes an item with another done_at.
 */
import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import type {BuyRow as BuyItem} from '#/ledger/buying/buy-list';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {PressRow} from '#/ui/kit/PressRow';
import {Muted} from '#/ui/kit/Text';
import {TAP_MIN, type, usePalette} from '#/ui/theme';

type BuyRowProps = {
  b: BuyItem;
  /** The second line. */
  sub: string;
  /**
   * Receives the item as it was before the tap; the caller works out the new mark from it.
   */
  onToggle: (item: BuyItem) => void;
};

export function BuyRow({b, sub, onToggle}: BuyRowProps) {
  const palette = usePalette();
  const isDone = b.done_at !== null;
  // Names the action for a screen reader while the item is open; once it is done, the label offers
  // to take the mark off.
  const done = b.who === 'customer' ? 'Привезли' : 'Куплено';
  return (
    <PressRow
      label={[b.name, sub].filter(Boolean).join(', ')}
      hint="Открыть позицию"
      onPress={() => router.push({pathname: '/buy/edit', params: {id: b.id}})}
      style={styles.row}
    >
      <Pressable
        role="checkbox"
        aria-checked={isDone}
        aria-label={isDone ? 'Снять отметку' : done}
        onPress={() => onToggle(b)}
        style={fading(styles.check)}
      >
        <CheckCircle on={isDone} color={palette.plus} mark={palette.surface} />
      </Pressable>
      <View style={styles.texts}>
        <Text
          style={[
            type.bodyStrong,
            {color: palette.ink},
            isDone && [styles.done, {color: palette.inkMuted}],
          ]}
        >
          {b.name}
        </Text>
        {sub ? <Muted>{sub}</Muted> : null}
      </View>
    </PressRow>
  );
}

type CheckCircleProps = {on: boolean; color: string; mark: string};

/**
 * Only a picture, without a role or a press handler: the Pressable around it must carry the
 * checkbox role and its state, as here and in LowMaterials. The later style wins, so the muted
 * border shows only while it is off.
 */
export function CheckCircle({on, color, mark}: CheckCircleProps) {
  const palette = usePalette();
  return (
    <View
      style={[
        styles.circle,
        {borderColor: palette.inkMuted},
        on && {borderColor: color, backgroundColor: color},
      ]}
    >
      {on && <Icon name="check" size={16} color={mark} />}
    </View>
  );
}

/**
 * The touch area is TAP_MIN square though the circle is 26 wide; the radius of 13 is half of that,
 * which makes it round.
 */
const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'center', minHeight: TAP_MIN},
  check: {
    width: TAP_MIN,
    height: TAP_MIN,
    marginLeft: -13,
    alignItems: 'center',
    justifyContent: 'center',
  },
  circle: {
    width: 26,
    height: 26,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderRadius: 13,
  },
  texts: {flex: 1, paddingVertical: 6},
  done: {textDecorationLine: 'line-through'},
});
