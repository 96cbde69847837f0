/** What a record says, field by field. */
export type Saying = Record<string, unknown>;

/**
 * `ours` with what `theirs` has made of other fields. Where both have changed the same one, ours holds if it
 * `wins`; else the two can't both stand, and there is none.
 */
export function withBothChanges<Said extends Saying>(
  before: Saying,
  ours: Said,
  theirs: Said,
  wins = false,
): Said | null {
  const both: Saying = {...ours};
  for (const field of Object.keys({...before, ...theirs})) {
    const [old, our, their] = [before, ours, theirs].map(said => said[field] ?? null);
    if (their === old || their === our) continue;
    if (our === old) both[field] = their;
    else if (!wins) return null;
  }
  return both as Said;
}
