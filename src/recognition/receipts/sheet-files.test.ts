/*
 * Checks that a sheet deletes what it holds on closing, and late files at once.
 */
import {expect, test} from 'vitest';
import {SheetFiles} from './sheet-files';

test('a closed sheet leaves only the files of its job, even if a photo arrives afterwards', () => {
  const deleted: string[] = [];
  const files = new SheetFiles(uri => deleted.push(uri));
  const close = files.open();
  files.hold(['shared.pdf', 'top.jpg']);
  files.give(['top.jpg']);
  expect(deleted).toEqual([]);

  close();
  expect(deleted).toEqual(['shared.pdf']);
  // The list is stale: top.jpg was given away already and must survive.
  files.hold(['top.jpg', 'late.jpg']);
  expect(deleted).toEqual(['shared.pdf', 'late.jpg']);
});
