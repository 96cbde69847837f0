import {router} from 'expo-router';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {purchasesRoute} from '#/widgets/forms/ask-about-bought';

export const FIND_PURCHASE = {
  text: 'Найти закупку',
  onPress: () => router.push(purchasesRoute()),
};

type ReturnedGoodsProps = {
  closes?: boolean;
  materialId?: string | null;
};

/**
 * Booked as income or as a correction of the stock, what went back would count as used up. `closes` gives the
 * form up on the way to the purchase: saved after that, it would take the goods off once more.
 */
export function ReturnedGoods({closes = false, materialId}: ReturnedGoodsProps) {
  const closing = useClosing();
  const route = purchasesRoute(materialId);
  const find = () =>
    closes ? void (attempt(closing.begin) && router.replace(route)) : router.push(route);
  return (
    <>
      <Muted>
        Возврат в магазин? Вместо этой записи уменьшите количество в той закупке, из которой вернули
        товар: деньги за него встанут сами.
      </Muted>
      <Button title={FIND_PURCHASE.text} kind="secondary" onPress={find} />
    </>
  );
}
