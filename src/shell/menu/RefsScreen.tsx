import {router} from 'expo-router';
import {features} from '#/ui/features';
import {availableRows, MenuGroup} from '#/ui/kit/MenuGroup';
import {Screen} from '#/ui/kit/Screen';
import {ConsumablesCard} from './ConsumablesCard';

export function RefsScreen() {
  const rows = availableRows([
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
    features.reportTemplates && {
      icon: 'file-spreadsheet',
      title: 'Мои бланки отчётов',
      hint: 'свои формы заказчика',
      onPress: () => router.push('/settings/templates'),
    },
  ]);
  return (
    <Screen>
      <MenuGroup rows={rows} />
      <ConsumablesCard />
    </Screen>
  );
}
