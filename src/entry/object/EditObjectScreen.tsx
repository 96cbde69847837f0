/*
 * Edits an existing object and returns to its card once saved. The form starts from the record in
 * the workspace database, and a record that is gone gives an empty screen instead. Submitting does
 * not write at once: the input first passes a check for a changed customer, and the save runs from
 * the answer to that question.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {ObjectInput} from '#/ledger/objects/objects';
import {getObject, updateObject} from '#/ledger/objects/objects';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {useSave} from '#/ui/hooks/useSave';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Screen} from '#/ui/kit/Screen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {isForAnother, objectEntry} from './object-fields';
import {ObjectForm} from './ObjectForm';

export function EditObjectScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  const form = useFollowedForm(() => {
    const object = getObject(db, id);
    return object && {start: objectEntry(object)};
  });
  const save = useSave(
    (input: ObjectInput) => {
      updateObject(db, id, input, seedDeps);
    },
    () => leave({pathname: '/object/[id]', params: {id}}),
  );
  // Stands below the hooks, because React needs them called in the same order on every render,
  // with or without an object.
  if (!form) return <EmptyScreen title="Объект не найден" hint="Возможно, он удалён." />;
  const askToSave = (input: ObjectInput) => {
    // Compares the input with the record as it is in the books on submitting, not with what the
    // form started from.
    const doubts = isForAnother(db, getObject(db, id)!, input)
      ? ['Отчёты, оплаты и долг прежнего заказчика останутся на этом объекте.']
      : [];
    const newObject = {text: 'Новый объект', onPress: () => router.replace('/object/new')};
    askDespite(
      'Это новый заказчик?',
      doubts,
      {text: 'Сохранить здесь', onPress: () => save(input)},
      {
        advice: 'Для нового заказчика заведите новый объект.',
        ways: [newObject],
      },
    );
  };
  return (
    <Screen>
      <ObjectForm
        form={form}
        ownerFields={isBrigadeObject(db, id)}
        submitTitle="Сохранить"
        onSubmit={askToSave}
      />
    </Screen>
  );
}
