/** Not through expo-clipboard, which reports a write that the browser refused as done. */
export async function setClipboardString(text: string): Promise<void> {
  await navigator.clipboard.writeText(text);
}
