/*
 * Stacks the microphone button, the recording clock and a wide row of bars. One clock and one
 * history feed all three, so they show the same moment; that is why it uses MicButtonView and not
 * MicButton, which would start its own.
 */
import {StyleSheet, View} from 'react-native';
import {spacing, type, usePalette} from '#/ui/theme';
import {barHeights, BARS_BIG, phaseOf} from './meter';
import type {MicPress} from './MicButton';
import {MicButtonView} from './MicButton';
import {useLiveMeter} from './useLiveMeter';
import {useMicClock} from './useMicClock';
import type {VoiceState} from './useVoiceInput';
import type {MeterMoment} from './VoiceMeter';
import {RecClockView, VoiceBarsView} from './VoiceMeter';

/** The large button over its meter, for a screen whose matter is to listen. */
export function VoiceStage({recorder, recording, busy, ...press}: VoiceState & MicPress) {
  const phase = phaseOf({recording, busy});
  // Asked to run at rest too, unlike in VoiceMeter, because the button and the bars stay on screen
  // in the idle phase and are drawn from `t` there as well.
  const clock = useMicClock(true, phase === 'idle');
  const {probe, ...meter} = useLiveMeter(recorder, recording, BARS_BIG);
  return (
    <>
      {probe}
      <VoiceStageView phase={phase} {...clock} {...meter} {...press} />
    </>
  );
}

/**
 * The clock's row keeps the height of a heading even when empty, or the bars would jump as a
 * recording starts and ends.
 */
export function VoiceStageView({phase, t, history, ms, still, ...press}: MeterMoment & MicPress) {
  const {ink, inkMuted} = usePalette();
  return (
    <View style={styles.stage}>
      <MicButtonView phase={phase} t={t} level={history.at(-1) ?? 0} still={still} {...press} />
      <View style={[styles.clock, {height: type.heading.lineHeight}]}>
        {phase === 'recording' && <RecClockView t={t} ms={ms} still={still} />}
      </View>
      <VoiceBarsView
        heights={barHeights(phase, t, history, BARS_BIG, still)}
        height={44}
        color={phase === 'idle' ? inkMuted : ink}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  // The rings need room above and below the button.
  stage: {alignItems: 'center', paddingTop: spacing.lg, gap: spacing.xs},
  clock: {marginTop: spacing.lg},
});
