/** A broken business rule. Its message is a whole Russian sentence, shown to the user unchanged. */
export class DomainError extends Error {
  override name = 'DomainError';
}

/** Does what the books may refuse, and gives their reason; null where it is done. */
export function refusalOf(work: () => unknown): string | null {
  try {
    work();
    return null;
  } catch (error) {
    if (error instanceof DomainError) return error.message;
    throw error;
  }
}

/** Does the part of one row of a table: a refusal names it, or the user would look for it in vain. */
export function forRow<T>(name: string, write: () => T): T {
  try {
    return write();
  } catch (error) {
    if (!(error instanceof DomainError) || !name.trim()) throw error;
    throw new DomainError(`${error.message}: «${name.trim()}»`, {cause: error});
  }
}
