import type {DroppedEdit} from '#/domain';
import {formatRub, qtyWithUnit} from '#/domain';

/** What the screen says of typed figures that fit no line of the report any more. */
export function droppedNotes(dropped: readonly DroppedEdit[]): string[] {
  const notes = dropped.map(({name, unit, price, qty}) => {
    if (price !== undefined) {
      return `«${name}»: строки отчёта изменились, поэтому своя цена ${formatRub(price)} снята. Проверьте цены.`;
    }
    return qty
      ? `«${name}»: строки отчёта изменились, поэтому вписанный объём ${qtyWithUnit(qty, unit)} снят. Проверьте объёмы.`
      : `«${name}»: строка была убрана из отчёта, но строки изменились, и она снова в нём. Проверьте объёмы.`;
  });
  return [...new Set(notes)];
}
