import {getObject} from '#/ledger/objects/objects';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** Heads a screen that was opened for one object and offers no other: the next one may look just like it. */
export function ObjectName({id}: {id: string}) {
  const db = useWorkspaceDb();
  const [name] = useDbQuery(() => getObject(db, id)?.name, [db, id]);
  return name ? <Title>{name}</Title> : null;
}
