import {StyleSheet, Text} from 'react-native';
import type {ThemePalette} from '#/ui/theme';
import {fontOf, radius, type, usePalette} from '#/ui/theme';
import type {ReportPayment} from '../billing';
import {REPORT_STATUS} from '../status-texts';

type Status = ReportPayment['status'];

function colors(status: Status, palette: ThemePalette): {fill: string; ink: string} {
  switch (status) {
    case 'draft':
      return {fill: palette.surface2, ink: palette.inkMuted};
    case 'sent':
      return {fill: palette.warnBg, ink: palette.ink};
    case 'accepted':
      return {fill: palette.plusTint, ink: palette.plus};
    case 'paid':
      return {fill: palette.plus, ink: palette.bg};
  }
}

export function StatusChip({status}: {status: Status}) {
  const {fill, ink} = colors(status, usePalette());
  return (
    <Text
      style={[
        type.small,
        fontOf(type.bodyStrong),
        styles.chip,
        {backgroundColor: fill, color: ink},
      ]}
    >
      {REPORT_STATUS[status]}
    </Text>
  );
}

const styles = StyleSheet.create({
  chip: {
    alignSelf: 'flex-start',
    paddingHorizontal: 10,
    paddingVertical: 2,
    borderRadius: radius.pill,
    overflow: 'hidden',
  },
});
