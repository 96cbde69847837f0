import {isRecord} from '#/db/json-members';
import {sameData} from '#/ui/hooks/query-runs';

type Fields = Readonly<Record<string, unknown>>;
type Line = {readonly key: number};

const isLine = (item: unknown): item is Line => isRecord(item) && typeof item.key === 'number';

/** Names the items that can be told apart: lines by their keys, files by their addresses. */
function byName(value: unknown): Map<unknown, unknown> | null {
  if (!Array.isArray(value)) return null;
  const isNamed = value.every(isLine) || value.every(item => typeof item === 'string');
  return isNamed ? new Map(value.map(item => [isLine(item) ? item.key : item, item])) : null;
}

/**
 * The fields of a form once the books have changed under it. What the user has changed since `start`
 * stays as he left it, and all else becomes as the form would open now.
 */
export function followed<Form>(start: Form, current: Form, next: Form): Form {
  return follow(start, current, next) as Form;
}

function follow(start: unknown, current: unknown, next: unknown): unknown {
  if (sameData(start, next)) return current;
  if (sameData(start, current)) return next;
  const lists = [byName(start), byName(current), byName(next)] as const;
  if (lists[0] && lists[1] && lists[2]) return followList(lists[0], lists[1], lists[2]);
  if (isRecord(start) && isRecord(current) && isRecord(next)) {
    return followFields(start, current, next);
  }
  return current;
}

function followFields(start: Fields, current: Fields, next: Fields): Fields {
  const names = Object.keys({...next, ...current});
  const fields = names.map(name => [name, follow(start[name], current[name], next[name])] as const);
  // A line that is gone has no field, rather than an empty one.
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

type Items = ReadonlyMap<unknown, unknown>;

function followList(start: Items, current: Items, next: Items): unknown[] {
  const names = new Set([...next.keys(), ...current.keys()]);
  return [...names]
    .map(name => follow(start.get(name), current.get(name), next.get(name)))
    .filter(item => item !== undefined);
}

/**
 * Lines that were read again, under the keys that the same ones have in the form. Lines are the same
 * by what `nameOf` says, and by their order where it says so of several.
 */
export function keyedAs<Item extends Line>(
  next: readonly Item[],
  form: {start: readonly Item[]; current: readonly Item[]},
  nameOf: (line: Item) => unknown,
): Item[] {
  const left = [...form.start];
  let unused = 1 + Math.max(-1, ...[...form.start, ...form.current].map(line => line.key));
  return next.map(line => {
    const same = left.findIndex(other => nameOf(other) === nameOf(line));
    return {...line, key: same < 0 ? unused++ : left.splice(same, 1)[0]!.key};
  });
}

/**
 * The form with other ids in the place of those that were merged away, whether they stand in a field
 * or name one. Where both had a field, `joined` makes one of the two.
 */
export function renamed<Form>(
  form: Form,
  idNow: (id: string) => string,
  joined: (kept: unknown, merged: unknown) => unknown = kept => kept,
): Form {
  const rename = (value: unknown): unknown => {
    if (typeof value === 'string') return idNow(value);
    if (Array.isArray(value)) return value.map(rename);
    if (!isRecord(value)) return value;
    const fields: Record<string, unknown> = {};
    // Those that keep their name come first: the merged ones join them.
    const own = Object.keys(value).sort((a, b) => Number(idNow(a) !== a) - Number(idNow(b) !== b));
    for (const name of own) {
      const [now, renamedValue] = [idNow(name), rename(value[name])];
      fields[now] = now in fields ? joined(fields[now], renamedValue) : renamedValue;
    }
    return fields;
  };
  return rename(form) as Form;
}
