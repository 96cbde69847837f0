import {sha1} from '@noble/hashes/legacy.js';
import {concatBytes, hexToBytes, utf8ToBytes} from '@noble/hashes/utils.js';
import {DomainError} from '#/db/domain-error';
import {uuidText} from '#/domain';
import {UUID_SHAPE} from '#/server/formats/team/values';

/** The same id for the same name on every phone, so that a repeated step lands on the same rows. */
export function uuid5(namespace: string, name: string): string {
  if (!UUID_SHAPE.test(namespace)) throw new DomainError('Некорректный идентификатор бригады');
  const bytes = concatBytes(hexToBytes(namespace.replaceAll('-', '')), utf8ToBytes(name));
  return uuidText(sha1(bytes), 5);
}

/** One new id after another, for work that has no source of ids at hand. */
export function idsUnder(namespace: string, name: string): () => string {
  let drawn = 0;
  return () => uuid5(namespace, `${name}:${drawn++}`);
}
