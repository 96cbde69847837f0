/**
 * Triggers that raise the data revision with every changed row of these tables.
 * Migrations that have shipped are made of this text: a later change of it reaches no old database.
 */
export function backupTriggers(...tables: string[]): string {
  return tables
    .flatMap(table => ['insert', 'update', 'delete'].map(operation => trigger(table, operation)))
    .join('\n--> statement-breakpoint\n');
}

function trigger(table: string, operation: string): string {
  return `CREATE TRIGGER backup_dirty_${table}_${operation} AFTER ${operation.toUpperCase()} ON ${table}
BEGIN
  UPDATE backup_state SET revision = revision + 1 WHERE id = 1;
END;`;
}
