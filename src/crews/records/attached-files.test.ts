/*
 * Checks which photos a route may bring into a draft, and how a changed choice of photos is merged
 * into a draft's files. The file system is replaced by a fixed documents folder, and ids come from
 * fixed deps.
 */
import {expect, it, vi} from 'vitest';
import {draftFile} from '#/team/member/drafts/draft-format';
import {fixedDeps} from '../../../tests/support';
import {carriedPhotos, withPhotos} from './attached-files';

vi.mock('#/platform/random', () => ({}));
vi.mock('#/platform/files', () => ({
  documents: 'file:///documents/',
  fileIn: (folder: string, name: string) => folder + name,
}));

const deps = fixedDeps();
const kept = (name: string) => `file:///documents/${name}`;
const carried = (uris: unknown) => carriedPhotos(JSON.stringify(uris), deps).map(({uri}) => uri);

// `photos-2/x` shares its beginning with the photos folder, which shows why the folder is compared
// with its closing slash. The two good links keep their order, and twelve photos are cut to ten.
it('takes from a link only the photos that the app has kept', () => {
  const own = [kept('photos/1.jpg'), kept('receipts/2.png')];
  const others = ['SQLite/books.db', 'photos/../SQLite/books.db', 'photos/%2e%2e/x', 'photos-2/x'];
  expect(carried([...others.map(kept), 'https://example.com/1.jpg', 5, ...own])).toEqual(own);
  expect(carried(Array.from({length: 12}, (_, n) => kept(`photos/${n}.jpg`)))).toHaveLength(10);
});

it.each([undefined, '[', '{}'])('finds no photos in %s', text => {
  expect(carriedPhotos(text, deps)).toEqual([]);
});

// `1.jpg` isn't among the chosen photos and goes, `2.pdf` stays without being listed, `3.jpg`
// keeps its id, and `4.jpg` is added last.
it('keeps the documents, and the ids of the photos that stay', () => {
  const files = ['1.jpg', '2.pdf', '3.jpg'].map(name => draftFile(kept(name), deps.newId()));
  expect(withPhotos(files, [kept('3.jpg'), kept('4.jpg')], deps)).toEqual([
    ...files.slice(1),
    expect.objectContaining({name: '4.jpg', mime: 'image/jpeg', uploaded: false}),
  ]);
});
