import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {onForeground} from '#/platform/app-state';
import {deleteFile, keepFile} from '#/platform/kept-files';
import {askForMicrophone, startRecording} from '#/platform/recorder';
import {keepScreenOn} from '#/platform/screen-awake';
import {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';
import {useLatest} from '#/ui/hooks/useLatest';
import type {ClipHandler, Recorder, VoiceDevice, VoiceOptions, VoicePhase} from './voice-input';
import {VoiceInput} from './voice-input';

const device: VoiceDevice = {
  askForMicrophone,
  startRecording,
  keepFile,
  deleteFile,
  nowMs: () => Date.now(),
  tell: appAlert,
  showError,
};

/** What the views of a recording are given. */
export interface VoiceState {
  recorder: Recorder;
  recording: boolean;
  /** From the stop until the clip's handler has ended. */
  busy: boolean;
}

/** The microphone of a screen. The clip goes to `onClip` as it was at the tap that stopped it. */
export function useVoiceInput(
  onClip: ClipHandler,
  options?: VoiceOptions,
): VoiceState & {toggle: () => void; drop: () => void} {
  const [phase, setPhase] = useState<VoicePhase>('idle');
  const [input] = useState(() => new VoiceInput(device, setPhase));
  const drop = useCallback(() => input.leave(), [input]);
  const latest = useLatest(options);
  useFocusEffect(useCallback(() => () => input.leave(latest.current?.onLeft), [input, latest]));
  const recording = phase === 'recording';
  const toggle = () => void input.toggle(onClip, options);
  const send = useLatest(toggle);
  useEffect(() => (recording ? keepScreenOn() : undefined), [recording]);
  useEffect(
    () => (recording ? onForeground(() => input.comeBack(() => send.current())) : undefined),
    [recording, input, send],
  );
  return {
    recorder: input,
    recording,
    busy: phase === 'busy',
    toggle,
    drop,
  };
}
