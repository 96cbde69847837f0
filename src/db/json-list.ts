import {storedJson} from './stored-json';

/** The items of a stored JSON list; anything else, also damaged text, holds none. */
export function jsonList(text: string | null | undefined): unknown[] {
  const items = storedJson(text);
  return Array.isArray(items) ? items : [];
}
