/*
 * Holds the two makers of name-based ids, one synchronous and one given its digest, to the same
 * results, and shows which namespaces and digests they refuse.
 */
import {expect, test} from 'vitest';
import {sha1Sync, uuid5, uuidV5} from './name-ids';

const DNS = '6ba7b810-9dad-11d1-80b4-00c04fd430c8';
const sha1 = (bytes: Uint8Array) => Promise.resolve(sha1Sync(bytes));

// Case makes no difference, for the namespace is turned into bytes before hashing. The lone
// surrogate, which UTF-8 can't express, is encoded as the replacement character.
test.each([
  [DNS, 'www.example.com', '2ed6657d-e927-568b-95e1-2665a8aea6a2'],
  [DNS.toUpperCase(), 'www.example.com', '2ed6657d-e927-568b-95e1-2665a8aea6a2'],
  [DNS, '', '4ebd0208-8328-5d69-8c44-ec50939c0967'],
  [DNS, 'Бригада', '811a53d3-a8a1-5f1d-886c-29bb2b4826d6'],
  [DNS, '\ud800', '67d0a96b-f0b9-5bb4-b673-a604fae2abbb'],
])('in %s the name %j is %s', async (namespace, name, id) => {
  expect([uuid5(namespace, name), await uuidV5(namespace, name, sha1)]).toEqual([id, id]);
});

// One has a changed version digit, the other a changed variant digit.
test.each([DNS.replace('-11d1', '-91d1'), DNS.replace('-80b4', '-70b4')])(
  'only the synchronous one takes the namespace %s',
  async namespace => {
    expect(uuid5(namespace, 'a')).not.toBe(uuid5(DNS, 'a'));
    await expect(uuidV5(namespace, 'a', sha1)).rejects.toThrow(
      'Некорректный идентификатор бригады',
    );
  },
);

test('a namespace without hyphens and a digest of another length are refused', async () => {
  expect(() => uuid5(DNS.replaceAll('-', ''), 'a')).toThrow('Некорректный идентификатор бригады');
  await expect(uuidV5(DNS, 'a', () => Promise.resolve(new Uint8Array(32)))).rejects.toThrow(
    'Не удалось вычислить идентификатор',
  );
});
