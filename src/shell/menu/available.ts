import type {MenuRow} from '#/ui/kit/MenuGroup';

/** The rows whose screens this build has. */
export function availableRows(rows: readonly (MenuRow | false)[]): MenuRow[] {
  return rows.filter(row => row !== false);
}

/** Names what lies behind a row: the parts that this build has. */
export function availableParts(parts: readonly (string | false)[]): string {
  return parts.filter(Boolean).join(', ');
}
