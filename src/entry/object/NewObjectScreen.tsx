/*
 * Creates an object, unless the user turns out to mean one that exists. Submitting first looks for
 * a crew's object of that name, then for a namesake in the user's own list, and asks when either
 * is found. The answers lead to create, which writes a new object, or to take, which uses the
 * existing one. Both end in open, which decides where the user goes next.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {OBJECT_STATUSES, siteKey} from '#/domain';
import {crewObjectNamed} from '#/ledger/crews/memberships';
import type {ObjectInput} from '#/ledger/objects/objects';
import {createObject, getObject, listObjects, setObjectStatus} from '#/ledger/objects/objects';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {useSave} from '#/ui/hooks/useSave';
import {Screen} from '#/ui/kit/Screen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {rememberCreatedObject} from '#/widgets/forms/created-object';
import {useNewForm} from '#/widgets/forms/useNewForm';
import {objectEntry} from './object-fields';
import {ObjectForm} from './ObjectForm';
import {namesakeDialog} from './object-menu';

/** With `back`, the form that sent the user here takes the new object. */
export function NewObjectScreen({
  back,
  name = '',
  customer: customer_name = '',
}: {
  back?: string;
  name?: string;
  customer?: string;
}) {
  const db = useWorkspaceDb();
  // The passed name and customer come after the blank entry in the spread, so they override its
  // fields.
  const form = useNewForm(() => ({...objectEntry(), name, customer_name}));
  const {appAlert} = useWorkspaceActions();
  const open = (id: string, opensPrices = false) => {
    const route = opensPrices ? '/object/[id]/price' : '/object/[id]';
    // Replaces the form, so that going back from the new object does not return to a filled form
    // that could create it twice.
    if (!back) return router.replace({pathname: route, params: {id}});
    // Stored before leaving, so that the id is there when the waiting form shows again. The prices
    // are pushed after that, on top of it.
    rememberCreatedObject(id);
    leave('/');
    if (opensPrices) router.push({pathname: route, params: {id}});
  };
  const create = useSave((input: ObjectInput) => createObject(db, input, seedDeps), open);
  const take = useSave(
    (id: string, opensPrices?: boolean) => {
      // Taking an object puts it back to work; one that is already active is not written again.
      if (getObject(db, id)?.status !== 'active') setObjectStatus(db, id, 'active', seedDeps);
      return {id, opensPrices};
    },
    ({id, opensPrices}) => open(id, opensPrices),
  );
  const createOnce = (input: ObjectInput) => {
    const key = siteKey(input.name);
    // Searches every status in OBJECT_STATUSES, so the namesake may be one that is not active.
    // Both names go through siteKey, and the first match is the one offered.
    const namesake = listObjects(db, OBJECT_STATUSES).find(({name}) => siteKey(name) === key);
    if (!namesake) return create(input);
    const {id} = namesake;
    const {message, answers} = namesakeDialog(namesake, listObjectPrice(db, id));
    appAlert('Такой объект уже есть', message, [
      {text: 'Отмена', style: 'cancel'},
      ...answers.map(({text, opensPrices}) => ({text, onPress: () => take(id, opensPrices)})),
      {text: 'Создать ещё один', onPress: () => create(input)},
    ]);
  };
  const submit = (input: ObjectInput) => {
    // Comes before the namesake search, because records in a crew's object go to the customer.
    // Choosing an own object here creates it directly, without the second question.
    const meant = crewObjectNamed(db, input.name);
    if (!meant) return createOnce(input);
    appAlert(
      'Это объект бригады?',
      `«${meant.name}» у вас уже есть: его открыл ${meant.owner ?? 'заказчик'}. Записи в нём уходят заказчику, а записи в новом объекте увидите только вы.`,
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Создать свой', onPress: () => create(input)},
        {text: 'Открыть объект бригады', onPress: () => take(meant.id)},
      ],
    );
  };
  return (
    <Screen>
      <ObjectForm form={form} submitTitle="Создать объект" onSubmit={submit} />
    </Screen>
  );
}
