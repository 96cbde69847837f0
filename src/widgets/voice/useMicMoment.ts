/*
 * Joins the phase, the animation time and the recent levels of a microphone into one object for
 * its views. Two separate timers feed it: one moves `t`, the other polls the recorder and adds to
 * the history. They stop under different conditions, so the levels can go on while the animation
 * stands.
 */
import {useIsFocused} from 'expo-router';
import {useEffect, useState} from 'react';
import {useInForeground} from '#/platform/app-state';
import {useReducedMotion} from '#/platform/appearance';
import type {RecorderReading} from '#/platform/recording';
import {levelFromDb, phaseOf, pushLevel} from './meter';
import type {VoiceState} from './useVoiceInput';

const PERIOD_MS = 33;
const CALM_PERIOD_MS = 110;
const SAMPLE_MS = 80;
const SILENCE = {history: [] as number[], ms: 0};

/** What the views of a microphone draw at a moment, with its last `bars` levels; one that `breathes` moves at rest, too. */
export function useMicMoment(
  {recorder, recording, busy}: VoiceState,
  bars: number,
  breathes = false,
) {
  const phase = phaseOf({recording, busy});
  const isIdle = phase === 'idle';
  const still = useReducedMotion();
  const focused = useIsFocused();
  const inForeground = useInForeground();
  const [t, setT] = useState(0);
  const moves = (breathes || !isIdle) && focused && inForeground && !still;
  // The time starts anew when the phase enters or leaves idle. From recording to busy neither
  // dependency changes by itself, so `t` runs on without a jump.
  useEffect(() => {
    if (!moves) return;
    const start = performance.now();
    const tick = () => setT((performance.now() - start) / 1000);
    const timer = setInterval(tick, isIdle ? CALM_PERIOD_MS : PERIOD_MS);
    return () => clearInterval(timer);
  }, [moves, isIdle]);

  const [meter, setMeter] = useState(SILENCE);
  const [wasRecording, setWasRecording] = useState(recording);
  // Done during the render, so that the old levels are gone before the new recording is painted.
  // The end of a recording leaves them in place.
  if (recording !== wasRecording) {
    setWasRecording(recording);
    if (recording) setMeter(SILENCE);
  }
  // Neither focus nor reduced motion counts here: a still view needs its levels, too.
  const listens = recording && inForeground;
  useEffect(() => {
    if (!listens) return;
    let last: RecorderReading | undefined;
    const timer = setInterval(() => {
      const {db, ms} = recorder.read();
      if (db !== last?.db || ms !== last?.ms) {
        // The updater form reads the newest history, so the effect needn't depend on `meter` and
        // restart its timer with every sample.
        setMeter(({history}) => ({history: pushLevel(history, levelFromDb(db), bars), ms}));
      }
      last = {db, ms};
    }, SAMPLE_MS);
    return () => clearInterval(timer);
  }, [listens, recorder, bars]);
  return {phase, t, still, ...meter};
}

export type MicMoment = ReturnType<typeof useMicMoment>;
