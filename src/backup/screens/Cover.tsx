/*
 * Draws a transparent modal over the whole window, with a scrim, a spinner and the label. Back can
 * arrive through useBackCloses or through the modal's own onRequestClose, and both get the same
 * empty handler, so the cover goes away only when its parent stops rendering it.
 */
import {ActivityIndicator, Modal, StyleSheet, View} from 'react-native';
import {useBackCloses} from '#/ui/hooks/useBackCloses';
import {Card} from '#/ui/kit/Card';
import {Body} from '#/ui/kit/Text';
import {spacing, usePalette} from '#/ui/theme';

/**
 * Kept outside the component, so each render passes the same function.
 */
const stay = () => {};

/** Lies over the app while its books are replaced, and takes no tap and no Back. */
export function Cover({label}: {label: string}) {
  const {scrim, accent} = usePalette();
  useBackCloses(stay);
  return (
    <Modal
      aria-label={label}
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={stay}
    >
      <View style={[styles.cover, {backgroundColor: scrim}]}>
        <Card style={styles.card}>
          <ActivityIndicator size="large" color={accent} />
          <Body bold>{label}</Body>
        </Card>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  cover: {flex: 1, alignItems: 'center', justifyContent: 'center', padding: spacing.lg},
  card: {alignItems: 'center', padding: spacing.lg, gap: spacing.md},
});
