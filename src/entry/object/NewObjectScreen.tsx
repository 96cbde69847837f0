import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {crewObjectNamed} from '#/ledger/crews/memberships';
import type {ObjectInput} from '#/ledger/objects/objects';
import {createObject} from '#/ledger/objects/objects';
import {useSave} from '#/ui/hooks/useSave';
import {Screen} from '#/ui/kit/Screen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {useNewForm} from '#/widgets/forms/useNewForm';
import {rememberCreatedObject} from './created-object';
import {objectEntry} from './object-fields';
import {ObjectForm} from './ObjectForm';

/** With `back`, the form that sent the user here takes the new object. */
export function NewObjectScreen({back}: {back?: string}) {
  const db = useWorkspaceDb();
  const form = useNewForm(() => objectEntry());
  const {appAlert} = useWorkspaceActions();
  const open = (id: string) => {
    if (back) {
      rememberCreatedObject(id);
      leave('/');
    } else {
      router.replace({pathname: '/object/[id]', params: {id}});
    }
  };
  const create = useSave((input: ObjectInput) => createObject(db, input, seedDeps), open);
  const takeCrews = useSave((id: string) => id, open);
  const submit = (input: ObjectInput) => {
    const meant = crewObjectNamed(db, input.name);
    if (!meant) return create(input);
    appAlert(
      'Это объект бригады?',
      `«${meant.name}» у вас уже есть: его открыл ${meant.owner ?? 'заказчик'}. Записи в нём уходят заказчику, а записи в новом объекте увидите только вы.`,
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Создать свой', onPress: () => create(input)},
        {text: 'Открыть объект бригады', onPress: () => takeCrews(meant.id)},
      ],
    );
  };
  return (
    <Screen>
      <ObjectForm form={form} submitTitle="Создать объект" onSubmit={submit} />
    </Screen>
  );
}
