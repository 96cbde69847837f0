/*
 * Wraps the bytes given, or else those read from the address, in a browser File.
 */
import {readBytes} from './files.web';
import type {SentFile} from './form-file';

export async function formFile(file: SentFile): Promise<Blob> {
  const bytes = file.bytes ?? (await readBytes(file.uri));
  return new File([bytes as Uint8Array<ArrayBuffer>], file.name, {type: file.type});
}
