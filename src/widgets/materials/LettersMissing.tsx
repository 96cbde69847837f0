/*
 * Tells how many more letters a search needs, and draws nothing when `queryShort` gives 0.
 */
import {Muted} from '#/ui/kit/Text';
import {queryShort} from './item-search';

export function LettersMissing({query, promise}: {query: string; promise: string}) {
  const missing = queryShort(query);
  if (missing === 0) return null;
  return <Muted>{`Ещё ${missing} ${missing === 1 ? 'буква' : 'буквы'} - и ${promise}.`}</Muted>;
}
