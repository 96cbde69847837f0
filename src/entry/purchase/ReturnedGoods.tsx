import {router} from 'expo-router';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';

export const FIND_PURCHASE = {
  text: 'Найти закупку',
  onPress: () => router.push('/stock-history'),
};

/** Booked as income and as a correction of the stock, what went back would count as used up. */
export function ReturnedGoods() {
  return (
    <>
      <Muted>
        Возврат в магазин? Вместо этой записи уменьшите количество в той закупке, из которой вернули
        товар: деньги за него встанут сами.
      </Muted>
      <Button title={FIND_PURCHASE.text} kind="secondary" onPress={FIND_PURCHASE.onPress} />
    </>
  );
}
