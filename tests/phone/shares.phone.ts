/*
 * Plays Android's part in sharing to the app, both at a start and while it runs. The expo-sharing
 * mock serves mockIntent until the app clears it, while createdWith outlives the clearing and is
 * delivered again by the next createActivity(). The tests inside each describe depend on their
 * order: the second one restarts the app with the intent that the first one left.
 */
import {beforeAll, describe, expect, it, jest} from '@jest/globals';
import {act, screen} from '@testing-library/react-native';
import {Directory as mockDirectory, File as mockFile, Paths as mockPaths} from 'expo-file-system';
import {Linking} from 'react-native';
import {appDb} from '#/db/app-db';
import {readShareLog} from '#/shell/share/share-log';
import {press, settle, startApp} from './app';
import {fillBooks} from './filled-books';

type Intent = {value: string; text?: true};

/** What Android created the activity with, and creates it with again after it has ended the app. */
let createdWith: Intent;
/**
 * The intent waiting to be read; null once the app has cleared it.
 */
let mockIntent: Intent | null = null;

jest.mock('expo-sharing', () => {
  const payload = ({value, text}: Intent) => ({
    value,
    shareType: text ? 'text' : 'file',
    mimeType: text ? 'text/plain' : 'application/pdf',
  });
  const copies = new mockDirectory(mockPaths.cache, 'expo-sharing');
  return {
    getSharedPayloads: () => (mockIntent ? [payload(mockIntent)] : []),
    getResolvedSharedPayloadsAsync: () => {
      const name = mockIntent!.value.split('/').pop()!;
      copies.create({idempotent: true});
      const copy = new mockFile(copies, name);
      copy.write('%PDF');
      // As Java writes it.
      const contentUri = copy.uri.replace('file:///', 'file:/');
      return Promise.resolve([
        {
          ...payload(mockIntent!),
          contentUri,
          contentMimeType: 'application/pdf',
          originalName: name,
        },
      ]);
    },
    // Drops the copies along with the intent, so a file the app wants to keep must be taken before
    // this call.
    clearSharedPayloads: () => {
      mockIntent = null;
      if (copies.exists) copies.delete();
    },
  };
});

/**
 * Set up before any start, so that each URL listener the app registers is recorded.
 */
const listening = jest.spyOn(Linking, 'addEventListener');

beforeAll(() => void fillBooks());

/** Starts the app as Android does: the first time, and each time after it has ended the app. */
function createActivity(intent = createdWith) {
  // Without an argument the previous intent comes back, even though the app has cleared it since.
  mockIntent = createdWith = intent;
  return startApp();
}

async function shareIntoRunningApp(intent: Intent): Promise<void> {
  mockIntent = intent;
  const listeners = listening.mock.calls.map(([, listener]) => listener);
  // The URL only signals that something has arrived; the content is read from mockIntent, which is
  // therefore set first.
  act(() => listeners.forEach(listener => listener({url: 'zuradedoda://expo-sharing'})));
  await settle();
}

describe('a file that opened the app', () => {
  const bill = {value: 'content://mail/1/УПД 12.pdf'};

  it('is asked about', async () => {
    const app = await createActivity(bill);
    expect(app.getPathname()).toBe('/share-in');
    expect(screen.getByText(/УПД 12.pdf/)).toBeTruthy();
    await press('button', 'Отмена');
  });

  // The same file is ignored when a restart repeats it, yet accepted when shared anew, so its
  // address alone cannot decide.
  it('is not asked about once more at the next start, but when it is shared again', async () => {
    const app = await createActivity();
    expect(app.getPathname()).toBe('/');
    await shareIntoRunningApp(bill);
    expect(app.getPathname()).toBe('/share-in');
  });
});

describe('a text that opened the app', () => {
  it('is refused', async () => {
    await createActivity({value: 'https://example.com', text: true});
    expect(screen.getByText('Нечего принять')).toBeTruthy();
    await press('button', 'Понятно');
  });

  it('is not refused once more at the next start', async () => {
    await createActivity();
    const arrived = readShareLog(appDb).filter(line => line.includes('без файлов'));
    // Two starts delivered the text, but only one refusal may be logged.
    expect(arrived).toHaveLength(1);
  });
});
