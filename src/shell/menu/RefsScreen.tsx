/*
 * Lists the reference data that the calculations and reports draw on. Three rows lead to the
 * default prices, the consumption norms and the report forms, each on its own route under
 * /settings. The choice of how consumables are counted is made in the card below them.
 */
import {router} from 'expo-router';
import type {MenuRow} from '#/ui/kit/MenuGroup';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Screen} from '#/ui/kit/Screen';
import {ConsumablesCard} from './ConsumablesCard';

export function RefsScreen() {
  const rows: MenuRow[] = [
    {
      icon: 'calculator',
      title: 'Прайс по умолчанию',
      hint: 'цены работ для новых объектов',
      onPress: () => router.push('/settings/prices'),
    },
    {
      icon: 'book-open',
      title: 'Нормы расхода',
      hint: 'сколько материала на единицу работы',
      onPress: () => router.push('/settings/norms'),
    },
    {
      icon: 'file-spreadsheet',
      title: 'Мои бланки отчётов',
      hint: 'свои формы заказчика',
      onPress: () => router.push('/settings/templates'),
    },
  ];
  return (
    <Screen>
      <MenuGroup rows={rows} />
      <ConsumablesCard />
    </Screen>
  );
}
