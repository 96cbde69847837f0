import {useSyncExternalStore} from 'react';
import {ScrollView, StyleSheet, Text, useWindowDimensions, View} from 'react-native';
import {Button} from '#/ui/kit/Button';
import {ModalLayer} from '#/ui/kit/ModalLayer';
import {spacing, type, usePalette} from '#/ui/theme';
import type {AppDialog} from './app-alert';
import {
  closeDialog,
  currentDialog,
  dismissDialog,
  shownButtons,
  subscribeDialog,
} from './app-alert';
import {DialogMessage} from './DialogMessage';
import {useIsTopmostHost} from './topmost-host';

/**
 * Draws the oldest waiting dialog over everything else.
 * iOS shows a layer only on the topmost one, so a full-screen layer holds a host of its own.
 */
export function DialogHost() {
  const dialog = useSyncExternalStore(subscribeDialog, currentDialog);
  const topmost = useIsTopmostHost();
  return topmost && dialog && <DialogLayer key={dialog.id} dialog={dialog} />;
}

function DialogLayer({dialog}: {dialog: AppDialog}) {
  const palette = usePalette();
  const {height} = useWindowDimensions();
  return (
    <ModalLayer name={dialog.title} onDismiss={() => dismissDialog(dialog)}>
      {/* The focus comes to the card: a second Enter must not press its first button. */}
      <View
        tabIndex={-1}
        style={[styles.card, {backgroundColor: palette.surface, borderColor: palette.line}]}
      >
        <Text role="heading" aria-level={2} style={[type.heading, {color: palette.ink}]}>
          {dialog.title}
        </Text>
        {dialog.message ? <DialogMessage text={dialog.message} /> : null}
        {/* Many long answers scroll, and leave the message its room. */}
        <ScrollView
          persistentScrollbar
          alwaysBounceVertical={false}
          keyboardShouldPersistTaps="handled"
          style={[styles.answers, {maxHeight: height / 2}]}
          contentContainerStyle={styles.buttons}
        >
          {shownButtons(dialog.buttons).map(({title, kind, button}, index) => (
            <Button
              key={index}
              title={title}
              kind={kind}
              onPress={() => closeDialog(dialog.id, button)}
            />
          ))}
        </ScrollView>
      </View>
    </ModalLayer>
  );
}

const styles = StyleSheet.create({
  card: {
    width: '100%',
    maxWidth: 420,
    maxHeight: '85%',
    padding: 20,
    gap: spacing.md,
    borderWidth: 1,
    borderRadius: 20,
  },
  // The padding keeps the ring of a focused button from being cut off.
  answers: {flexGrow: 0, flexShrink: 0, margin: -spacing.xs},
  buttons: {gap: spacing.sm, padding: spacing.xs},
});
