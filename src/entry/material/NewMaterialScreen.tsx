/*
 * Takes the fields of a new material and saves them as a card, or ends with a known card taken in
 * its place. Saving and picking both end in giveBack when another form waits for the material, so
 * that form gets an id either way. Without one, a saved card just closes the screen and a picked
 * card is opened. The list of known materials serves the default unit, the picking and the check
 * for namesakes alike.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {isMeasure, packSize, qtyWithUnit, roundQty} from '#/domain';
import type {Material, MaterialCard} from '#/ledger/stock/materials';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {createMaterial} from '#/ledger/stock/materials';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Screen} from '#/ui/kit/Screen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewForm} from '#/widgets/forms/useNewForm';
import type {MaterialFields} from '#/widgets/materials/material-fields';
import {fieldsNamed, unitOfKind} from '#/widgets/materials/material-fields';
import {MaterialForm} from '#/widgets/materials/MaterialForm';
import {rememberCreatedMaterial} from '#/widgets/materials/useNewMaterial';
import {namesakesOf, stockedName} from './material-card';

/** With `back`, the form that sent the user here takes the new material. */
export function NewMaterialScreen({back, name = ''}: {back?: string; name?: string}) {
  const db = useWorkspaceDb();
  const [materials] = useDbQuery(() => nameableMaterials(db), [db]);
  const form = useNewForm(() => fieldsNamed(name, materials));
  /** Until another one is chosen, the unit follows the name. */
  const enter = (entered: Partial<MaterialFields>) =>
    form.change(old => {
      // Compared before the change: a unit that differs from the one the old name gives was chosen
      // by hand and stays. The entered fields are spread last, so a unit entered now wins over the
      // derived one.
      const isByName = old.unit === unitOfKind(old.name, materials);
      const {name: called = old.name} = entered;
      return {...old, ...(isByName && {unit: unitOfKind(called, materials)}), ...entered};
    });
  const giveBack = (id: string) => {
    // The id must be stored before leaving, as the waiting form takes it from there.
    if (back) rememberCreatedMaterial(id);
    leave('/');
  };
  const save = useSave((card: MaterialCard) => createMaterial(db, card, seedDeps), giveBack);
  const take = useSave(
    ({id}: Material) => id,
    id => (back ? giveBack(id) : router.replace({pathname: '/material/[id]', params: {id}})),
  );
  // Whoever has typed the name of a piece goes on to type pieces.
  const pick = (known: Material) => {
    const {name: cardName, unit} = known;
    // The pack size is read from the typed name, not from the card's: with 25 found there and a
    // card in kilos, the notice says that 10 pieces make 250.
    const held = back && isMeasure(unit) ? packSize(form.fields.name, unit) : null;
    if (held === null) return take(known);
    const [one, ten] = [held, roundQty(10 * held)].map(qty => qtyWithUnit(qty, unit));
    const text = `«${cardName}» на складе считается в ${unit}: 10 шт по ${one} - это ${ten}. Цена тоже за ${unit}.`;
    appAlert('Считайте не в штуках', text, [{text: 'Понятно', onPress: () => take(known)}]);
  };
  const add = (card: MaterialCard) => {
    // All namesakes are listed in the question, but only the first can be taken from it.
    const namesakes = namesakesOf(card, materials);
    askDespite(
      'Такой материал уже есть',
      namesakes.map(stockedName),
      {text: 'Добавить ещё один', onPress: () => save(card)},
      {
        ways: namesakes
          .slice(0, 1)
          .map(one => ({text: back ? 'Взять его' : 'Открыть его', onPress: () => pick(one)})),
      },
    );
  };
  return (
    <Screen>
      <MaterialForm
        form={{...form, enter}}
        submitTitle="Добавить"
        onSubmit={add}
        known={{materials, onPick: pick}}
      />
    </Screen>
  );
}
