import type {ImagePickerAsset} from 'expo-image-picker';
import {
  launchCameraAsync,
  launchImageLibraryAsync,
  requestCameraPermissionsAsync,
  requestMediaLibraryPermissionsAsync,
} from 'expo-image-picker';

export type PhotoSource = 'camera' | 'gallery';

/** A photo in a temporary place: copy it to keep it. */
export interface PickedPhoto {
  uri: string;
  type: string;
}

export interface PhotoOptions {
  /** JPEG quality, 0 to 1. */
  quality: number;
  /** How many photos the gallery lets the user pick at once. */
  limit?: number;
}

/** Asks the user where need be; false when photos of this source may not be taken. */
export async function askForPhotos(source: PhotoSource): Promise<boolean> {
  const {granted} =
    source === 'camera'
      ? await requestCameraPermissionsAsync()
      : await requestMediaLibraryPermissionsAsync();
  return granted;
}

/** The photos taken or picked; none when the user thought better of it. */
export async function pickPhotos(
  source: PhotoSource,
  {quality, limit = 1}: PhotoOptions,
): Promise<PickedPhoto[]> {
  const {assets} =
    source === 'camera'
      ? await launchCameraAsync({mediaTypes: 'images', quality})
      : await launchImageLibraryAsync({
          mediaTypes: 'images',
          quality,
          allowsMultipleSelection: limit > 1,
          selectionLimit: limit,
        });
  return (assets ?? []).map(picked);
}

export function picked({uri, mimeType}: ImagePickerAsset): PickedPhoto {
  return {uri, type: mimeType || 'image/jpeg'};
}
