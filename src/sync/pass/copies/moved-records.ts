import type {RemoteRecord} from '#/server/formats/team-records';

const secondOf = (time: unknown) => Math.floor(Date.parse(time as string) / 1000);

/**
 * Finds the objects that a record has left for another. A move deletes the record and makes a new
 * one, and only their times tie the two: the new one is made at that moment, or keeps the old one's
 * time of making.
 */
export class MovedRecords {
  /** Objects, by the entity and second at which a successor of their record would have been made. */
  private readonly left = new Map<string, Set<unknown>>();
  /** The same of the live records that the phone lacks. */
  private readonly made = new Map<string, Set<unknown>>();

  noteDeleted({entity, data, updated_at}: RemoteRecord, object: unknown): void {
    const second = secondOf(updated_at);
    const seconds = [second - 1, second, second + 1];
    if (entity === 'purchases') seconds.push(secondOf(data.created_at));
    for (const at of seconds) note(this.left, `${entity} ${at}`, object);
  }

  noteNew({entity, data}: RemoteRecord, object: unknown): void {
    note(this.made, `${entity} ${secondOf(data.created_at)}`, object);
  }

  objectsLeft(): unknown[] {
    return [...this.left].flatMap(([moment, objects]) => {
      const targets = [...(this.made.get(moment) ?? [])];
      return [...objects].filter(object => targets.some(target => target !== object));
    });
  }
}

function note(objects: Map<string, Set<unknown>>, moment: string, object: unknown): void {
  objects.set(moment, (objects.get(moment) ?? new Set()).add(object));
}
