/** What a JSON column or setting holds; null when it is empty or damaged. */
export function storedJson(text: string | null | undefined): unknown {
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
