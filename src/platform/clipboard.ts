import {setStringAsync} from 'expo-clipboard';

/** Fails when the text is not on the clipboard afterwards. */
export async function setClipboardString(text: string): Promise<void> {
  if (!(await setStringAsync(text))) throw new Error('The clipboard refused the text');
}
