import {expect, test} from 'vitest';
import {uuid5} from './name-ids';

const DNS = '6ba7b810-9dad-11d1-80b4-00c04fd430c8';

test.each([
  [DNS, 'www.example.com', '2ed6657d-e927-568b-95e1-2665a8aea6a2'],
  [DNS.toUpperCase(), 'www.example.com', '2ed6657d-e927-568b-95e1-2665a8aea6a2'],
  [DNS, '', '4ebd0208-8328-5d69-8c44-ec50939c0967'],
  [DNS, 'Бригада', '811a53d3-a8a1-5f1d-886c-29bb2b4826d6'],
  [DNS, '\ud800', '67d0a96b-f0b9-5bb4-b673-a604fae2abbb'],
])('in %s the name %j is %s', (namespace, name, id) => {
  expect(uuid5(namespace, name)).toBe(id);
});

test('a namespace without hyphens is refused', () => {
  expect(() => uuid5(DNS.replaceAll('-', ''), 'a')).toThrow('Некорректный идентификатор бригады');
});
