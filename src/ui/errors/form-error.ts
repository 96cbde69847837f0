/** What a form finds wrong by itself, before any service is asked; its message is for the user. */
export class FormError extends Error {
  override name = 'FormError';
}
