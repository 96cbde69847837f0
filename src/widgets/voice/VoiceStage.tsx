import {StyleSheet, View} from 'react-native';
import {spacing, type, usePalette} from '#/ui/theme';
import {barHeights, BARS_BIG} from './meter';
import type {MicPress} from './MicButton';
import {MicButton} from './MicButton';
import {useMicMoment} from './useMicMoment';
import type {VoiceState} from './useVoiceInput';
import {RecordingClock, VoiceBars} from './VoiceMeter';

/** The large button over its meter, for a screen whose matter is to listen. */
export function VoiceStage({recorder, recording, busy, ...press}: VoiceState & MicPress) {
  const {ink, inkMuted} = usePalette();
  const moment = useMicMoment({recorder, recording, busy}, BARS_BIG, true);
  const {phase, t, history, still} = moment;
  return (
    <View style={styles.stage}>
      <MicButton moment={moment} {...press} />
      <View style={[styles.clock, {height: type.heading.lineHeight}]}>
        {phase === 'recording' && <RecordingClock {...moment} />}
      </View>
      <VoiceBars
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
