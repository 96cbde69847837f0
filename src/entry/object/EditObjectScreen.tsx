import {seedDeps} from '#/db/app-db';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {ObjectInput} from '#/ledger/objects/objects';
import {getObject, updateObject} from '#/ledger/objects/objects';
import {useSave} from '#/ui/hooks/useSave';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Screen} from '#/ui/kit/Screen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {ObjectForm} from './ObjectForm';

export function EditObjectScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  const save = useSave(
    (input: ObjectInput) => updateObject(db, id, input, seedDeps),
    () => leave({pathname: '/object/[id]', params: {id}}),
  );
  const object = getObject(db, id);
  if (!object) return <EmptyScreen title="Объект не найден" hint="Возможно, он удалён." />;
  return (
    <Screen>
      <ObjectForm
        initial={object}
        ownerFields={isBrigadeObject(db, id)}
        submitTitle="Сохранить"
        onSubmit={save}
      />
    </Screen>
  );
}
