/** An owner's object, as a crew member who keeps no mirror of it knows it. */
export interface TeamObjectId {
  space: string;
  objectId: string;
}

/** Stands for a crew's object wherever the id of one's own would. */
export function teamObjectKey(space: string, objectId: string): string {
  return `team:${space}:${objectId}`;
}

export function parseTeamObjectKey(value: string | null | undefined): TeamObjectId | null {
  const [, space, objectId] = /^team:([^:]+):([^:]+)/.exec(value ?? '') ?? [];
  return space && objectId ? {space, objectId} : null;
}
