/*
 * Builds the price list as a PDF or as one of two workbooks and passes it on for sharing under a
 * dated file name.
 */
import type {WorkRef} from '#/domain';
import {formatDate} from '#/domain';
import {printAndShare} from '#/platform/print';
import {shareXlsxBytes} from '#/reports/documents/workbook/share-workbook';
import type {PriceListDoc} from './price-list';
import {priceFileBase} from './price-list';
import {PRICE_SHEET, renderPriceHtml} from './price-page';
import {buildPriceTemplateXlsx, buildPriceXlsx} from './price-workbooks';

export async function sharePricePdf(doc: PriceListDoc): Promise<void> {
  const name = priceFileBase(doc);
  // The sheet gives the printer the same paper and margins that the page states in its own styles.
  await printAndShare(renderPriceHtml(doc), {name, title: 'Прайс PDF', sheet: PRICE_SHEET});
}

export async function sharePriceXlsx(doc: PriceListDoc): Promise<void> {
  await shareXlsxBytes(buildPriceXlsx(doc), priceFileBase(doc), 'Прайс Excel');
}

/** `date` is a calendar date. */
export async function sharePriceTemplateXlsx(
  works: readonly WorkRef[],
  date: string,
): Promise<void> {
  // Named by the date alone, since this list carries no performer.
  const name = `Прайс_для_правки_${formatDate(date)}`;
  await shareXlsxBytes(buildPriceTemplateXlsx(works), name, 'Прайс для правки');
}
