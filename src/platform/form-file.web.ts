import {readBytes} from './files.web';

export async function formFile(file: {
  uri: string;
  type: string;
  bytes?: Uint8Array;
}): Promise<Blob> {
  const bytes = file.bytes ?? (await readBytes(file.uri));
  return new Blob([bytes as Uint8Array<ArrayBuffer>], {type: file.type});
}
