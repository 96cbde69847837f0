import {MAX_TEAM_FILE_BYTES} from '#/server/formats/team/spaces';

const MIME_TYPES = new Map([
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.pdf', 'application/pdf'],
  ['.m4a', 'audio/mp4'],
  ['.mp3', 'audio/mpeg'],
  ['.webp', 'image/webp'],
]);

/** The kinds that the phone can show, each with the bytes that it begins with. */
const SHOWN: [extension: string, start: number[]][] = [
  ['.jpg', [0xff, 0xd8]],
  ['.png', [0x89, 0x50]],
  ['.pdf', [0x25, 0x50, 0x44, 0x46, 0x2d]],
];

const ZIP_START = [0x50, 0x4b];

/** The name and the type under which the file at this address is sent. */
export function uploadedAs(fileId: string, uri: string): {name: string; type: string} {
  const extension = /\.[a-z\d]{1,8}$/i.exec(uri)?.[0] ?? '.bin';
  const type = MIME_TYPES.get(extension.toLowerCase()) ?? 'application/octet-stream';
  return {name: fileId + extension, type};
}

/** Cameras' newer formats, which few programs read, and WebP. */
const OTHER_PICTURES = /^(.{4}ftyp(hei|hev|mif|msf|avi)|RIFF.{4}WEBP)/s;

/** As much of a file as tells what it is. */
export const START_BYTES = 12;

/** Whether the server wouldn't take the file as it is, and would take it as a JPEG; its name counts for nothing. */
export function needsJpeg(start: Uint8Array, size: number, type: string): boolean {
  const extension = extensionOfContent(start);
  if (extension === '.pdf') return false;
  if (extension !== '.bin') return size > MAX_TEAM_FILE_BYTES;
  return type.startsWith('image/') || OTHER_PICTURES.test(String.fromCharCode(...start));
}

export function extensionOfType(mime: string): string {
  return SHOWN.find(([extension]) => MIME_TYPES.get(extension) === mime)?.[0] ?? '.bin';
}

export function extensionOfContent(bytes: Uint8Array, otherwise = '.bin'): string {
  return SHOWN.find(([, start]) => beginsWith(bytes, start))?.[0] ?? otherwise;
}

/** What the web cabinet attaches is a table unless it is a picture or a document. */
export function extensionOfCabinetFile(bytes: Uint8Array): string {
  return extensionOfContent(bytes, beginsWith(bytes, ZIP_START) ? '.xlsx' : '.csv');
}

function beginsWith(bytes: Uint8Array, start: readonly number[]): boolean {
  return start.every((byte, i) => bytes[i] === byte);
}
