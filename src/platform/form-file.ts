import {readBytes} from './files';

/**
 * A file as a part of an upload. The phone's fetch takes any object with these three members.
 * It is read here, since fetch would report a lost file like a lost connection.
 */
export async function formFile(file: {uri: string; name: string; type: string}): Promise<Blob> {
  const bytes = await readBytes(file.uri);
  return {name: file.name, type: file.type, bytes: () => Promise.resolve(bytes)} as unknown as Blob;
}
