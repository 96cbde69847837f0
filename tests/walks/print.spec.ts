/*
 * Prints a report through the app's sharePdf with the print dialog stubbed out, then reads the
 * tab's title and the iframe that holds the report. The title is noted first, so that it can be
 * compared once printing is over.
 */
import {expect, test} from './fixtures';
import {openApp} from './opening';

test('a report prints with its photos, and the tab lends its title to the file', async ({page}) => {
  await openApp(page);
  const title = await page.title();
  await page.evaluate(async () => {
    // A dialog that stays open: a browser without a window would be done with it at once.
    const holdDialog = ({target}: Event) => {
      if (target instanceof HTMLIFrameElement) target.contentWindow!.print = () => {};
    };
    // A load event does not bubble, so the document hears an iframe's load in the capture phase
    // only; the listener has to stand before sharePdf is called.
    document.addEventListener('load', holdDialog, {capture: true});
    const photo = app.files.fileIn(app.files.documents, 'photos', 'wall.jpg');
    const [, content] = Object.assign(document.createElement('canvas'), {width: 4000, height: 3000})
      .toDataURL('image/jpeg')
      .split(',');
    await app.files.writeBase64(photo, content!);
    const nobody = {name: '', phone: null};
    await app.sharePdf({
      performer: nobody,
      customer: nobody,
      foreman: nobody,
      object: {name: 'Дом', address: null},
      period: {from: '2026-03-01', to: '2026-03-31'},
      rows: [],
      total: 0,
      photos: [photo],
      intro: null,
      generated_at: '',
      customer_materials: [],
    });
  });
  await expect(page).toHaveTitle('Отчёт_Дом_01.03.2026-31.03.2026');
  const report = page.frameLocator('iframe');
  await expect(report.getByRole('heading', {name: 'о выполненных работах'})).toBeAttached();
  // The canvas was 4000 px wide, so 1600 shows that the report carries a reduced copy.
  expect(
    await report.locator('img').evaluate((photo: HTMLImageElement) => photo.naturalWidth),
  ).toBe(1600);

  const frame = page.locator('iframe');
  // The stubbed print ends nothing by itself, so this event plays the closing of the dialog.
  await frame.evaluate((last: HTMLIFrameElement) => {
    last.contentWindow!.dispatchEvent(new Event('afterprint'));
  });
  await expect(page).toHaveTitle(title);
});
