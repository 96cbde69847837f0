/*
 * Gives listFolder a folder of two files through a mocked StorageAccessFramework, and checks which
 * names it keeps and that Directory.list is not called.
 */
import {expect, it, jest} from '@jest/globals';
import {Directory} from 'expo-file-system';
import {listFolder} from '#/platform/user-folder';

const FOLDER = 'content://com.android.externalstorage.documents/tree/primary%3AКопии';

jest.mock('expo-file-system/legacy', () => ({
  StorageAccessFramework: {
    // The slash before the name is encoded as %2F, so splitting the address at its slashes alone
    // gives no file name.
    readDirectoryAsync: (folder: string) =>
      Promise.resolve(
        ['фото.jpg', 'копия.zip'].map(
          name => `${folder}/document/primary%3A${encodeURIComponent(`Копии/${name}`)}`,
        ),
      ),
  },
}));

it("lists a folder of the phone beside the script, and asks only for the wanted files' sizes", async () => {
  const list = jest.spyOn(Directory.prototype, 'list');
  const files = await listFolder(FOLDER, name => name.endsWith('.zip'));
  expect(files.map(({name}) => name)).toEqual(['копия.zip']);
  expect(list).not.toHaveBeenCalled();
});
