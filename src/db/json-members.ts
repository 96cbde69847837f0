// What parsed JSON holds, where nobody can say who has written it.

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
export const isText = (value: unknown): value is string => typeof value === 'string';
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Those that are of the kind; the others are left out. */
export function membersOf<Member>(
  value: unknown,
  is: (member: unknown) => member is Member,
): Record<string, Member> {
  if (!isRecord(value)) return {};
  const members = Object.entries(value).flatMap(([key, member]) =>
    is(member) ? [[key, member] as const] : [],
  );
  return Object.fromEntries(members);
}
