import {KeloError} from '#/server/errors';
import type {ServerRequest} from './transport';

/** Where a file's bytes are, and the name and MIME type under which it is sent. */
export interface FileRef {
  uri: string;
  name: string;
  type: string;
  /** Sent in place of what lies at the address. */
  bytes?: Uint8Array<ArrayBuffer>;
  /** The server compares its digest: not a byte may change. */
  exact?: true;
}

export const GET: ServerRequest = {method: 'GET'};
export const POST: ServerRequest = {method: 'POST'};
export const DELETE: ServerRequest = {method: 'DELETE'};

export function postJson(record: unknown, headers?: Record<string, string>): ServerRequest {
  return {
    method: 'POST',
    headers: {'Content-Type': 'application/json', ...headers},
    body: JSON.stringify(record),
  };
}

/** A template for paths with ids in them: no id can lead to another route. */
export function route(texts: TemplateStringsArray, ...ids: (string | number)[]): string {
  return String.raw({raw: texts}, ...ids.map(segment));
}

function segment(id: string | number): string {
  // However they are encoded, an address reads these as steps between folders.
  if (/^\.{0,2}$/.test(String(id))) throw new KeloError('rejected', 'Неверный номер записи');
  return encodeURIComponent(id);
}

const PICTURE_TYPES = new Map([
  ['png', 'image/png'],
  ['webp', 'image/webp'],
]);

export function screenshotRef(uri: string): FileRef {
  const extension = /\.([a-z0-9]+)(?:\?.*)?$/i.exec(uri)?.[1]?.toLowerCase() ?? 'jpg';
  const type = PICTURE_TYPES.get(extension);
  return {uri, name: `screenshot.${type ? extension : 'jpg'}`, type: type ?? 'image/jpeg'};
}
