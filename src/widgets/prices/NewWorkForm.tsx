import {useState} from 'react';
import type {Money, WorkUnit} from '#/domain';
import {parseQty, parseRubles} from '#/domain';
import type {TypedWork} from '#/ledger/prices/typed-work';
import {isBegun, isForNextObjects, typedWork} from '#/ledger/prices/typed-work';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Muted, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {UnitChoice} from './UnitChoice';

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
  /** What stands in the fields: the screen keeps it. */
  typed: TypedWork;
  onType: (changed: Partial<TypedWork>) => void;
  /** Adds the work, reports its own failures and empties the fields once it is added. */
  onAdd: (work: NewWork) => Promise<unknown>;
  title?: string;
  hint?: string;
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

/** For a screen that adds one work after another; `add` tells whether the work was added. */
export function useNewWorks(
  add: (work: NewWork) => Promise<boolean>,
): Pick<NewWorkFormProps, 'typed' | 'onType' | 'onAdd'> {
  const [typed, setTyped] = useState(() => typedWork());
  const onType = (changed: Partial<TypedWork>) => setTyped(old => ({...old, ...changed}));
  useLossQuestion(isBegun(typed));
  return {
    typed,
    onType,
    async onAdd(work) {
      if (await add(work)) onType({name: '', unit: null, price: '', qty: ''});
    },
  };
}

/** Takes a work that is not in a price list yet. */
export function NewWorkForm({
  typed,
  onType,
  onAdd,
  title = 'Новая работа',
  hint,
  offerDefault = false,
  qtyField = false,
  priceOptional = false,
  priceLabel = 'Цена, ₽',
  buttonTitle = 'Добавить',
}: NewWorkFormProps) {
  const {name, unit, qty} = typed;
  const alsoDefault = isForNextObjects(typed);
  const [busy, run] = useBusy();
  const price = priceOptional && !typed.price.trim() ? 0 : parseRubles(typed.price);
  const add = () => {
    if (price !== null && unit) run(() => onAdd({name, unit, price, alsoDefault, qty}));
  };
  return (
    <Card>
      <Title>{title}</Title>
      {hint ? <Muted>{hint}</Muted> : null}
      <Field label="Название" value={name} onChangeText={text => onType({name: text})} />
      <UnitChoice value={unit} onChange={chosen => onType({unit: chosen})} />
      <Field
        label={priceLabel}
        value={typed.price}
        onChangeText={text => onType({price: text})}
        parse={parseRubles}
      />
      {qtyField && (
        <Field
          label={`Объём${unit ? `, ${unit}` : ''} - если уже знаете`}
          value={qty}
          onChangeText={text => onType({qty: text})}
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
          onChange={on => onType({alsoDefault: on})}
        />
      )}
      {name.trim() && price !== null && !unit ? <Muted>Выберите единицу.</Muted> : null}
      {name.trim() && price === null && unit ? (
        <Muted>Введите цену, а пока её не знаете - 0.</Muted>
      ) : null}
      <Button
        title={buttonTitle}
        disabled={!name.trim() || !unit || price === null || busy}
        onPress={add}
      />
    </Card>
  );
}
