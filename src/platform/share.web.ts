import {setClipboardString} from './clipboard.web';
import {displayUri} from './files.web';

/** A desktop browser hands no files to other apps: the file is downloaded. */
export async function shareFile(uri: string): Promise<void> {
  const link = document.createElement('a');
  link.href = await displayUri(uri);
  link.download = decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1));
  link.click();
}

/** The text waits on the clipboard, which a browser may refuse when the last press is long past. */
export function shareText(text: string): Promise<'copied' | 'refused'> {
  return setClipboardString(text).then(
    () => 'copied',
    () => 'refused',
  );
}
