import {useIsFocused} from 'expo-router';
import type {ReactNode} from 'react';
import {StyleSheet} from 'react-native';
import Animated, {SlideInDown} from 'react-native-reanimated';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {WIDEST_COLUMN} from '#/platform/column';
import {DialogHost} from '#/ui/dialogs/DialogHost';
import {useKeyboardPad} from '#/ui/hooks/useKeyboardPad';
import {radius, spacing, usePalette} from '#/ui/theme';
import {ModalLayer} from './ModalLayer';

type BottomSheetProps = {
  /** What a screen reader says when the sheet opens. */
  name: string;
  onClose: () => void;
  children: ReactNode;
};

/** Mount it only while it is open. A notification can lead to another screen, which it must not cover. */
export function BottomSheet({name, onClose, children}: BottomSheetProps) {
  const palette = usePalette();
  const {bottom} = useSafeAreaInsets();
  const keyboard = useKeyboardPad();
  const isInFront = useIsFocused();
  if (!isInFront) return null;
  return (
    <ModalLayer name={name} atBottom onDismiss={onClose}>
      <Animated.View
        // The focus comes to the sheet and not to its first control.
        tabIndex={-1}
        entering={SlideInDown.duration(220)}
        style={[
          styles.panel,
          {
            backgroundColor: palette.surface,
            paddingBottom: spacing.md + Math.max(keyboard, bottom),
          },
        ]}
      >
        {children}
      </Animated.View>
      <DialogHost />
    </ModalLayer>
  );
}

const styles = StyleSheet.create({
  panel: {
    width: '100%',
    maxWidth: Math.min(600, WIDEST_COLUMN),
    maxHeight: '92%',
    paddingTop: spacing.lg,
    paddingHorizontal: spacing.md,
    gap: spacing.sm,
    borderTopLeftRadius: radius.sheet,
    borderTopRightRadius: radius.sheet,
  },
});
