/*
 * Turns decibels, a phase and a time in seconds into the numbers by which a microphone button, its
 * rings and its bars can be drawn. Nothing here keeps state or reads a clock, so the same
 * arguments give the same picture. `levelFromDb` brings a reading to the range from 0 to 1,
 * `pushLevel` adds it to a history, and `barHeights` reads that history back; `micFrame` takes a
 * single level instead.
 */
import type {VoicePhase} from './voice-input';

export const BARS_BIG = 28;
export const BARS_COMPACT = 18;

/**
 * With these two, -50 dB and less gives level 0, -30 dB gives 0.5, and -10 dB and more gives 1.
 */
const FLOOR_DB = -50;
const SPAN_DB = 40;
const BREATH_SECONDS = 2.6;
const RING_SECONDS = 1.8;
const RINGS = 3;

const clamped = (level: number) => Math.min(Math.max(level, 0), 1);
const fraction = (value: number) => value - Math.floor(value);

export function phaseOf({recording, busy}: {recording: boolean; busy: boolean}): VoicePhase {
  return busy ? 'busy' : recording ? 'recording' : 'idle';
}

export function levelFromDb(db: number | null | undefined): number {
  return typeof db === 'number' && Number.isFinite(db) ? clamped((db - FLOOR_DB) / SPAN_DB) : 0;
}

/**
 * Returns a new array, so a history held in React state is not changed in place. `keep` has to be
 * at least 1, because `slice(-0)` would return the whole array.
 */
export function pushLevel(history: readonly number[], level: number, keep: number): number[] {
  return [...history, clamped(level)].slice(-keep);
}

interface MicFrame {
  /** The scale of the button. */
  button: number;
  rings: {scale: number; opacity: number}[];
}

/** The button at `t` seconds: it breathes while it waits, and sends out rings while it listens. */
export function micFrame(
  phase: VoicePhase,
  t: number,
  level: number,
  still = false,
  ringScale = 1,
): MicFrame {
  if (still) return {button: 1, rings: []};
  const ring = (growth: number, opacity: number) => ({scale: 1 + growth * ringScale, opacity});
  // Goes from 0 at `t` = 0 to 1 at 1.3 s and back to 0 at 2.6 s, without a jump where the cycles
  // meet.
  const breath = (1 - Math.cos((2 * Math.PI * t) / BREATH_SECONDS)) / 2;
  switch (phase) {
    case 'idle':
      return {
        button: 1 + 0.025 * breath,
        rings: [ring(0.1 + 0.14 * breath, 0.16 * (1 - breath) + 0.06)],
      };
    case 'busy':
      return {button: 1, rings: [ring(0.08 + 0.1 * breath, 0.1 + 0.1 * breath)]};
    case 'recording': {
      const loud = clamped(level);
      const rings = Array.from({length: RINGS}, (_, index) => {
        // The rings are a third of a cycle apart: at `t` = 0 they stand at 0, 1/3 and 2/3. The
        // opacity reaches 0 as the progress nears 1, which hides the leap back to the start.
        const progress = fraction(t / RING_SECONDS + index / RINGS);
        return ring(progress * (0.45 + 0.35 * loud), (1 - progress) * (0.3 + 0.35 * loud));
      });
      return {button: 1 + 0.05 * loud, rings};
    }
  }
}

/** From left to right: the voice with its newest level last, a running wave, or a low ripple. */
export function barHeights(
  phase: VoicePhase,
  t: number,
  history: readonly number[],
  count: number,
  still = false,
): number[] {
  return Array.from({length: count}, (_, bar) => {
    switch (phase) {
      case 'recording': {
        // A short history fills the bars from the right: with 3 levels and 5 bars, bars 0 and 1
        // look up indexes -2 and -1, find nothing and count as silence.
        const level = history[history.length - count + bar] ?? 0;
        const wobble = still ? 1 : 0.88 + 0.12 * Math.sin(9 * t + 1.7 * bar);
        return clamped(0.08 + 0.92 * level * wobble);
      }
      case 'busy': {
        // The lower half of the sine is cut off, which leaves a flat gap between the crests.
        // Subtracting `bar / count` makes the crest run to the right.
        const wave = still ? 0.5 : Math.max(Math.sin(2 * Math.PI * (1.1 * t - bar / count)), 0);
        return 0.12 + 0.5 * wave ** 2;
      }
      case 'idle':
        return still ? 0.1 : 0.08 + (0.05 * (1 + Math.sin(2.2 * t + 0.45 * bar))) / 2;
    }
  });
}

export function recDotOn(t: number): boolean {
  return fraction(t) < 0.6;
}

export function formatClock(ms: number): string {
  // Whole seconds, rounded down and not below zero: 65 999 ms gives `1:05`. Minutes don't turn
  // into hours, so an hour reads `60:00`.
  const seconds = Math.max(Math.floor(ms / 1000), 0);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
