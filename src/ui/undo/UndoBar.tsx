import {useEffect} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {announce} from '#/platform/announce';
import {onBackground} from '#/platform/app-state';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {radius, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {flushPendingDelete, undoPendingDelete} from './pending-delete';
import {undoPlace} from './undo-place';
import {usePendingDelete} from './usePendingDelete';

/** Stands over every screen while a deletion can still be called off. */
export function UndoBar() {
  const palette = usePalette();
  const {bottom} = useSafeAreaInsets();
  const place = undoPlace(bottom);
  const pending = usePendingDelete();
  const text = pending && `Удалено: ${pending.label}`;
  useEffect(() => {
    if (text) announce(text);
  }, [text]);
  // Out of sight the phone may end the app, and with it the five seconds.
  useEffect(() => onBackground(flushPendingDelete), []);
  return (
    // The live region is there before its text: only then is the text announced.
    <View aria-live="polite" style={[styles.place, {bottom: place.bottom}]}>
      {text && (
        <View style={[styles.bar, {height: place.height, backgroundColor: palette.ink}]}>
          <Text numberOfLines={2} style={[type.small, styles.text, {color: palette.bg}]}>
            {text}
          </Text>
          <Pressable
            role="button"
            aria-label="Вернуть удалённое"
            onPress={undoPendingDelete}
            style={fading(styles.undo)}
          >
            <Text style={[type.bodyStrong, {color: palette.bg}]}>Вернуть</Text>
          </Pressable>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  place: {
    position: 'absolute',
    left: spacing.md,
    right: spacing.md,
    pointerEvents: 'box-none',
  },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    paddingLeft: spacing.md,
    borderRadius: radius.lg,
    boxShadow: '0 4px 16px rgba(0,0,0,0.25)',
  },
  text: {flex: 1},
  undo: {minHeight: TAP_MIN, justifyContent: 'center', paddingHorizontal: spacing.md},
});
