/** A broken business rule. Its message is a whole Russian sentence, shown to the user unchanged. */
export class DomainError extends Error {
  override name = 'DomainError';
}
