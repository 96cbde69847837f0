import type {ReactNode} from 'react';
import {useState} from 'react';
import {Modal, Pressable, StyleSheet, View} from 'react-native';
import {touchAround} from '#/ui/kit/open-sum';
import {spacing, usePalette} from '#/ui/theme';

/** The second tap of a hasty double tap must not fall on the fresh scrim and close what it opened. */
const DOUBLE_TAP_MS = 350;

type ModalLayerProps = {
  /** What a screen reader says when the focus enters the layer. */
  name?: string;
  /** A tap beside the content, Escape or the phone's back button. */
  onDismiss: () => void;
  children: ReactNode;
};

/** Dims the app under a card. Mount it only while it is needed: the latest lies on top. */
export function ModalLayer({name, onDismiss, children}: ModalLayerProps) {
  const palette = usePalette();
  const [shownAt] = useState(Date.now);
  return (
    <Modal
      aria-label={name}
      transparent
      animationType="fade"
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={onDismiss}
    >
      <View style={styles.layer} onTouchStart={touchAround}>
        {children}
        <Pressable
          aria-label="Закрыть"
          onPress={() => {
            if (Date.now() - shownAt > DOUBLE_TAP_MS) onDismiss();
          }}
          style={[styles.scrim, {backgroundColor: palette.scrim}]}
        />
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  layer: {flex: 1, alignItems: 'center', justifyContent: 'center', padding: spacing.lg},
  // Behind the card, but after it for the keyboard and for screen readers.
  scrim: {position: 'absolute', inset: 0, zIndex: -1},
});
