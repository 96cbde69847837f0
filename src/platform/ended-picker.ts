import {getPendingResultAsync} from 'expo-image-picker';
import {compressPhoto} from './compress-photo';
import {cache, fileIn, fileSize, listFiles, modifiedAt} from './files';
import type {PickedPhoto} from './image-picker';
import {picked} from './image-picker';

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
