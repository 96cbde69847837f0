import {Camera, CameraView} from 'expo-camera';
import {StyleSheet} from 'react-native';

export type QrCameraProps = {
  /** The picture goes on, but no code is reported. */
  paused: boolean;
  /** Hears of a code many times a second, as long as it is in sight. */
  onScanned: (text: string) => void;
  /** There is no camera, or something else holds it. */
  onFailed: () => void;
};

/** Without asking the user. */
export async function mayScan(): Promise<boolean> {
  return (await Camera.getCameraPermissionsAsync()).granted;
}

export async function askToScan(): Promise<boolean> {
  return (await Camera.requestCameraPermissionsAsync()).granted;
}

/** The back camera, over the whole of its parent; it is on as long as it is drawn. */
export function QrCamera({paused, onScanned, onFailed}: QrCameraProps) {
  return (
    <CameraView
      facing="back"
      barcodeScannerSettings={{barcodeTypes: ['qr']}}
      onBarcodeScanned={paused ? undefined : ({data}) => onScanned(data)}
      onMountError={onFailed}
      style={StyleSheet.absoluteFill}
    />
  );
}
