import type {ImagePickerAsset} from 'expo-image-picker';
import {
  getPendingResultAsync,
  launchCameraAsync,
  launchImageLibraryAsync,
  requestCameraPermissionsAsync,
  requestMediaLibraryPermissionsAsync,
} from 'expo-image-picker';
import {compressPhoto} from './compress-photo';
import {cache, fileIn, fileSize, listFiles, modifiedAt} from './files';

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

function picked({uri, mimeType}: ImagePickerAsset): PickedPhoto {
  return {uri, type: mimeType || 'image/jpeg'};
}

/** Where the camera writes its photo, and the picker the copies that it hands out. */
const pickerFiles = () => listFiles(fileIn(cache, 'ImagePicker'));

/** To be noted before a photo is asked for: later files are newer. */
export function pickerMark(): number {
  return Math.max(0, ...pickerFiles().map(modifiedAt));
}

/** What was photographed or picked while the phone ended the app, which had noted the mark. */
export async function photosOfEndedApp(mark: number, quality: number): Promise<PickedPhoto[]> {
  const result = await getPendingResultAsync();
  if (result && 'assets' in result && result.assets) return result.assets.map(picked);
  // An app that was killed outright left the picker no time to note the question: there is only
  // the file of the camera, which stays empty when the user thought better of it.
  const later = pickerFiles()
    .filter(uri => modifiedAt(uri) > mark)
    .sort((a, b) => modifiedAt(a) - modifiedAt(b));
  for (const uri of later) {
    if ((await fileSize(uri)) === 0) continue;
    return [{uri: await compressPhoto(uri, {quality}), type: 'image/jpeg'}];
  }
  return [];
}
