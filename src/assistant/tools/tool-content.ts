import {ASSISTANT_MAX_TOOL_CHARS} from '#/server/formats/assistant';

const CONTENT_LIMIT = ASSISTANT_MAX_TOOL_CHARS - 500;

const TRUNCATED = 'показана часть списков — сузьте период или выберите объект';
const TOO_MUCH = 'Данных слишком много — сузьте период или выберите объект';

/** A list of the value, by the names that lead to it; no list inside it is longer. */
interface LongList {
  name: string;
  rows: unknown[];
  count: number;
  size: number;
}

/** The value as a JSON text within the limit: the longest list loses its last row until all fits. */
export function toContent(value: unknown, limit = CONTENT_LIMIT): string {
  const whole = JSON.stringify(value);
  if (whole.length <= limit) return whole;

  const data: unknown = JSON.parse(whole);
  const lists = listsOf(data);
  const text = () => {
    const cut = lists.filter(({rows, count}) => rows.length < count);
    const left_out = Object.fromEntries(
      cut.map(({name, rows, count}) => [name, count - rows.length]),
    );
    return JSON.stringify({truncated: TRUNCATED, left_out, data});
  };
  // As if nearly all of each list had been left out, so that its number has room.
  const names = JSON.stringify(Object.fromEntries(lists.map(({name, count}) => [name, count])));
  let excess = text().length + names.length - limit;
  while (excess > 0) {
    const [longest] = lists.filter(({rows}) => rows.length > 1).sort((a, b) => b.size - a.size);
    if (!longest) return errorContent(TOO_MUCH);
    const size = JSON.stringify(longest.rows.pop()).length + 1;
    longest.size -= size;
    excess -= size;
  }
  return text();
}

function listsOf(value: unknown, name = ''): LongList[] {
  if (Array.isArray(value)) {
    const size = JSON.stringify(value).length;
    return [{name: name || 'list', rows: value, count: value.length, size}];
  }
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, part]) =>
    listsOf(part, name ? `${name}.${key}` : key),
  );
}

/** Cut to fit a tool message: the server would refuse the whole request for a longer one. */
export function errorContent(message: string): string {
  const error = message.slice(0, CONTENT_LIMIT);
  const text = JSON.stringify({error});
  const excess = text.length - CONTENT_LIMIT;
  return excess > 0 ? errorContent(error.slice(0, -excess)) : text;
}
