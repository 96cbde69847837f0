import {useRef, useState} from 'react';
import type {Money, WorkUnit} from '#/domain';
import {kopecksToInput, parseQty, parseRubles, workUnits} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';

export type NewWork = {
  name: string;
  unit: WorkUnit;
  price: Money;
  /** Put the work into the default price list too. */
  alsoDefault: boolean;
  /** As typed, or empty: the screen that receives it reads it. */
  qty: string;
};

type NewWorkFormProps = {
  /** Adds the work, reports its own failures and tells whether the work was added. */
  onAdd: (work: NewWork) => Promise<boolean>;
  title?: string;
  hint?: string;
  initial?: {name?: string; unit?: string; price?: Money};
  /** Ask whether the work goes into the default price list too. */
  offerDefault?: boolean;
  qtyField?: boolean;
  /** A blank price then means 0. */
  priceOptional?: boolean;
  priceLabel?: string;
  buttonTitle?: string;
};

/** The form as a crew member proposes a work to the object's owner with it. */
export const PROPOSAL_FORM = {
  hint: 'Работы нет в прайсе заказчика. Он добавит её в свой прайс и подтвердит цену или откажет - остальная запись не ждёт ответа.',
  priceLabel: 'Ваша цена, ₽ (можно не указывать)',
  priceOptional: true,
  buttonTitle: 'Предложить',
} satisfies Partial<NewWorkFormProps>;

/** Takes a work that is not in a price list yet. */
export function NewWorkForm({
  onAdd,
  title = 'Новая работа',
  hint,
  initial,
  offerDefault = false,
  qtyField = false,
  priceOptional = false,
  priceLabel = 'Цена, ₽',
  buttonTitle = 'Добавить',
}: NewWorkFormProps) {
  const units = workUnits();
  const [name, setName] = useState(initial?.name ?? '');
  const [unit, setUnit] = useState<WorkUnit>(
    () => units.find(known => known === initial?.unit) ?? 'шт',
  );
  const [priceText, setPriceText] = useState(() =>
    initial?.price ? kopecksToInput(initial.price) : '',
  );
  const [qty, setQty] = useState('');
  const [alsoDefault, setAlsoDefault] = useState(true);
  const [busy, setBusy] = useState(false);
  // A second tap can come before the button is drawn disabled.
  const adding = useRef(false);

  const price = priceOptional && !priceText.trim() ? 0 : parseRubles(priceText);
  const add = async () => {
    if (price === null || adding.current) return;
    adding.current = true;
    setBusy(true);
    try {
      if (await onAdd({name, unit, price, alsoDefault, qty})) {
        setName('');
        setPriceText('');
        setQty('');
      }
    } finally {
      adding.current = false;
      setBusy(false);
    }
  };
  return (
    <Card>
      <Title>{title}</Title>
      {hint ? <Muted>{hint}</Muted> : null}
      <Field label="Название" value={name} onChangeText={setName} />
      <Choice
        label="Единица"
        options={units.map(value => ({value, label: value}))}
        value={unit}
        onChange={setUnit}
      />
      <Field label={priceLabel} value={priceText} onChangeText={setPriceText} parse={parseRubles} />
      {qtyField && (
        <Field
          label={`Объём, ${unit} - если уже знаете`}
          value={qty}
          onChangeText={setQty}
          placeholder="0"
          parse={parseQty}
          calc
        />
      )}
      {offerDefault && (
        <Toggle
          label="…и в прайс по умолчанию"
          hint="Для следующих объектов."
          value={alsoDefault}
          onChange={setAlsoDefault}
        />
      )}
      <Button
        title={buttonTitle}
        disabled={!name.trim() || price === null || busy}
        onPress={() => void add()}
      />
    </Card>
  );
}
