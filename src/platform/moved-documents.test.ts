/*
 * Checks that `currentAddress` moves a stored address into the present documents folder and leaves
 * others unchanged.
 */
import {expect, test} from 'vitest';
import {currentAddress} from './moved-documents';

const folder = (id: string) => `file:///var/mobile/Containers/Data/Application/${id}/Documents/`;

test.each([
  ['a photo kept before an update', `${folder('OLD')}photos/1.jpg`, `${folder('NEW')}photos/1.jpg`],
  ['a photo kept since', `${folder('NEW')}photos/1.jpg`, `${folder('NEW')}photos/1.jpg`],
  ['a picked file elsewhere', 'file:///private/var/tmp/a.jpg', 'file:///private/var/tmp/a.jpg'],
])('%s', (_, stored, current) => {
  // The current folder is `NEW` in every row, so only the `OLD` address changes.
  expect(currentAddress(stored, folder('NEW'))).toBe(current);
});
