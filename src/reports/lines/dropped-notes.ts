import type {DroppedEdit} from '#/domain';
import {formatRub, qtyWithUnit} from '#/domain';

/**
 * What the screen says of typed figures that fit no line of the report any more. The quantity is the one that
 * stood there: the books may have moved it since it was typed.
 */
export function droppedNotes(dropped: readonly DroppedEdit[]): string[] {
  const notes = dropped.map(({name, unit, price, qty, now}) => {
    if (price !== undefined) {
      return `«${name}»: строки отчёта изменились, поэтому своя цена ${formatRub(price)} снята. Проверьте цены.`;
    }
    if (now !== undefined) {
      return qty
        ? `«${name}»: в отчёте было ${qtyWithUnit(qty, unit)}, а теперь в нём ${qtyWithUnit(now, unit)}. Проверьте объёмы.`
        : `«${name}»: строка была убрана из отчёта, но теперь за его дни записано ещё ${qtyWithUnit(now, unit)}, и это в отчёт вошло. Проверьте объёмы.`;
    }
    return qty
      ? `«${name}»: строки отчёта изменились, поэтому прежний объём ${qtyWithUnit(qty, unit)} снят. Проверьте объёмы.`
      : `«${name}»: строка была убрана из отчёта, но строки изменились, и она снова в нём. Проверьте объёмы.`;
  });
  return [...new Set(notes)];
}
