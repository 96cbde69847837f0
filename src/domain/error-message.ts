/** A failed request adds the device's own words for the failure, in brackets. */
export const NO_CONNECTION = 'нет связи с сервером';

/** An error's text for the user, to be shown or stored: the device's words are English, and go. */
export function messageOf(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text.startsWith(`${NO_CONNECTION} (`) ? NO_CONNECTION : text;
}
