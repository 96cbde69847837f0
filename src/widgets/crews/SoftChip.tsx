/*
 * Draws a small label whose background and text colours come from the chip's tone. toneColors does
 * the mapping apart from the component, from whichever palette it is given.
 */
import {StyleSheet, Text, View} from 'react-native';
import type {RequestChip} from '#/ledger/crews/chips';
import type {ThemePalette} from '#/ui/theme';
import {type, usePalette} from '#/ui/theme';

export function toneColors(
  palette: ThemePalette,
  tone: RequestChip['tone'],
): {bg: string; fg: string} {
  // There is no default: a tone added to RequestChip needs its own case here, or the function
  // would return undefined.
  switch (tone) {
    case 'ok':
      return {bg: palette.plusTint, fg: palette.plus};
    case 'bad':
      return {bg: palette.minusTint, fg: palette.minus};
    case 'attention':
      return {bg: palette.materialTint, fg: palette.statusArchived};
    case 'info':
      return {bg: palette.workTint, fg: palette.info};
    case 'muted':
      return {bg: palette.surface2, fg: palette.inkMuted};
  }
}

/** Where a crew's request stands. */
export function SoftChip({chip, prefix = ''}: {chip: RequestChip; prefix?: string}) {
  const {bg, fg} = toneColors(usePalette(), chip.tone);
  // The prefix is joined as it is, so it must bring its own space; a detail follows after a colon,
  // as in "prefix label: detail".
  const label = prefix + chip.label;
  return (
    <View accessible role="img" aria-label={label} style={[styles.chip, {backgroundColor: bg}]}>
      <Text style={[type.chip, {color: fg}]}>
        {chip.detail ? `${label}: ${chip.detail}` : label}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  chip: {
    alignSelf: 'flex-start',
    maxWidth: '100%',
    paddingHorizontal: 10,
    paddingVertical: 3,
    // Round ends on one line; a reason of several lines must stay inside the corners.
    borderRadius: 14,
  },
});
