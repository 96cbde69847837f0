import {StyleSheet, Text, View} from 'react-native';
import {radius, spacing, tabular, type, usePalette} from '#/ui/theme';
import {barHeights, BARS_COMPACT, formatClock, recDotOn} from './meter';
import type {MicMoment} from './useMicMoment';
import {useMicMoment} from './useMicMoment';
import type {VoiceState} from './useVoiceInput';

/** One line that shows the microphone at work, and nothing while it rests. */
export function VoiceMeter(voice: VoiceState) {
  const {ink, inkMuted} = usePalette();
  const moment = useMicMoment(voice, BARS_COMPACT);
  const {phase, t, history, still} = moment;
  if (phase === 'idle') return null;
  const heights = barHeights(phase, t, history, BARS_COMPACT, still);
  return (
    <View style={[styles.row, styles.meter]}>
      {phase === 'recording' ? (
        <RecordingClock {...moment} />
      ) : (
        <Text aria-live="polite" style={[type.small, {color: inkMuted}]}>
          Разбираю…
        </Text>
      )}
      <VoiceBars heights={heights} height={24} barWidth={3} gap={3} color={ink} />
    </View>
  );
}

type VoiceBarsProps = {
  /** 0 to 1, a bar each. */
  heights: readonly number[];
  height: number;
  barWidth?: number;
  gap?: number;
  color: string;
};

export function VoiceBars({heights, height, barWidth = 4, gap = 4, color}: VoiceBarsProps) {
  return (
    <View aria-hidden style={[styles.row, styles.bars, {height, gap}]}>
      {heights.map((level, bar) => (
        <View
          key={bar}
          style={[
            styles.round,
            {width: barWidth, height: Math.max(level * height, barWidth), backgroundColor: color},
          ]}
        />
      ))}
    </View>
  );
}

export function RecordingClock({t, ms, still}: MicMoment) {
  const {minus, ink} = usePalette();
  const opacity = still || recDotOn(t) ? 1 : 0.25;
  return (
    <View style={[styles.row, styles.clock]}>
      <View style={[styles.round, styles.dot, {backgroundColor: minus, opacity}]} />
      <Text style={[type.heading, tabular, {color: ink}]}>{formatClock(ms)}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'center'},
  meter: {gap: spacing.md},
  bars: {justifyContent: 'center', pointerEvents: 'none'},
  clock: {gap: spacing.sm},
  round: {borderRadius: radius.pill},
  dot: {width: 10, height: 10},
});
