import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {readLying} from './open-writeoff';
import {WriteoffsForm} from './WriteoffsForm';

const TABLES = ['materials', 'material_stock', 'objects'];

/** What lies on the object, to be written off as used up; the user corrects what is left of it. */
export function LyingWriteoff({objectId, date}: {objectId: string; date: string | undefined}) {
  const db = useWorkspaceDb();
  const form = useFollowedForm(readLying(db, objectId, date), TABLES);
  return form ? (
    <WriteoffsForm form={form} save={book => book() !== ''} close={() => leave('/')} />
  ) : (
    <EmptyScreen title="Списывать нечего" hint="Своего материала на объекте больше нет." />
  );
}
