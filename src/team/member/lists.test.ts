import {expect, test, vi} from 'vitest';
import {z} from 'zod';
import {readableRows} from '#/server/formats/team/rows';
import {allLatest} from './lists';

test('a full page with a row that can not be read is followed by the next', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const sent = ['bad', ...Array.from({length: 149}, (_, n) => n)];
  const rows = readableRows(z.number());
  const read = await allLatest(({limit, offset}) =>
    Promise.resolve(rows.parse(sent.slice(offset, offset + limit))),
  );
  expect(read).toEqual(sent.slice(1));
});
