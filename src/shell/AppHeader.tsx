/*
 * Draws the top of a tab screen: a row with the logo, title and buttons, and below it a chip when
 * something waits for the user. It keeps no state of its own: the title and the attention come
 * from the caller, the colours and the top inset from hooks.
 */
import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {LogoMark} from '#/ui/kit/LogoMark';
import {HeaderButton} from '#/ui/tabs/HeaderButton';
import {ThemeToggle} from '#/ui/tabs/ThemeToggle';
import {spacing, type, usePalette} from '#/ui/theme';
import {WorkspaceChip} from '#/widgets/crews/WorkspaceChip';
import type {Attention} from './QueueChip';
import {QueueChip} from './QueueChip';

/**
 * The height of the row alone. The top inset is added above it and the chip's line below, so with
 * an inset of 47 and no chip the header takes 99.
 */
export const HEADER_HEIGHT = 52;

type AppHeaderProps = {title: string; attention: Attention | null};

/** The header of a tab screen. */
export function AppHeader({title, attention}: AppHeaderProps) {
  const palette = usePalette();
  const {top} = useSafeAreaInsets();
  return (
    <View style={{backgroundColor: palette.bg, paddingTop: top}}>
      <View style={styles.row}>
        <LogoMark />
        <Text
          role="heading"
          aria-level={1}
          numberOfLines={1}
          style={[type.screenTitle, styles.title, {color: palette.ink}]}
        >
          {title}
        </Text>
        <View style={styles.buttons}>
          <WorkspaceChip />
          <HeaderButton
            icon="sparkles"
            label="Ассистент"
            onPress={() => router.push('/assistant')}
          />
          <ThemeToggle />
        </View>
      </View>
      {attention && (
        <View style={styles.attention}>
          <QueueChip attention={attention} />
        </View>
      )}
    </View>
  );
}

/**
 * The title takes what the buttons leave, and the buttons stop at 55% of the width. The negative
 * margin draws the chip 8 up into the row's spare height.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    height: HEADER_HEIGHT,
    paddingHorizontal: spacing.md,
  },
  title: {flex: 1},
  buttons: {flexDirection: 'row', gap: 10, flexShrink: 0, maxWidth: '55%'},
  attention: {flexDirection: 'row', paddingHorizontal: spacing.md, marginTop: -8, marginBottom: 6},
});
