/*
 * Follows a photo through the end of the app. One test opens a form and launches a camera that
 * never answers; the next starts the app over the same database and files and looks for the photo.
 * The tests of a group therefore depend on each other and on their order. The unmounting that
 * Testing Library does after a test stands for the end of the app.
 */
import {beforeAll, beforeEach, describe, expect, it, jest} from '@jest/globals';
import {screen} from '@testing-library/react-native';
import {File, Paths} from 'expo-file-system';
import type {ImagePickerResult} from 'expo-image-picker';
import {
  getPendingResultAsync,
  launchCameraAsync,
  launchImageLibraryAsync,
  requestCameraPermissionsAsync,
} from 'expo-image-picker';
import {appDb} from '#/db/app-db';
import {getJob} from '#/ledger/jobs/jobs';
import {finishErrand} from '#/widgets/photos/photo-errand';
import {open, press, startApp} from './app';
import {writePhoto} from './camera-photos';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';

jest.mock('expo-image-picker');

/**
 * 4 × 3 × 100 gives 1200 bytes, which leaves room for the JSON that `writePhoto` puts at the
 * start; at one byte a pixel it would not fit.
 */
const SMALL = {width: 4, height: 3, detail: 100};

/**
 * Never settles, so whoever waits for the picker gets no photo, no refusal and no error, just as
 * in an app that was ended.
 */
const never = new Promise<ImagePickerResult>(() => {});

let books: FilledBooks;
beforeAll(() => {
  books = fillBooks();
});

/** The camera has written its file by the time Android starts the ended app again. */
function photographAndEndApp(): Promise<ImagePickerResult> {
  // A file of 4000 × 3000 × 0.5 = 6,000,000 bytes. The random name keeps one photo from
  // overwriting another.
  writePhoto(new File(Paths.cache, 'ImagePicker', `${Math.random()}.jpg`), {
    width: 4000,
    height: 3000,
    detail: 0.5,
  });
  return never;
}

// By default the picker remembers no result after a restart, so the file in its cache is what is
// left of the photo. A test that needs another answer puts a `Once` on top of these.
beforeEach(() => {
  jest.mocked(requestCameraPermissionsAsync).mockResolvedValue({granted: true} as never);
  jest.mocked(getPendingResultAsync).mockResolvedValue(null);
  jest.mocked(launchCameraAsync).mockImplementation(photographAndEndApp);
});

/**
 * The first photo of a job is in its own column and the further ones in the JSON of its context;
 * here they are joined in that order.
 */
const receiptPhotos = () => {
  const {payload_uri, context_json} = getJob(appDb, books.receipt)!;
  return [payload_uri, ...(JSON.parse(context_json!) as {extra_uris: string[]}).extra_uris];
};

const photos = () => screen.queryAllByRole('button', {name: 'Открыть фото'});

// The addresses are functions because this table is built before `beforeAll` has filled `books`.
describe.each([
  ['an output', () => `/output/new?objectId=${books.object}`],
  ['an edited output', () => `/output/new?editId=${books.output}`],
  ['a purchase', () => '/purchase/new'],
  ['a receipt', () => '/receipt?mode=package'],
  ['a dictated day', () => `/confirm/voice/${books.dictation}`],
  [
    'a crew member’s record',
    () => `/team/draft?kind=purchase&space=${books.space}&object=${books.sharedObject}`,
  ],
])('the photo for %s', (_name, addressOf) => {
  it('is taken while Android ends the app', async () => {
    await startApp();
    await open(addressOf());
    await press('button', 'Снять');
    expect(photos()).toHaveLength(0);
  });

  it('is in the form when the app is back', async () => {
    const app = await startApp();
    // The path comes without its query, so `/receipt?mode=package` is compared as `/receipt`.
    expect(app.getPathname()).toBe(addressOf().split('?')[0]);
    expect(photos()).toHaveLength(1);
  });

  // A third start over the same data: the photo was handed over in the test before, so the app
  // opens at home.
  it('is brought once', async () => {
    const app = await startApp();
    expect(app.getPathname()).toBe('/');
  });
});

describe.each([
  ['a long receipt', '/receipt', 'Снять', photos],
  [
    'a price list',
    '/price-import',
    'Сфотографировать',
    () => screen.queryAllByText(/^стр-[12]\.jpg$/),
  ],
])('the photos of %s', (_name, address, button, shown) => {
  // The first press gets a finished photo through the `Once` answer. The second falls back to
  // `photographAndEndApp`, which writes a file and never answers, so one photo is shown and
  // another only lies in the cache.
  it('are taken one by one until Android ends the app', async () => {
    await startApp();
    await open(address);
    const uri = writePhoto(new File(Paths.cache, 'ImagePicker', 'top.jpg'), SMALL);
    const assets = [{uri, width: 4, height: 3}];
    jest.mocked(launchCameraAsync).mockResolvedValueOnce({canceled: false, assets});
    await press('button', button);
    expect(shown()).toHaveLength(1);
    await press('button', button);
    // What the sheet does when it is left is not done by an app that was ended.
    jest.spyOn(File.prototype, 'delete').mockImplementation(() => {});
  });

  it('are all there when the app is back', async () => {
    // Gives `File.delete` back only now, since the screen of the test before is unmounted after
    // that test's body has ended.
    jest.restoreAllMocks();
    await startApp();
    expect(shown()).toHaveLength(2);
  });
});

describe('the continuation of a recognised receipt', () => {
  it('is photographed while Android ends the app', async () => {
    await startApp();
    await open(`/confirm/receipt/${books.receipt}`);
    await press('button', 'Добавить фото продолжения чека');
  });

  // The new photo joins the one the job already had, and the job is pending again, so that the two
  // are read together.
  it('is read with the rest when the app is back', async () => {
    await startApp();
    expect(getJob(appDb, books.receipt)).toMatchObject({status: 'pending'});
    expect(receiptPhotos()).toHaveLength(2);
  });
});

describe('a screenshot for a letter', () => {
  it('is picked while Android ends the app', async () => {
    jest.mocked(launchImageLibraryAsync).mockReturnValueOnce(never);
    await startApp();
    await open('/feedback');
    await press('button', 'Прикрепить скриншот');
  });

  // The other way back: here the picker itself hands over the result after the restart, and no
  // default file was written by the launch.
  it('is attached when the app is back and Android still knows who asked', async () => {
    const uri = writePhoto(new File(Paths.cache, 'ImagePicker', 'screen.jpg'), SMALL);
    const assets = [{uri, width: 4, height: 3}];
    jest.mocked(getPendingResultAsync).mockResolvedValueOnce({canceled: false, assets});
    const app = await startApp();
    expect(app.getPathname()).toBe('/feedback');
    expect(screen.getByLabelText('Скриншот')).toBeTruthy();
  });
});

it('an app that ended while the user took no photo starts at home', async () => {
  jest.mocked(launchCameraAsync).mockReturnValueOnce(never);
  await startApp();
  await open('/purchase/new');
  await press('button', 'Снять');
  // The launch wrote no file, so there is nothing to hand over. The callback throws to make itself
  // heard if it is called all the same.
  await finishErrand(() => {
    throw new Error('There is nothing to bring');
  });
});
