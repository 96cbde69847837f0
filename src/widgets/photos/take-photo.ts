import type {PhotoSource} from '#/platform/image-picker';
import {askForPhotos} from '#/platform/image-picker';
import {keepFile} from '#/platform/kept-files';
import {appAlert} from '#/ui/dialogs/app-alert';
import type {AskForPhotos} from './photo-errand';

export interface PhotoKeeping {
  /** Where in the app's documents new photos are kept. */
  folder: string;
  /** JPEG quality, 0 to 1. */
  quality: number;
}

const NO_ACCESS: Record<PhotoSource, string> = {
  camera: 'Разрешите камеру в настройках телефона',
  gallery: 'Разрешите доступ к фото',
};

export function tellNoAccess(source: PhotoSource): void {
  appAlert('Нет доступа', NO_ACCESS[source]);
}

/** The kept file of one photo; null when it may not be taken, or the user thought better of it. */
export async function takePhoto(
  ask: AskForPhotos,
  source: PhotoSource,
  {folder, quality}: PhotoKeeping,
): Promise<string | null> {
  if (!(await askForPhotos(source))) {
    tellNoAccess(source);
    return null;
  }
  const [photo] = await ask(source, {quality});
  return photo ? keepFile(photo.uri, folder, 'jpg') : null;
}
