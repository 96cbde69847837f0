/*
 * Draws one line of text in a bordered pill that opens the jobs screen when pressed, whatever the
 * text says. The accent flag changes only the colours of the border and the text.
 */
import {router} from 'expo-router';
import type {StyleProp, ViewStyle} from 'react-native';
import {StyleSheet, Text} from 'react-native';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {type, usePalette} from '#/ui/theme';

/** What waits for the user, in one line; accented when he has to act. */
export type Attention = {text: string; accent: boolean};

type QueueChipProps = {attention: Attention; style?: StyleProp<ViewStyle>};

export function QueueChip({attention: {text, accent}, style}: QueueChipProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="button"
      aria-label={`Требует внимания: ${text}`}
      hitSlop={8}
      onPress={() => router.push('/jobs')}
      style={fading([styles.chip, {borderColor: accent ? palette.accent : palette.border}, style])}
    >
      <Text
        numberOfLines={1}
        style={[type.chip, {color: accent ? palette.bronzeLink : palette.inkMuted}]}
      >
        {text}
      </Text>
    </Pressable>
  );
}

/**
 * Shrinking lets a long text be cut instead of pushing the chip out of its row, and alignSelf
 * keeps a short one as narrow as its words.
 */
const styles = StyleSheet.create({
  chip: {
    flexShrink: 1,
    alignSelf: 'flex-start',
    paddingHorizontal: 10,
    paddingVertical: 3,
    borderWidth: 1,
    borderRadius: 12,
  },
});
