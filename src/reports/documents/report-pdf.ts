import type {ReportModel} from '#/domain';
import {printAndShare} from '#/platform/print';
import {fileBaseName} from './file-names';
import {printedPhoto} from './printed-photos';
import {renderReportHtml} from './report-page';
import {REPORT_SHEET} from './report-page-style';

/** More would make a file too large to send. */
const MAX_PHOTOS = 12;

/** The report as a PDF that carries its photos; one that can't be read is left out. */
export async function sharePdf(model: ReportModel): Promise<void> {
  const photos = await Promise.all(model.photos.slice(0, MAX_PHOTOS).map(uri => printedPhoto(uri)));
  const page = renderReportHtml({...model, photos: photos.filter(photo => photo !== null)});
  await printAndShare(page, {name: fileBaseName(model), title: 'Отчёт PDF', sheet: REPORT_SHEET});
}
