import {Muted} from '#/ui/kit/Text';

/** Booked as income and as a correction of the stock, what went back would count as used up. */
export function ReturnedGoods() {
  return (
    <Muted>
      Возврат в магазин? Вместо этой записи уменьшите количество в той закупке, из которой вернули
      товар.
    </Muted>
  );
}
