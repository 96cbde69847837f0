/*
 * Builds the line under a deleted record's title.
 */
import {formatDate, localDay, plural} from '#/domain';
import type {TrashRow} from '#/ledger/trash/trash';

export function trashSubtitle(row: TrashRow): string {
  const {record_date, object_name, deleted_at, days_left, accepted} = row;
  // Absent parts are filtered out before joining, so a record without date or object starts with
  // its deletion.
  return [
    record_date && formatDate(record_date),
    object_name,
    accepted && 'заказчик успел принять',
    `удалено ${formatDate(localDay(deleted_at))}`,
    `ещё ${days_left} ${plural(days_left, 'день', 'дня', 'дней')}`,
  ]
    .filter(Boolean)
    .join(' · ');
}
