import type {ReportModel} from '#/domain';
import {printAndShare} from '#/platform/print';
import type {GoWithout} from '#/reports/session/questions';
import {fileBaseName} from './file-names';
import {printedPhoto} from './printed-photos';
import {renderReportHtml} from './report-page';
import {REPORT_SHEET} from './report-page-style';

/** More would make a file too large to send. */
const MAX_PHOTOS = 12;

/** The report as a PDF that carries its photos. */
export async function sharePdf(model: ReportModel, goWithout?: GoWithout): Promise<void> {
  const uris = model.photos.slice(0, MAX_PHOTOS);
  const printed = await Promise.all(uris.map(uri => printedPhoto(uri)));
  const unread = uris.filter((_, index) => printed[index] === null);
  if (unread.length > 0) await goWithout?.(unread);
  const page = renderReportHtml({...model, photos: printed.filter(photo => photo !== null)});
  await printAndShare(page, {name: fileBaseName(model), title: 'Отчёт PDF', sheet: REPORT_SHEET});
}
