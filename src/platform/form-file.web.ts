import {readBytes} from './files.web';

export async function formFile(file: {
  uri: string;
  name: string;
  type: string;
  bytes?: Uint8Array;
}): Promise<Blob> {
  const bytes = file.bytes ?? (await readBytes(file.uri));
  return new File([bytes as Uint8Array<ArrayBuffer>], file.name, {type: file.type});
}
