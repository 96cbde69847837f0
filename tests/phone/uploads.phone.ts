/*
 * Checks what leaves the phone with an upload: the file names in a multipart body, and the size by
 * which a screenshot is accepted. The first test swaps in React Native's FormData with Expo's
 * patch and catches the encoded request in a fake fetch. The second feeds the image picker made-up
 * answers in which the file on disk and the reported size disagree.
 */
import {beforeAll, expect, it, jest} from '@jest/globals';
import {screen} from '@testing-library/react-native';
import {File, Paths} from 'expo-file-system';
import {launchImageLibraryAsync} from 'expo-image-picker';
import {convertFormDataAsync} from 'expo/src/winter/fetch/convertFormData';
import type {installFormDataPatch} from 'expo/src/winter/FormData';
import {formFile} from '#/platform/form-file';
import {createKeloClient} from '#/server/client/kelo-client';
import {open, press, startApp} from './app';
import {fillBooks} from './filled-books';

jest.mock('expo-image-picker');

const MIB = 1024 * 1024;

beforeAll(() => void fillBooks());

/**
 * Makes a real file of the given length, filled with zeros, so that its size can be read from the
 * disk.
 */
function written(name: string, bytes: number): string {
  const file = new File(Paths.cache, name);
  file.write(new Uint8Array(bytes));
  return file.uri;
}

/** Node's own writes Cyrillic as it is. */
function installPhoneFormData(): void {
  const {default: PhoneFormData} = jest.requireActual<{default: typeof FormData}>(
    'react-native/Libraries/Network/FormData',
  );
  const {installFormDataPatch: install} = jest.requireActual<{
    installFormDataPatch: typeof installFormDataPatch;
  }>('expo/src/winter/FormData');
  // The class is patched before it replaces the global one, which the client's form is then built
  // from.
  install(PhoneFormData);
  Object.assign(globalThis, {FormData: PhoneFormData});
}

it('sends files under names that a server can read', async () => {
  installPhoneFormData();
  let sent = '';
  const client = createKeloClient({
    getEndpoint: () => '',
    getToken: () => 'token',
    setToken() {},
    platform: 'android',
    appVersion: '1.0.0',
    formFile,
    async fetch(_address, {body}) {
      // Encodes the form with Expo's own converter, so the names are checked as they stand in the
      // bytes sent.
      sent = new TextDecoder().decode((await convertFormDataAsync(body as FormData)).body);
      return Response.json({works: [], materials: [], norms: [], warnings: []});
    },
  });
  const uri = written('1', 1);
  const names = ['Прайс «Щит и ёж» 2026.xlsx', 'стр-1.jpg', 'Й (копия).pdf', 'plain_name.csv'];
  // All four share one file whose own name is '1', so the names sent can come only from the name
  // field.
  const files = names.map(name => ({uri, name, type: 'application/pdf'}));
  await client.priceImport(files, {works: [], materials: []});
  // Cyrillic is transliterated, and a run of other characters becomes one underscore: 'Й
  // (копия).pdf' gives 'Y_kopiya_.pdf'. A plain Latin name passes unchanged.
  expect([...sent.matchAll(/filename="(.*?)"/g)].map(([, name]) => name)).toEqual([
    'Prays_Schit_i_ezh_2026.xlsx',
    'str-1.jpg',
    'Y_kopiya_.pdf',
    'plain_name.csv',
  ]);
});

it('takes a screenshot by the size of the copy that is sent', async () => {
  // Android tells the size of the original.
  const pick = (copy: string, bytes: number, original: number) =>
    jest.mocked(launchImageLibraryAsync).mockResolvedValueOnce({
      canceled: false,
      assets: [{uri: written(copy, bytes), width: 1, height: 1, fileSize: original}],
    });
  await startApp();
  await open('/feedback');
  // A copy of 6 MiB is refused although 5 MiB is reported.
  pick('large.jpg', 6 * MIB, 5 * MIB);
  await press('button', 'Прикрепить скриншот');
  expect(screen.getByText('Скриншот слишком большой')).toBeTruthy();
  await press('button', 'Понятно');
  // A copy of 2 MiB passes although 9 MiB is reported; judged by that number it would be refused,
  // as 6 MiB already was.
  pick('small.jpg', 2 * MIB, 9 * MIB);
  await press('button', 'Прикрепить скриншот');
  expect(screen.getByLabelText('Скриншот')).toBeTruthy();
});
