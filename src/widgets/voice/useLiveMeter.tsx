/*
 * Polls a recorder and keeps its recent levels and its length as React state. The hook makes a
 * `MeterProbe` element while a recording lasts, and the caller has to render it, because the timer
 * lives in that component's effect. Each new reading comes back through `onSample` and renders the
 * hook's owner again.
 */
import {useCallback, useEffect, useState} from 'react';
import {useInForeground} from '#/platform/app-state';
import type {RecorderReading} from '#/platform/recording';
import {levelFromDb, pushLevel} from './meter';
import type {Recorder} from './voice-input';

const SAMPLE_MS = 80;
const SILENCE = {history: [] as number[], ms: 0};

type MeterProbeProps = {
  recorder: Recorder;
  onSample: (db: number | undefined, ms: number) => void;
};

export function MeterProbe({recorder, onSample}: MeterProbeProps) {
  const inForeground = useInForeground();
  useEffect(() => {
    if (!inForeground) return;
    let last: RecorderReading | undefined;
    const timer = setInterval(() => {
      const reading = recorder.read();
      // A reading equal to the one before adds no level, so the history doesn't fill with repeats.
      if (reading.db !== last?.db || reading.ms !== last?.ms) onSample(reading.db, reading.ms);
      last = reading;
    }, SAMPLE_MS);
    return () => clearInterval(timer);
  }, [recorder, onSample, inForeground]);
  return null;
}

/** The last levels and the length of a recording; they come while `probe` stands on the screen. */
export function useLiveMeter(recorder: Recorder, recording: boolean, keep: number) {
  const [meter, setMeter] = useState(SILENCE);
  const [wasRecording, setWasRecording] = useState(recording);
  // Setting state during the render makes React render again before it paints, so a new recording
  // doesn't show the levels of the last one. After a stop they stay.
  if (recording !== wasRecording) {
    setWasRecording(recording);
    if (recording) setMeter(SILENCE);
  }
  // The callback has to keep its identity between renders: it is a dependency of the probe's
  // effect, and each sample causes a render that would otherwise restart the timer.
  const onSample = useCallback(
    (db: number | undefined, ms: number) =>
      setMeter(({history}) => ({history: pushLevel(history, levelFromDb(db), keep), ms})),
    [keep],
  );
  const probe = recording ? <MeterProbe recorder={recorder} onSample={onSample} /> : null;
  return {...meter, probe};
}
