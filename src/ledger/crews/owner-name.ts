/** The name a new team space gets; as an owner's name it says nothing. */
export const DEFAULT_SPACE_NAME = 'Объекты бригады';

/** The owner's name as crews see it, or none. */
export function ownerDisplayName(spaceName: string | null): string | null {
  const name = spaceName?.trim() ?? '';
  return name === '' || name === DEFAULT_SPACE_NAME ? null : name;
}
