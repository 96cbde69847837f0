import {ASSISTANT_MAX_TOOL_CHARS} from '#/server/formats/assistant';

const CONTENT_LIMIT = ASSISTANT_MAX_TOOL_CHARS - 500;
const MOST_CUTS = 60;

const TRUNCATED = 'показана часть списков — сузьте период или выберите объект';
const TOO_MUCH = 'Данных слишком много — сузьте период или выберите объект';

/** The value as a JSON text within the limit: its longest list is halved until it fits. */
export function toContent(value: unknown, limit = CONTENT_LIMIT): string {
  const whole = JSON.stringify(value);
  if (whole.length <= limit) return whole;

  const data: unknown = JSON.parse(whole);
  for (let cut = 0; cut < MOST_CUTS; cut++) {
    const list = longestList(data)?.list;
    if (!list || list.length <= 1) break;
    list.length = Math.ceil(list.length / 2);
    const text = JSON.stringify({truncated: TRUNCATED, data});
    if (text.length <= limit) return text;
  }
  return errorContent(TOO_MUCH);
}

/** The first of equally long ones. No list inside a list can be longer than that. */
function longestList(value: unknown): {list: unknown[]; size: number} | null {
  if (Array.isArray(value)) return {list: value, size: JSON.stringify(value).length};
  if (typeof value !== 'object' || value === null) return null;
  return Object.values(value)
    .map(longestList)
    .reduce((best, next) => (next && next.size > (best?.size ?? 0) ? next : best), null);
}

/** Cut to fit a tool message: the server would refuse the whole request for a longer one. */
export function errorContent(message: string): string {
  const error = message.slice(0, CONTENT_LIMIT);
  const text = JSON.stringify({error});
  const excess = text.length - CONTENT_LIMIT;
  return excess > 0 ? errorContent(error.slice(0, -excess)) : text;
}
