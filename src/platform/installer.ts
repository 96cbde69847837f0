import {File} from 'expo-file-system';
// The newer interface tells a refused download's status only inside an English sentence.
import {createDownloadResumable} from 'expo-file-system/legacy';
import {startActivityAsync} from 'expo-intent-launcher';

const GRANT_READ_URI_PERMISSION = 1;

/** Resolves with the reply's status, whatever it is. `expected` is not above 0 when no size is given. */
export async function downloadPackage(
  url: string,
  to: string,
  onProgress: (written: number, expected: number) => void,
): Promise<number | undefined> {
  const download = createDownloadResumable(url, to, {}, progress =>
    onProgress(progress.totalBytesWritten, progress.totalBytesExpectedToWrite),
  );
  return (await download.downloadAsync())?.status;
}

/** Settles when the user leaves the installer, if the app lives to see that. */
export async function requestInstaller(uri: string): Promise<void> {
  await startActivityAsync('android.intent.action.VIEW', {
    data: new File(uri).contentUri,
    type: 'application/vnd.android.package-archive',
    flags: GRANT_READ_URI_PERMISSION,
  });
}
