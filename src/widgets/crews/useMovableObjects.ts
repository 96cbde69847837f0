import {brigadeObjectIds} from '#/ledger/crews/links';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';

interface Movable<Named> {
  /** Where the record can go: nothing moves onto a crew's object, or off it. */
  objects: readonly Named[];
  /** It stays where it is. */
  isFixed: boolean;
  /** Says how the record gets to where it can't go. */
  note: string | null;
}

const TO_CREWS =
  'На объект бригады и с него запись не переносится: удалите её и внесите там, где нужно.';

/** The places on offer for a stored record that stands on `from`; a new one can go anywhere. */
export function useMovableObjects<Named extends {id: string}>(
  objects: readonly Named[],
  isStored: boolean,
  from: string | null | undefined,
): Movable<Named> {
  const db = useWorkspaceDb();
  const [crews] = useDbQuery(() => brigadeObjectIds(db), [db], {still: true});
  if (!isStored || crews.size === 0) return {objects, isFixed: false, note: null};
  const isFixed = Boolean(from && crews.has(from));
  const movable = isFixed ? [] : objects.filter(({id}) => !crews.has(id));
  return {objects: movable, isFixed, note: movable.length < objects.length ? TO_CREWS : null};
}
