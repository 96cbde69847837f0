/*
 * Shows a recording as a blinking dot, a running time and a row of bars, and the work that follows
 * it as a text beside the bars. VoiceMeter gathers the phase, the clock and the levels into one
 * MeterMoment, which VoiceMeterView draws without hooks for time or sound. The clock and the bars
 * are views of their own, because VoiceStage arranges them differently.
 */
import {StyleSheet, Text, View} from 'react-native';
import {radius, spacing, tabular, type, usePalette} from '#/ui/theme';
import {barHeights, BARS_COMPACT, formatClock, phaseOf, recDotOn} from './meter';
import {useLiveMeter} from './useLiveMeter';
import {useMicClock} from './useMicClock';
import type {VoiceState} from './useVoiceInput';
import type {VoicePhase} from './voice-input';

/** One line that shows the microphone at work, and nothing while it rests. */
export function VoiceMeter({recorder, recording, busy}: VoiceState) {
  const phase = phaseOf({recording, busy});
  const clock = useMicClock(phase !== 'idle');
  const {probe, ...meter} = useLiveMeter(recorder, recording, BARS_COMPACT);
  return (
    <>
      {probe}
      <VoiceMeterView phase={phase} {...clock} {...meter} />
    </>
  );
}

export type MeterMoment = {
  phase: VoicePhase;
  t: number;
  /**
   * Oldest first: the newest level is the last one, where VoiceStageView looks for it.
   */
  history: readonly number[];
  ms: number;
  still: boolean;
};

export function VoiceMeterView({phase, t, history, ms, still}: MeterMoment) {
  const {ink, inkMuted} = usePalette();
  // Has to stay below usePalette, since hooks must run in the same order on every render.
  if (phase === 'idle') return null;
  const heights = barHeights(phase, t, history, BARS_COMPACT, still);
  return (
    <View style={[styles.row, styles.meter]}>
      {phase === 'recording' ? (
        <RecClockView t={t} ms={ms} still={still} />
      ) : (
        <Text aria-live="polite" style={[type.small, {color: inkMuted}]}>
          Разбираю…
        </Text>
      )}
      <VoiceBarsView heights={heights} height={24} barWidth={3} gap={3} color={ink} />
    </View>
  );
}

type VoiceBarsViewProps = {
  /** 0 to 1, a bar each. */
  heights: readonly number[];
  height: number;
  barWidth?: number;
  gap?: number;
  color: string;
};

/**
 * A bar is never lower than it is wide, so silence leaves a row of round dots: at height 24 and
 * width 3, a level of 0.08 would give 1.92 and is raised to 3.
 */
export function VoiceBarsView({heights, height, barWidth = 4, gap = 4, color}: VoiceBarsViewProps) {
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

export function RecClockView({t, ms, still}: Pick<MeterMoment, 't' | 'ms' | 'still'>) {
  const {minus, ink} = usePalette();
  // The dot dims instead of vanishing, and stays fully lit for a user who wants no motion. With
  // motion it is lit at `t` 2.5 and dimmed at 2.7.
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
