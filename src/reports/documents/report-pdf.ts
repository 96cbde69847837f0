/*
 * Reads the report's first photos, asks about those that cannot be read, then renders the page
 * with the rest and hands it to printing.
 */
import type {ReportModel} from '#/domain';
import {printAndShare} from '#/platform/print';
import {MAX_LINK_PHOTOS} from '#/reports/sending/report-links';
import type {GoWithout} from '#/reports/session/questions';
import {fileBaseName} from './file-names';
import {printedPhoto} from './printed-photos';
import {renderReportHtml} from './report-page';
import {REPORT_SHEET} from './report-page-style';

/** The report as a PDF that carries its photos. */
export async function sharePdf(model: ReportModel, goWithout?: GoWithout): Promise<void> {
  const uris = model.photos.slice(0, MAX_LINK_PHOTOS);
  const printed = await Promise.all(uris.map(uri => printedPhoto(uri)));
  // Indexes match because Promise.all keeps the order of `uris`; this must run before the nulls
  // are filtered out.
  const unread = uris.filter((_, index) => printed[index] === null);
  // A rejection here ends the export before anything is printed. Without the callback, unread
  // photos are left out silently.
  if (unread.length > 0) await goWithout?.(unread);
  const page = renderReportHtml({...model, photos: printed.filter(photo => photo !== null)});
  await printAndShare(page, {name: fileBaseName(model), title: 'Отчёт PDF', sheet: REPORT_SHEET});
}
