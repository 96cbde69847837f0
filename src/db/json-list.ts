import {listOf} from './json-members';
import {storedJson} from './stored-json';

/** The items of a stored JSON list; anything else, also damaged text, holds none. */
export function jsonList(text: string | null | undefined): unknown[] {
  return listOf(storedJson(text));
}
