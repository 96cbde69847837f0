import {readBytes} from './files';
import {plainFileName} from './plain-file-name';

export interface SentFile {
  uri: string;
  name: string;
  type: string;
  /** Sent in place of what lies at the address. */
  bytes?: Uint8Array;
}

/**
 * A file as a part of an upload. The phone's fetch takes any object with a name, a type and `bytes`,
 * and sends a name in Cyrillic as "%D0%9F…". It is read here, since fetch would report a lost file
 * like a lost connection.
 */
export async function formFile(file: SentFile): Promise<Blob> {
  const bytes = file.bytes ?? (await readBytes(file.uri));
  const {length: size} = bytes;
  const part = {
    name: plainFileName(file.name),
    type: file.type,
    size,
    bytes: () => Promise.resolve(bytes),
  };
  return part as unknown as Blob;
}
