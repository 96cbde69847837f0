export const APP_DATABASE = 'varnek-kelo.db';

/** Change events and connections spell the path of one file differently. */
export function normalizedDatabasePath(path: string): string {
  const plain = path.replace(/^file:\/\//, '');
  try {
    return decodeURIComponent(plain);
  } catch {
    return plain;
  }
}

export function sameDatabasePath(a: string, b: string): boolean {
  return normalizedDatabasePath(a) === normalizedDatabasePath(b);
}
