/*
 * Shows the state of the voice input as a round button with rings around it. MicButton derives the
 * phase from that state, joins it with the clock and the newest level, and hands plain values on.
 * MicButtonView has micFrame turn them into scales and opacities, so the same view also serves a
 * caller that runs its own clock and meter.
 */
import {ActivityIndicator, StyleSheet, View} from 'react-native';
import {Icon} from '#/ui/kit/Icon';
import {Pressable} from '#/ui/kit/Pressable';
import {MIC_SIZE, radius, usePalette} from '#/ui/theme';
import {micFrame, phaseOf} from './meter';
import {useLiveMeter} from './useLiveMeter';
import {useMicClock} from './useMicClock';
import type {VoiceState} from './useVoiceInput';
import type {VoicePhase} from './voice-input';

export type MicPress = {disabled?: boolean; onPress?: () => void; accessibilityLabel: string};
type MicLook = MicPress & {size?: number; iconSize?: number};

/** A smaller button stands among other things, which its rings must not cover. */
const SMALL = 60;

export function MicButton({recorder, recording, busy, ...look}: VoiceState & MicLook) {
  const phase = phaseOf({recording, busy});
  const clock = useMicClock(phase !== 'idle');
  // One level is enough here, as the button shows only the present loudness; before the first
  // reading 0 stands in.
  const {history, probe} = useLiveMeter(recorder, recording, 1);
  return (
    <>
      {probe}
      <MicButtonView phase={phase} {...clock} level={history[0] ?? 0} {...look} />
    </>
  );
}

type MicButtonViewProps = MicLook & {phase: VoicePhase; t: number; level: number; still: boolean};

/**
 * Without an `onPress` the button can't be pressed, but only `disabled` fades it. The icon follows
 * the size unless it is given: 100 makes it 46.
 */
export function MicButtonView({
  phase,
  t,
  level,
  still,
  size = MIC_SIZE,
  iconSize = Math.round(size * 0.46),
  disabled = false,
  onPress,
  accessibilityLabel,
}: MicButtonViewProps) {
  const {minus, bronze} = usePalette();
  // The last argument holds the rings in: at full level and `t` 1.3, the first busy ring of a
  // small button grows to 1.072 times its size.
  const {button, rings} = micFrame(phase, t, level, still, size < SMALL ? 0.4 : 1);
  const backgroundColor = phase === 'recording' ? minus : bronze;
  return (
    <Pressable
      role="button"
      aria-label={accessibilityLabel}
      aria-busy={phase === 'busy'}
      disabled={disabled || !onPress}
      onPress={onPress}
      style={[styles.button, {width: size, height: size}, disabled && styles.disabled]}
    >
      {rings.map(({scale, opacity}, index) => (
        <View
          key={index}
          style={[styles.circle, {backgroundColor, opacity, transform: [{scale}]}]}
        />
      ))}
      <View style={[styles.circle, {backgroundColor, transform: [{scale: button}]}]}>
        <MicMark phase={phase} size={iconSize} />
      </View>
    </Pressable>
  );
}

function MicMark({phase, size}: {phase: VoicePhase; size: number}) {
  const {onBronze} = usePalette();
  if (phase === 'busy') return <ActivityIndicator aria-hidden color={onBronze} />;
  if (phase === 'idle') return <Icon name="mic" size={size} color={onBronze} />;
  // While recording, a rounded square takes the place of the icon: a size of 46 gives a side of 29
  // and corners of 6.
  const side = Math.round(size * 0.62);
  const borderRadius = Math.round(size * 0.14);
  return <View style={{width: side, height: side, borderRadius, backgroundColor: onBronze}} />;
}

const styles = StyleSheet.create({
  button: {borderRadius: radius.pill},
  circle: {
    position: 'absolute',
    width: '100%',
    height: '100%',
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.pill,
    pointerEvents: 'none',
  },
  disabled: {opacity: 0.4},
});
