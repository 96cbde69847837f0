/*
 * Sends a report with twelve large photos through sharePdf and inspects what would reach the
 * printer. The print mock saves the page's HTML as the "PDF", so the test can take the address
 * from the mocked shareAsync, read that file back and unpack the embedded JPEGs. It checks their
 * size, the peak of unpacked pixels and that no temporary files remain.
 */
import {expect, it, jest} from '@jest/globals';
import {Directory, File as mockFile, Paths as mockPaths} from 'expo-file-system';
import {shareAsync} from 'expo-sharing';
import {buildReportModel} from '#/domain';
import {sharePdf} from '#/reports/documents/report-pdf';
import {imageManipulator, photoOf, writePhoto} from './camera-photos';

/** The page goes to Android's WebView as one address in Base64; of a longer one nothing is drawn. */
const mockLongestAddress = 20 * 1024 * 1024;

// Jest lifts this call above the imports and lets the factory use outer names only if they begin
// with "mock", hence the renamed imports.
jest.mock('expo-print', () => ({
  printToFileAsync: ({html}: {html: string}) => {
    const page = Buffer.from(html).toString('base64');
    const file = new mockFile(mockPaths.cache, 'printed.pdf');
    // Photos are already Base64 inside the HTML, so they grow by 4/3 twice. The limit of 20971520
    // characters leaves twelve photos about 983 KB each; beyond it 'blank' is saved and no photo
    // is found.
    file.write(page.length > mockLongestAddress ? 'blank' : html);
    return Promise.resolve({uri: file.uri});
  },
}));

jest.mock('expo-sharing', () => ({shareAsync: jest.fn(() => Promise.resolve())}));

it('prints a report with twelve photos of a phone, each fine enough for paper', async () => {
  const photos = Array.from({length: 12}, (_, index) =>
    writePhoto(new mockFile(mockPaths.document, 'photos', `${index}.jpg`), {
      ...(index % 2 ? {width: 3000, height: 4000} : {width: 4000, height: 3000}),
      detail: 0.2 + index * 0.05,
    }),
  );
  const nobody = {name: '', phone: null};
  const model = buildReportModel({
    performer: nobody,
    customer: nobody,
    foreman: nobody,
    object: {name: 'Дом', address: null},
    period: {from: '2026-03-01', to: '2026-03-31'},
    lines: [],
    photos,
    generatedAt: '',
  });
  await sharePdf(model);

  const pdf = new mockFile(jest.mocked(shareAsync).mock.calls[0]![0]);
  const printed = [...(await pdf.text()).matchAll(/data:image\/jpeg;base64,([^"]+)/g)].map(
    ([, content]) => photoOf(Buffer.from(content!, 'base64')),
  );
  expect(printed).toHaveLength(12);
  for (const {width, height} of printed) {
    const [short, long] = [width, height].sort((a, b) => a - b) as [number, number];
    expect(long).toBeLessThanOrEqual(1600);
    // 300 dots an inch on the 58 by 44 mm that a photo has.
    expect(short).toBeGreaterThan(520);
  }
  // One whole photo and its smaller copy.
  expect(imageManipulator.mostUnpacked()).toBeLessThan(2 * 4000 * 3000);
  expect(new Directory(mockPaths.cache, 'ImageManipulator').list()).toEqual([]);
});
