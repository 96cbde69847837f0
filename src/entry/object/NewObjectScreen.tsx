import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {ObjectInput} from '#/ledger/objects/objects';
import {createObject} from '#/ledger/objects/objects';
import {useSave} from '#/ui/hooks/useSave';
import {Screen} from '#/ui/kit/Screen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewForm} from '#/widgets/forms/useNewForm';
import {rememberCreatedObject} from './created-object';
import {objectEntry} from './object-fields';
import {ObjectForm} from './ObjectForm';

/** With `back`, the form that sent the user here takes the new object. */
export function NewObjectScreen({back}: {back?: string}) {
  const db = useWorkspaceDb();
  const form = useNewForm(() => objectEntry());
  const save = useSave(
    (input: ObjectInput) => createObject(db, input, seedDeps),
    id => {
      if (back) {
        rememberCreatedObject(id);
        leave('/');
      } else {
        router.replace({pathname: '/object/[id]', params: {id}});
      }
    },
  );
  return (
    <Screen>
      <ObjectForm form={form} submitTitle="Создать объект" onSubmit={save} />
    </Screen>
  );
}
