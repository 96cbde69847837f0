// Not expo-camera: in a browser without a decoder of its own it downloads one from a public address.
import type jsQR from 'jsqr';
import {useEffect, useEffectEvent, useRef} from 'react';
import type {QrCameraProps} from './qr-camera';

const BACK_CAMERA = {video: {facingMode: 'environment', width: {ideal: 1280}}};
const FRAME_MS = 250;

export async function mayScan(): Promise<boolean> {
  try {
    return (await navigator.permissions.query({name: 'camera'})).state === 'granted';
  } catch {
    // Not every browser tells.
    return false;
  }
}

/** A browser asks only by opening the camera. One that is missing is no refusal: the view reports it. */
export async function askToScan(): Promise<boolean> {
  try {
    switchOff(await navigator.mediaDevices.getUserMedia(BACK_CAMERA));
    return true;
  } catch (error) {
    return (error as Error).name !== 'NotAllowedError';
  }
}

function switchOff(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

/** Evaluated at the first frame, but part of the app's script: a code is scanned without a network too. */
// eslint-disable-next-line @typescript-eslint/no-require-imports
const decoder = () => require('jsqr') as typeof jsQR;

function codeIn(video: HTMLVideoElement, canvas: HTMLCanvasElement): string | undefined {
  if (video.readyState < video.HAVE_CURRENT_DATA || video.videoWidth === 0) return undefined;
  const width = (canvas.width = video.videoWidth);
  const height = (canvas.height = video.videoHeight);
  const context = canvas.getContext('2d', {willReadFrequently: true})!;
  context.drawImage(video, 0, 0);
  const {data} = context.getImageData(0, 0, width, height);
  return decoder()(data, width, height, {inversionAttempts: 'dontInvert'})?.data;
}

export function QrCamera({paused, onScanned, onFailed}: QrCameraProps) {
  const video = useRef<HTMLVideoElement>(null);
  const report = useEffectEvent(onScanned);
  const fail = useEffectEvent(onFailed);

  useEffect(() => {
    let isDrawn = true;
    let stream: MediaStream | undefined;
    const switchOn = async () => {
      stream = await navigator.mediaDevices.getUserMedia(BACK_CAMERA);
      if (isDrawn && video.current) video.current.srcObject = stream;
      else switchOff(stream);
    };
    switchOn().catch(() => isDrawn && fail());
    return () => {
      isDrawn = false;
      if (stream) switchOff(stream);
    };
  }, []);

  useEffect(() => {
    if (paused) return;
    const canvas = document.createElement('canvas');
    const timer = setInterval(() => {
      const text = video.current && codeIn(video.current, canvas);
      if (text) report(text);
    }, FRAME_MS);
    return () => clearInterval(timer);
  }, [paused]);

  return <video ref={video} autoPlay muted playsInline style={FILL} />;
}

const FILL = {position: 'absolute', width: '100%', height: '100%', objectFit: 'cover'} as const;
