import {useLocalSearchParams, useSegments} from 'expo-router';
import {useEffect} from 'react';
import {z} from 'zod';
import {appDb, seedDeps} from '#/db/app-db';
import {getJsonSetting, setJsonSetting, setSetting} from '#/db/settings';
import {photosOfEndedApp, pickerMark} from '#/platform/ended-picker';
import type {PhotoOptions, PhotoSource, PickedPhoto} from '#/platform/image-picker';
import {pickPhotos} from '#/platform/image-picker';
import {fileExists} from '#/platform/kept-files';
import {useLatest} from '#/ui/hooks/useLatest';

const SETTING = 'photo_errand';

/**
 * The camera and the gallery are other apps: on a phone short of memory Android ends this one behind
 * them. What it needs to go on from there lies in the database until the user is back.
 */
const ErrandSchema = z.object({
  /** The route of the screen that asked. */
  pathname: z.string(),
  params: z.record(z.string(), z.string()),
  /** The photos that it held already. */
  held: z.array(z.string()),
  quality: z.number(),
  mark: z.number(),
});
type Errand = z.infer<typeof ErrandSchema>;

interface Returned {
  photos: PickedPhoto[];
  held: string[];
}

/** For the screen of this route. */
let returned: (Returned & {pathname: string}) | null = null;

/** For the start of the app: leads back to the screen that asked for a photo before the app was ended. */
export async function finishErrand(
  open: (route: Pick<Errand, 'pathname' | 'params'>) => void,
): Promise<void> {
  const errand = ErrandSchema.safeParse(getJsonSetting(appDb, SETTING)).data;
  if (!errand) return;
  const {pathname, params, mark, quality} = errand;
  try {
    const photos = await photosOfEndedApp(mark, quality);
    const held = errand.held.filter(fileExists);
    if (photos.length + held.length === 0) return;
    returned = {pathname, photos, held};
    open({pathname, params});
  } finally {
    setSetting(appDb, SETTING, '', seedDeps);
  }
}

type ErrandOptions = {
  /** What leads back to the record, beside the parameters with which the screen was opened. */
  params?: Record<string, string>;
  held?: readonly string[];
  /** Takes what an errand brought that outlived the app. */
  onReturn: (returned: Returned) => void;
};

export type AskForPhotos = typeof pickPhotos;

/** Sends the user for photos, in a way that survives the end of the app. */
export function usePhotoErrand({params, held = [], onReturn}: ErrandOptions): AskForPhotos {
  const pathname = `/${useSegments().join('/')}`;
  const opened = useLocalSearchParams<Record<string, string>>();
  const latest = useLatest(onReturn);
  useEffect(() => {
    if (returned?.pathname !== pathname) return;
    const brought = returned;
    returned = null;
    latest.current(brought);
  }, [pathname, latest]);

  return async (source: PhotoSource, options: PhotoOptions) => {
    const errand: Errand = {
      pathname,
      params: {...opened, ...params},
      held: [...held],
      quality: options.quality,
      mark: pickerMark(),
    };
    setJsonSetting(appDb, SETTING, errand, seedDeps);
    try {
      return await pickPhotos(source, options);
    } finally {
      setSetting(appDb, SETTING, '', seedDeps);
    }
  };
}
