import {sha1} from '@noble/hashes/legacy.js';
import {concatBytes, hexToBytes, utf8ToBytes} from '@noble/hashes/utils.js';
import {DomainError} from '#/db/domain-error';
import {uuidText} from '#/domain';
import {TEAM_UUID} from '#/server/formats/team-records';
import {UUID_SHAPE} from '#/server/formats/team/values';

export type Sha1 = (bytes: Uint8Array) => Promise<Uint8Array>;

const SHA1_BYTES = 20;

export function sha1Sync(bytes: Uint8Array): Uint8Array {
  return sha1(bytes);
}

/** The same id for the same name on every phone, so that a repeated step lands on the same rows. */
export function uuid5(namespace: string, name: string): string {
  return uuidText(sha1Sync(qualified(namespace, name, UUID_SHAPE)), 5);
}

/** The request in which a crew's record goes to the owner for the first time, for the second, and so on. */
export const revisionId = (recordId: string, rev: number) => uuid5(recordId, `rev:${rev}`);

/** `uuid5` with the caller's digest, in a namespace that is valid on the wire. */
export async function uuidV5(namespace: string, name: string, digestOf: Sha1): Promise<string> {
  const digest = await digestOf(qualified(namespace, name, TEAM_UUID));
  if (digest.length !== SHA1_BYTES) throw new DomainError('Не удалось вычислить идентификатор');
  return uuidText(digest, 5);
}

function qualified(namespace: string, name: string, pattern: RegExp): Uint8Array {
  if (!pattern.test(namespace)) throw new DomainError('Некорректный идентификатор бригады');
  return concatBytes(hexToBytes(namespace.replaceAll('-', '')), utf8ToBytes(name));
}

/** One new id after another, for work that has no source of ids at hand. */
export function idsUnder(namespace: string, name: string): () => string {
  let drawn = 0;
  return () => uuid5(namespace, `${name}:${drawn++}`);
}
