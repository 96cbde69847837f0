/**
 * Triggers that raise the data revision with every changed row of these tables.
 * Migrations that have shipped are made of this text: a later change of it reaches no old database.
 */
export function backupTriggers(...tables: string[]): string {
  return tables
    .flatMap(table => ['insert', 'update', 'delete'].map(operation => trigger(table, operation)))
    .join('\n--> statement-breakpoint\n');
}

/** Those of the settings, of which these leave no copy behind the books. */
export function settingTriggers(uncounted: readonly string[]): string {
  const keys = uncounted.map(key => `'${key}'`).join(', ');
  const counts = (row: string) => `\nWHEN ${row}.key NOT IN (${keys})`;
  const changes = `
  AND (NEW.value IS NOT OLD.value OR NEW.deleted_at IS NOT OLD.deleted_at OR NEW.key IS NOT OLD.key)`;
  return [
    trigger('settings', 'insert', counts('NEW')),
    trigger('settings', 'update', counts('NEW') + changes),
    trigger('settings', 'delete', counts('OLD')),
  ].join('\n--> statement-breakpoint\n');
}

function trigger(table: string, operation: string, condition = ''): string {
  return `CREATE TRIGGER backup_dirty_${table}_${operation} AFTER ${operation.toUpperCase()} ON ${table}${condition}
BEGIN
  UPDATE backup_state SET revision = revision + 1 WHERE id = 1;
END;`;
}
