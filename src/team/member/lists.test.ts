/*
 * Runs the page readers against in-memory lists, for pages that shrink when parsed and for lists
 * that change order during the reading.
 */
import {expect, test, vi} from 'vitest';
import {z} from 'zod';
import {readableRows} from '#/server/formats/team/rows';
import {allLatest, wholeList} from './lists';

test('a full page with a row that can not be read is followed by the next', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The first page comes out as 99 numbers of 100 sent, so a reader that counted the parsed rows
  // would stop before 99 to 148.
  const sent = ['bad', ...Array.from({length: 149}, (_, n) => n)];
  const rows = readableRows(z.number());
  const read = await allLatest(({limit, offset}) =>
    Promise.resolve(rows.parse(sent.slice(offset, offset + limit))),
  );
  expect(read).toEqual(sent.slice(1));
});

test('a whole list has also what came to its front while it was read', async () => {
  let ids = Array.from({length: 250}, (_, n) => n);
  let pages = 0;
  const read = await wholeList(({limit, offset}) => {
    const page = ids.slice(offset, offset + limit).map(id => ({id: String(id)}));
    // The 240th changes after the first page, and a new one comes after the second.
    if (pages === 0) ids = [240, ...ids.filter(id => id !== 240)];
    // Page three then starts at 198 and misses both 240 and 250, which a second pass finds at the
    // front.
    if (pages === 1) ids = [250, ...ids];
    pages++;
    return Promise.resolve(page);
  });
  expect(new Set(read.map(({id}) => Number(id)))).toEqual(new Set(Array(251).keys()));
});
