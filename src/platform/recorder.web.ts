/*
 * Records the microphone in a browser and hands the sound over as a file in the cache. One
 * `MediaStream` feeds three parts that run side by side: the `MediaRecorder` collects the sound,
 * an audio graph measures its level, and a clock counts the time while the page is visible. `stop`
 * ends them all and frees the microphone, and only then waits for the sound and saves it.
 */
import {uuidv7} from '#/domain';
import {cache, fileIn, writeBytes} from './files.web';
import {randomBytes} from './random';
import type {Recording} from './recording';

export const VOICE_RECORDING = {mimeType: 'audio/mp4', audioBitsPerSecond: 128_000};

const openMicrophone = () => navigator.mediaDevices.getUserMedia({audio: {channelCount: 1}});
const close = (microphone: MediaStream) => microphone.getTracks().forEach(track => track.stop());

export async function askForMicrophone(): Promise<boolean> {
  try {
    close(await openMicrophone());
    return true;
  } catch {
    return false;
  }
}

export async function startRecording(): Promise<Recording> {
  const microphone = await openMicrophone();
  // Until `record` has returned, the caller has no `Recording` to stop, so a failure in it has to
  // free the microphone here.
  try {
    return record(microphone);
  } catch (error) {
    close(microphone);
    throw error;
  }
}

function record(microphone: MediaStream): Recording {
  const {mimeType, ...anyFormat} = VOICE_RECORDING;
  // Without a type the recorder takes a format of the browser's own choice; the bit rate still
  // holds.
  const options = MediaRecorder.isTypeSupported(mimeType) ? VOICE_RECORDING : anyFormat;
  const recorder = new MediaRecorder(microphone, options);
  // Awaited from the start: a microphone that is pulled out ends the recording by itself.
  const sound = new Promise<Blob>(resolve => {
    recorder.ondataavailable = event => resolve(event.data);
  });
  recorder.start();
  const meter = levelMeter(microphone);
  const time = pausedWhileHidden(recorder);
  return {
    read: () => ({db: meter.decibels(), ms: time.recorded()}),
    async stop() {
      recorder.stop();
      close(microphone);
      meter.end();
      time.end();
      return saved(await sound);
    },
  };
}

function levelMeter(microphone: MediaStream) {
  const audio = new AudioContext();
  const analyser = audio.createAnalyser();
  audio.createMediaStreamSource(microphone).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  return {
    decibels() {
      analyser.getFloatTimeDomainData(samples);
      // Samples run nominally from -1 to 1, so the loudest mean of squares is 1, which gives 0 dB.
      // A steady 0.1 gives 0.01 and so -20 dB; pure silence gives -Infinity.
      const power = samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length;
      return 10 * Math.log10(power);
    },
    end: () => void audio.close(),
  };
}

function pausedWhileHidden(recorder: MediaRecorder) {
  let before = 0;
  let since: number | null = performance.now();
  const recorded = () => before + (since === null ? 0 : performance.now() - since);
  const follow = () => {
    // Pausing or resuming a recorder that has ended throws.
    if (recorder.state === 'inactive') return;
    // Has to come before `since` changes, as `recorded` counts from it. Hidden after 4000 ms,
    // `before` stays at 4000; 1000 ms after the return the sum is 5000.
    before = recorded();
    since = document.hidden ? null : performance.now();
    for (const track of recorder.stream.getTracks()) track.enabled = !document.hidden;
    if (document.hidden) recorder.pause();
    else recorder.resume();
  };
  document.addEventListener('visibilitychange', follow);
  return {recorded, end: () => document.removeEventListener('visibilitychange', follow)};
}

async function saved(sound: Blob): Promise<string | null> {
  if (sound.size === 0) return null;
  const uri = fileIn(cache, 'recorder', `${uuidv7(randomBytes)}.m4a`);
  await writeBytes(uri, new Uint8Array(await sound.arrayBuffer()));
  return uri;
}
