const READ = /\b(?:FROM|JOIN)\s+(?:\w+\.)?["`]?(\w+)/gi;
const WRITTEN = /\b(?:INTO|UPDATE(?: OR \w+)?|DELETE FROM)\s+(?!SET\b)(?:\w+\.)?["`]?(\w+)/gi;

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

/** For every statement before it runs. */
export function noteStatement(sql: string): void {
  if (noted) for (const [, table] of sql.matchAll(READ)) noted.add(table!);
}

/** `byPress` asks for an answer before anything else is drawn. */
type WriteListener = (tables: ReadonlySet<string>, byPress: boolean) => void;

const listeners = new Set<WriteListener>();
let written = new Set<string>();

/**
 * Tells of the tables that the script's own statements have changed, and not of those that triggers
 * have. The phone's row events may come much later, and none come of a DELETE without WHERE.
 */
export function onOwnWrites(listener: WriteListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** For every statement that may have changed rows. */
export function noteWrite(sql: string): void {
  if (listeners.size === 0 || /^\s*SELECT/i.test(sql)) return;
  const isFirst = written.size === 0;
  for (const [, table] of sql.matchAll(WRITTEN)) written.add(table!);
  // Not at once: a screen that closes after its write shall not show that its record is gone.
  if (isFirst && written.size > 0) setTimeout(() => tellOwnWrites(false));
}

/** Has the open screens show at once what a press has changed. Never within a transaction. */
export function showOwnWrites(): void {
  tellOwnWrites(true);
}

function tellOwnWrites(byPress: boolean): void {
  if (written.size === 0) return;
  const tables = written;
  written = new Set();
  for (const listener of [...listeners]) listener(tables, byPress);
}
