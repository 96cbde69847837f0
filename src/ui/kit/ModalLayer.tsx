import type {ReactNode} from 'react';
import {Modal, StyleSheet, View} from 'react-native';
import {keepsClicks} from '#/platform/layer-clicks';
import {useBackCloses} from '#/ui/hooks/useBackCloses';
import {spacing, usePalette} from '#/ui/theme';
import {touchAround} from './open-sum';
import {Pressable} from './Pressable';

type ModalLayerProps = {
  /** What a screen reader says when the focus enters the layer. */
  name?: string;
  /** A tap beside the content, Escape or the way back. */
  onDismiss: () => void;
  /** The content rises from the lower edge, within reach of the thumb. */
  atBottom?: boolean;
  children: ReactNode;
};

/** Dims the app under a card. Mount it only while it is needed: the latest lies on top. */
export function ModalLayer({name, onDismiss, atBottom, children}: ModalLayerProps) {
  const palette = usePalette();
  useBackCloses(onDismiss);
  return (
    <Modal
      aria-label={name}
      transparent
      animationType="fade"
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={onDismiss}
    >
      <View
        style={[styles.layer, atBottom && styles.atBottom]}
        onTouchStart={touchAround}
        {...keepsClicks}
      >
        {children}
        <Pressable
          aria-label="Закрыть"
          onPress={onDismiss}
          style={[styles.scrim, {backgroundColor: palette.scrim}]}
        />
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  layer: {flex: 1, alignItems: 'center', justifyContent: 'center', padding: spacing.lg},
  atBottom: {justifyContent: 'flex-end', padding: 0},
  // Behind the card, but after it for the keyboard and for screen readers.
  scrim: {position: 'absolute', inset: 0, zIndex: -1},
});
