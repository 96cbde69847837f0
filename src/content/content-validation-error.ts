/** Content that can't be used, with everything that is wrong with it. */
export class ContentValidationError extends Error {
  override name = 'ContentValidationError';

  constructor(readonly problems: readonly string[]) {
    super(['Контент невалиден:', ...problems].join('\n- '));
  }
}
