import {formatDate, localDay, plural} from '#/domain';
import type {TrashRow} from '#/ledger/trash/trash';

export function trashSubtitle({record_date, object_name, deleted_at, days_left}: TrashRow): string {
  return [
    record_date && formatDate(record_date),
    object_name,
    `удалено ${formatDate(localDay(deleted_at))}`,
    `ещё ${days_left} ${plural(days_left, 'день', 'дня', 'дней')}`,
  ]
    .filter(Boolean)
    .join(' · ');
}
