type Fields = Readonly<Record<string, unknown>>;

/**
 * Whether the user has entered something since the form held `start`. Blank texts and lines are nothing,
 * and neither are the numbers of a form, as the keys of its lines, nor what it has dropped by itself.
 */
export function isTyped(start: unknown, fields: unknown): boolean {
  if (typeof fields === 'number' || typeof start === 'number') return false;
  if (Array.isArray(fields)) {
    const [before, now] = [filled(start), filled(fields)];
    return before.length !== now.length || now.some((item, index) => isTyped(before[index], item));
  }
  if (typeof fields === 'object' && fields !== null) {
    const before = (start ?? {}) as Fields;
    return Object.entries(fields).some(([name, value]) => isTyped(before[name], value));
  }
  return entered(start) !== entered(fields);
}

const filled = (items: unknown): unknown[] =>
  Array.isArray(items) ? items.filter(item => isTyped(undefined, item)) : [];

const entered = (value: unknown) =>
  typeof value === 'string' ? value.trim() || null : (value ?? null);
