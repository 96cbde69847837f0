/*
 * Edits the part of a draft that says who paid and which materials were bought. It holds no state:
 * changes are sent up as edits of the old entry, and the new entry comes back through the props.
 * Lines come either from the object's materials, with a ref, or are typed in by hand, with a null
 * ref. Material of the customer has neither payer nor prices on the screen.
 */
import type {SharedObjectView} from '#/server/formats/team/crews';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {changedLine, newLineKey} from '#/ui/kit/line-key';
import {Body} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {ItemPicker} from '#/widgets/materials/ItemPicker';
import {PAYER_LABEL} from './draft-card';
import type {DraftEntry, PurchaseLine} from './draft-form';
import {typedNumber} from './draft-form';

/**
 * The literal types are kept by as const, so the choice gives back a payer and not just a string.
 */
const PAYERS = (['owner', 'member'] as const).map(value => ({value, label: PAYER_LABEL[value]}));

const TEXTS = {
  placeholder: 'кабель 2,5, гофра 25…',
  first: 'Материалы объекта',
  all: 'Все материалы объекта',
  empty: 'список пока пуст',
  notFound: 'Не нашлось - добавьте материал не из списка.',
};

type DraftPurchaseProps = {
  entry: DraftEntry;
  materials: SharedObjectView['materials'];
  /**
   * An edit is applied to the entry as it stands, so two changes in a row don't overwrite each
   * other.
   */
  change: (edit: (old: DraftEntry) => DraftEntry) => void;
};

/** Who paid, and for what. */
export function DraftPurchase({entry, materials, change}: DraftPurchaseProps) {
  // Narrows an edit of the lines to an edit of the entry and leaves its other fields alone.
  const changeLines = (edit: (old: PurchaseLine[]) => PurchaseLine[]) =>
    change(old => ({...old, lines: edit(old.lines)}));
  // The key is made inside the edit, from the lines it is added to, so it takes account of lines
  // added just before. Quantity and price start as empty text, since the fields hold what is typed
  // and not numbers.
  const add = (material: Pick<PurchaseLine, 'ref' | 'name' | 'unit'>) =>
    changeLines(old => [...old, {key: newLineKey(old), ...material, qty: '', price: ''}]);
  // A material that already has a line isn't offered again; removing the line brings it back.
  // Lines typed by hand have a null ref and hide nothing from the list.
  const offered = materials.filter(({id}) => entry.lines.every(line => line.ref !== id));
  return (
    <>
      <Card>
        <Toggle
          label="Материал заказчика"
          hint="без цены, остаётся на объекте"
          value={entry.customer}
          onChange={customer => change(old => ({...old, customer}))}
        />
        {!entry.customer && (
          <Choice
            options={PAYERS}
            value={entry.paidBy}
            onChange={paidBy => change(old => ({...old, paidBy}))}
          />
        )}
      </Card>
      {entry.lines.map(line => (
        <LineCard
          key={line.key}
          line={line}
          isPriced={!entry.customer}
          onChange={changed => changeLines(old => changedLine(old, line.key, changed))}
          onRemove={() => changeLines(old => old.filter(({key}) => key !== line.key))}
        />
      ))}
      {offered.length > 0 && (
        <ItemPicker
          label="Материал"
          items={offered.map(({id, name, unit}) => ({id, name: `+ ${name} · ${unit}`}))}
          value={null}
          onChange={chosen => {
            // The picker was given the ids of offered, so the chosen one is found there. The
            // lookup is needed because the picker's name has a plus and the unit added to it,
            // which must not get into the line.
            const {id, name, unit} = offered.find(material => material.id === chosen)!;
            add({ref: id, name, unit});
          }}
          texts={TEXTS}
        />
      )}
      <Button
        title="+ Материал не из списка"
        kind="secondary"
        onPress={() => add({ref: null, name: '', unit: ''})}
      />
    </>
  );
}

type LineCardProps = {
  line: PurchaseLine;
  /**
   * Hides the price field without clearing it: the toggle changes just the customer flag, so typed
   * prices and the payer are there again when it is switched back.
   */
  isPriced: boolean;
  /**
   * Carries just the fields that changed; changedLine puts them into the line with this key.
   */
  onChange: (changed: Partial<PurchaseLine>) => void;
  onRemove: () => void;
};

/**
 * The ref decides what can be edited: a material from the list keeps its name and unit, one added
 * by hand has fields for both. The quantity label follows the unit as it is typed, so «м» gives
 * «Количество, м».
 */
function LineCard({line, isPriced, onChange, onRemove}: LineCardProps) {
  return (
    <Card>
      <Body bold>{line.ref ? line.name : 'Новый материал'}</Body>
      {!line.ref && (
        <>
          <Field
            label="Название"
            value={line.name}
            onChangeText={name => onChange({name})}
            maxLength={TEXT_MAX.name}
          />
          <Field
            label="Единица (шт, м, кг)"
            value={line.unit}
            onChangeText={unit => onChange({unit})}
            maxLength={TEXT_MAX.unit}
          />
        </>
      )}
      <Field
        label={line.unit ? `Количество, ${line.unit}` : 'Количество'}
        value={line.qty}
        onChangeText={qty => onChange({qty})}
        parse={typedNumber}
        calc
      />
      {isPriced && (
        <Field
          label="Цена за единицу из документа, ₽"
          value={line.price}
          onChangeText={price => onChange({price})}
          parse={typedNumber}
        />
      )}
      <Button title="Убрать позицию" kind="secondary" onPress={onRemove} />
    </Card>
  );
}
