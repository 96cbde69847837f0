/*
 * Edits one item of the buy list, whether it exists already or is about to be added. BuyEdit opens
 * the item as a followed form and shows an empty screen when there is nothing to open. BuyForm
 * draws the fields, sends each change through enter and derives the input to store from the
 * current fields on every render. Saving and closing share one write function, so both store the
 * same input.
 */
import {seedDeps} from '#/db/app-db';
import {localNoon, parseQty} from '#/domain';
import {addBuyItem, BUY_SIDES, updateBuyItem} from '#/ledger/buying/buy-list';
import {listObjects} from '#/ledger/objects/objects';
import {listMaterials} from '#/ledger/stock/materials';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {withDate} from '#/widgets/forms/form-state';
import type {Dated} from '#/widgets/forms/form-state';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import {placeTexts, readBuy} from './buy-form';
import {CloseBuy} from './CloseBuy';
import type {BuyItemParams, OpenedBuy} from './open-buy';
import {openBuy} from './open-buy';

/** One item of the buy list, new or old. */
export function BuyEdit(params: BuyItemParams) {
  const db = useWorkspaceDb();
  const form = useFollowedForm(today => {
    const opened = openBuy(db, params, localNoon(today));
    // A missing item passes through as it is and leads to the empty screen. Otherwise the due date
    // also becomes the form's date field.
    return opened && withDate({...opened, date: opened.due});
  });
  return form ? (
    <BuyForm form={form} />
  ) : (
    <EmptyScreen title="Позиция удалена" hint="Её уже нет в списке." />
  );
}

/**
 * A component of its own, so that its hooks run only when there is a form to show.
 */
function BuyForm({form}: {form: FollowedForm<Dated<OpenedBuy & {date: string | null}>>}) {
  const db = useWorkspaceDb();
  const {fields: entry, opened, enter} = form;
  const {item} = opened;
  // Having opened among the dependencies reads the lists again whenever the form is opened anew.
  const [objects] = useDbQuery(() => listObjects(db), [db, opened], {still: true});
  const [materials] = useDbQuery(() => listMaterials(db), [db, opened], {still: true});
  const {who, place, material_id, name, unit, qty, note} = entry;
  const date = dateState(entry.date, typed => enter({date: typed}));

  // Undefined for an item with a name of its own, and then the quantity label carries no unit.
  const material = materials.find(({id}) => id === material_id);
  // Falsy while the fields do not make a valid item. That disables the save button and leaves
  // CloseBuy without a store function.
  const input = readBuy(entry, date);
  // Takes the write as an argument, so the save button and CloseBuy can each run their own through
  // the same hook.
  const save = useSave((write: () => void) => write());
  // An opened item decides between update and insert. CloseBuy calls this only if something was
  // typed, so closing an untouched item does not rewrite it.
  const write = () => {
    if (!input) return;
    if (item) updateBuyItem(db, item.id, input, seedDeps);
    else addBuyItem(db, input, seedDeps);
  };
  // A listed material and a free name exclude each other: picking a material clears the name, and
  // recording the text typed in the picker clears the material id. The name and unit fields
  // therefore appear only without a material.
  return (
    <Screen>
      <Card>
        <Choice options={BUY_SIDES} value={who} onChange={side => enter({who: side})} />
        <PlaceChoice
          {...placeTexts(who)}
          objects={objects}
          value={place}
          onChange={chosen => enter({place: chosen})}
        />
      </Card>
      <Card>
        <MaterialPicker
          label="Из номенклатуры"
          materials={materials}
          value={material_id}
          onChange={id => enter({material_id: id, name: ''})}
          missing={{verb: 'Записать', onPress: typed => enter({material_id: null, name: typed})}}
        />
        {material_id ? (
          <Button
            title="Написать своё название"
            kind="secondary"
            onPress={() => enter({material_id: null})}
          />
        ) : (
          <>
            <Field
              label="Или название"
              placeholder="дюбель-хомут, щит на 24 модуля…"
              value={name}
              onChangeText={typed => enter({name: typed})}
            />
            <Field
              label="Единица"
              placeholder="шт, м, уп"
              value={unit}
              onChangeText={typed => enter({unit: typed})}
            />
          </>
        )}
        <Field
          label={material ? `Сколько, ${material.unit}` : 'Сколько'}
          value={qty}
          onChangeText={typed => enter({qty: typed})}
          parse={parseQty}
          calc
        />
        <DateField label="Когда нужно (пусто - без срока)" state={date} mayLieAhead />
        <Field
          label="Комментарий"
          placeholder="марка, цвет, где брать"
          value={note}
          onChangeText={typed => enter({note: typed})}
        />
      </Card>
      {!material_id && (
        <Muted>
          Позиция из номенклатуры закроется сама, когда проведёте чек или приход с этим материалом.
        </Muted>
      )}
      <SaveButton
        title={item ? 'Сохранить' : 'Добавить в список'}
        icon="check"
        place={place}
        disabled={!input}
        onPress={() => save(write)}
      />
      {item && (
        <CloseBuy item={item} store={input && (() => form.isTyped && write())} save={save} />
      )}
    </Screen>
  );
}
