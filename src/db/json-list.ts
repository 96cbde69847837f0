/** The items of a stored JSON list; anything else, also damaged text, holds none. */
export function jsonList(text: string | null | undefined): unknown[] {
  if (!text) return [];
  try {
    const items: unknown = JSON.parse(text);
    return Array.isArray(items) ? items : [];
  } catch {
    return [];
  }
}
