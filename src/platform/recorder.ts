import type {AudioRecorder, RecordingOptions} from 'expo-audio';
import {
  AudioModule,
  RecordingPresets,
  requestRecordingPermissionsAsync,
  setAudioModeAsync,
} from 'expo-audio';
import {Platform} from 'react-native';
import {onForeground} from './app-state';
import {deleteFile} from './kept-files';
import type {Recording} from './recording';

export const VOICE_RECORDING: RecordingOptions = {
  ...RecordingPresets.HIGH_QUALITY,
  numberOfChannels: 1,
  isMeteringEnabled: true,
};

/** Asks the user where need be; false when he may not be listened to. */
export async function askForMicrophone(): Promise<boolean> {
  return (await requestRecordingPermissionsAsync()).granted;
}

export async function startRecording(): Promise<Recording> {
  // The package's hook would release the recorder with its screen, before the file is cleared away.
  const {android, ios, web: _web, ...common} = VOICE_RECORDING;
  const recorder = new AudioModule.AudioRecorder({
    ...common,
    ...Platform.select<object>({android, ios}),
  });
  await orGiveUp(recorder, async () => {
    await setAudioModeAsync({allowsRecording: true, playsInSilentMode: true});
    await recorder.prepareToRecordAsync();
    recorder.record();
  });
  // A call leaves it standing, also once the app is back.
  const stopResuming = onForeground(() => {
    if (!recorder.isRecording) recorder.record();
  });
  return {
    read() {
      const {metering, durationMillis} = recorder.getStatus();
      return {db: metering, ms: durationMillis};
    },
    async stop() {
      stopResuming();
      await orGiveUp(recorder, () => recorder.stop());
      const {uri} = recorder;
      await release(recorder);
      return uri || null;
    },
  };
}

async function orGiveUp(recorder: AudioRecorder, step: () => Promise<void>): Promise<void> {
  try {
    await step();
  } catch (error) {
    deleteFile(recorder.uri);
    await release(recorder);
    throw error;
  }
}

async function release(recorder: AudioRecorder): Promise<void> {
  recorder.release();
  // What was said is worth more than the mode.
  await setAudioModeAsync({allowsRecording: false}).catch(console.warn);
}
