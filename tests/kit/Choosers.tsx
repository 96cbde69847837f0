/*
 * Mounts the date fields, material pickers and entry forms on two screens over the app's database.
 * Both screens read the materials once; what is chosen or entered stays in component state or is
 * shown in an alert by the handlers given here.
 */
import {useState} from 'react';
import {appDb} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {listMaterials} from '#/ledger/stock/materials';
import {DateField} from '#/ui/dates/DateField';
import {useOptionalRuDate, useRuDate} from '#/ui/dates/useRuDate';
import {appAlert} from '#/ui/dialogs/app-alert';
import {Screen} from '#/ui/kit/Screen';
import {useNewForm} from '#/widgets/forms/useNewForm';
import {fieldsOf} from '#/widgets/materials/material-fields';
import {MaterialForm} from '#/widgets/materials/MaterialForm';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import {NewWorkForm, useNewWorks} from '#/widgets/prices/NewWorkForm';

export function Choosers() {
  // The initializer runs on the first render only, so a material added later doesn't show until
  // the screen is mounted anew.
  const [materials] = useState(() => listMaterials(appDb));
  // Undefined until something is picked. Both pickers share this value, so a choice in one reaches
  // the other, even when it isn't among the four materials that the second one offers.
  const [material, setMaterial] = useState<string>();
  const today = toIsoDate(new Date());
  return (
    <Screen>
      <DateField label="Дата работ" state={useRuDate(today)} max={today} />
      <DateField label="Купить до" state={useOptionalRuDate(null)} mayLieAhead />
      <MaterialPicker materials={materials} value={material} onChange={setMaterial} />
      <MaterialPicker
        materials={materials.slice(0, 4)}
        value={material}
        onChange={setMaterial}
        label="Списать вместо этого"
      />
    </Screen>
  );
}

export function Forms() {
  const [materials] = useState(() => listMaterials(appDb));
  const form = useNewForm(() => fieldsOf());
  // This handler only shows the work as JSON and reports true at once, so the path of a failed
  // save isn't taken here.
  const newWorks = useNewWorks(work => {
    appAlert('Работа', JSON.stringify(work));
    return Promise.resolve(true);
  });
  return (
    <Screen>
      <NewWorkForm
        hint="Нет в прайсе объекта - добавьте, и она сразу появится в списке."
        offerDefault
        qtyField
        {...newWorks}
      />
      <MaterialForm
        form={form}
        known={{materials, onPick: ({name}) => appAlert('Это он', name)}}
        submitTitle="Добавить"
        onSubmit={card => appAlert('Материал', JSON.stringify(card))}
      />
    </Screen>
  );
}
