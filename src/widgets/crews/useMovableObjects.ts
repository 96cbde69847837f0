import {brigadeObjectIds} from '#/ledger/crews/links';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';

interface Movable<Named> {
  /** Where the record can go: nothing moves onto a crew's object, or off it. */
  objects: readonly Named[];
  /** It stays where it is. */
  isFixed: boolean;
}

/** The places on offer for a stored record that stands on `from`; a new one can go anywhere. */
export function useMovableObjects<Named extends {id: string}>(
  objects: readonly Named[],
  isStored: boolean,
  from: string | null | undefined,
): Movable<Named> {
  const db = useWorkspaceDb();
  const [crews] = useDbQuery(() => brigadeObjectIds(db), [db], {still: true});
  if (!isStored || crews.size === 0) return {objects, isFixed: false};
  const isFixed = Boolean(from && crews.has(from));
  return {objects: isFixed ? [] : objects.filter(({id}) => !crews.has(id)), isFixed};
}
