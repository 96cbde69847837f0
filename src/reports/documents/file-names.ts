import type {ReportModel} from '#/domain';
import {formatDate} from '#/domain';

/** A name as part of a file name; whatever could trouble a file system becomes "_". */
export function cleanedName(name: string, length: number): string {
  const cleaned = name.replace(/[^\p{L}\p{N}_-]+/gu, '_');
  return [...cleaned].slice(0, length).join('');
}

/** Without its ending. */
export function fileBaseName({object, period}: ReportModel): string {
  const name = cleanedName(object.name, 40) || 'objekt';
  return `Отчёт_${name}_${formatDate(period.from)}-${formatDate(period.to)}`;
}
