import {readBytes} from './files.web';

export async function formFile({uri, type}: {uri: string; type: string}): Promise<Blob> {
  return new Blob([(await readBytes(uri)) as Uint8Array<ArrayBuffer>], {type});
}
