import {Muted} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';

type CustomerSwitchProps = {
  /** Not on an object that an owner shares with the user's crew. */
  allowed: boolean;
  hint: string;
  value: boolean;
  onChange: (fromCustomer: boolean) => void;
};

/** Whose material a purchase brings, typed or recognised. */
export function CustomerSwitch({allowed, ...toggle}: CustomerSwitchProps) {
  return allowed ? (
    <Toggle label="Материал заказчика" {...toggle} />
  ) : (
    <Muted>Объект бригады: закупка - ваша (материал от заказчика придёт передачей).</Muted>
  );
}

const CASH_NOTES = {
  user: 'Сумма уйдёт расходом в ДДС (категория «Материал»).',
  customer:
    'Материал заказчика: в ДДС ничего не уйдёт, маржу не трогает. Если купили вы, пусть и на его деньги, выключите.',
  crew: 'Оплатила бригада: в ДДС ничего не уйдёт.',
};

/** What the purchase will do to the user's money. */
export function CashNote({paidBy}: {paidBy: keyof typeof CASH_NOTES}) {
  return <Muted>{CASH_NOTES[paidBy]}</Muted>;
}
