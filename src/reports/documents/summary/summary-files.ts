/*
 * Hands a finished summary over as a PDF or as a workbook, both under the same title and the same
 * base name.
 */
import {printAndShare} from '#/platform/print';
import {shareXlsxBytes} from '#/reports/documents/workbook/share-workbook';
import type {ObjectSummary} from './object-summary';
import {summaryFileBase} from './object-summary';
import {renderObjectSummaryHtml, SUMMARY_SHEET} from './summary-page';
import {buildObjectSummaryXlsx} from './summary-workbook';

const TITLE = 'Полная сводка объекта';

export async function shareObjectSummaryPdf(summary: ObjectSummary): Promise<void> {
  const name = summaryFileBase(summary);
  await printAndShare(renderObjectSummaryHtml(summary), {name, title: TITLE, sheet: SUMMARY_SHEET});
}

export async function shareObjectSummaryXlsx(summary: ObjectSummary): Promise<void> {
  // The bytes are made before the call, so a failure in building them rejects the promise before a
  // file is written.
  await shareXlsxBytes(buildObjectSummaryXlsx(summary), summaryFileBase(summary), TITLE);
}
