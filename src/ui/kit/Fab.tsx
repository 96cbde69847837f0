/*
 * Floats one main button, and at will a smaller one above it, over the lower right corner of a
 * screen. The distance from the bottom is worked out at each render from the safe area, the kind
 * of screen and whether a deletion is pending. Both buttons run their action through `pressing`.
 */
import {StyleSheet, Text, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {fontOf, fs, radius, spacing, TAB_BAR_SPACE, tapLight, type, usePalette} from '#/ui/theme';
import {undoPlace} from '#/ui/undo/undo-place';
import {usePendingDelete} from '#/ui/undo/usePendingDelete';
import type {IconName} from './Icon';
import {Icon} from './Icon';
import {fading, Pressable} from './Pressable';

type FabAction = {
  icon: IconName;
  /** What a screen reader says. */
  label: string;
  onPress: () => void;
};

type FabProps = {
  main: FabAction;
  /** A smaller button above the main one. */
  extra?: FabAction;
  /**
   * With a title the main button becomes a pill with text; without one it is a circle. Screen
   * readers get `label` in both cases.
   */
  title?: string;
  /** On a stack screen there is no tab bar to keep clear of. */
  inStack?: boolean;
};

/** Makes room for the bar that calls off a deletion. */
export function Fab({main, extra, title, inStack}: FabProps) {
  const palette = usePalette();
  const {bottom} = useSafeAreaInsets();
  const undo = undoPlace(bottom);
  // A pending deletion comes first, even on a stack screen: the buttons then stand `spacing.md`
  // above the undo bar. Otherwise, with a bottom inset of 34, a stack screen gives 24 + 34 = 58
  // and a tab screen `TAB_BAR_SPACE` - 16 + 24. Insets up to 10 add nothing on a tab screen, as
  // `Math.max` stops the difference at 0.
  const edge = usePendingDelete()
    ? undo.bottom + undo.height + spacing.md
    : inStack
      ? 24 + bottom
      : TAB_BAR_SPACE - 16 + Math.max(0, bottom - 10);
  return (
    <View style={[styles.column, {bottom: edge}]}>
      {extra && (
        <Pressable
          role="button"
          aria-label={extra.label}
          onPress={pressing(extra)}
          style={fading([styles.shadow, styles.extra, {backgroundColor: palette.surface2}], 0.7)}
        >
          <Icon name={extra.icon} size={20} color={palette.ink} />
        </Pressable>
      )}
      <Pressable
        role="button"
        aria-label={main.label}
        onPress={pressing(main)}
        style={({pressed}) => [
          styles.shadow,
          title ? styles.pill : styles.circle,
          {backgroundColor: palette.bronze},
          pressed && styles.mainPressed,
        ]}
      >
        <Icon name={main.icon} size={26} color={palette.onBronze} />
        {title ? (
          <Text style={[fontOf(type.bodyStrong), {fontSize: fs(16), color: palette.onBronze}]}>
            {title}
          </Text>
        ) : null}
      </Pressable>
    </View>
  );
}

/**
 * Wraps an action so that `tapLight` runs before it, whatever the action then does.
 */
function pressing({onPress}: FabAction): () => void {
  return () => {
    tapLight();
    onPress();
  };
}

/**
 * `box-none` lets touches in the gaps of the column reach the screen beneath, while the buttons
 * still take theirs. The margin of 6 on `extra` centres its 48 over the circle's 60: (60 - 48) /
 * 2.
 */
const styles = StyleSheet.create({
  column: {
    position: 'absolute',
    right: 18,
    alignItems: 'flex-end',
    gap: 12,
    pointerEvents: 'box-none',
  },
  shadow: {boxShadow: '0 6px 12px rgba(0,0,0,0.35)'},
  circle: {
    width: 60,
    height: 60,
    borderRadius: 30,
    alignItems: 'center',
    justifyContent: 'center',
  },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    height: 56,
    paddingLeft: 16,
    paddingRight: 20,
    borderRadius: radius.pill,
  },
  mainPressed: {transform: [{scale: 0.94}]},
  extra: {
    width: 48,
    height: 48,
    borderRadius: 24,
    marginRight: 6,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
