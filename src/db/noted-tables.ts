const NAMED = /\b(?:FROM|JOIN)\s+(?:\w+\.)?["`]?(\w+)/gi;

let noted: Set<string> | null = null;

/** What `read` gives, and the tables that its statements name: when one is written, it may give something else. */
export function withTables<T>(read: () => T): [value: T, tables: ReadonlySet<string>] {
  const outer = noted;
  const tables = new Set<string>();
  noted = tables;
  try {
    return [read(), tables];
  } finally {
    noted = outer;
    noteTables(tables);
  }
}

/** For a reading that answers without asking the database again. */
export function noteTables(tables: Iterable<string>): void {
  if (noted) for (const table of tables) noted.add(table);
}

export function noteStatement(sql: string): void {
  if (noted) for (const [, table] of sql.matchAll(NAMED)) noted.add(table!);
}
