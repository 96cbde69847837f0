import {router} from 'expo-router';
import {ActionTiles} from '#/ui/kit/ActionTiles';

type StockTilesProps = {
  objectId: string;
  /** The form takes the new material into its write-offs. */
  onNewMaterial: () => void;
};

/** The ways to mend the stock from a form that writes material off on the object. */
export function StockTiles({objectId, onNewMaterial}: StockTilesProps) {
  return (
    <ActionTiles
      tiles={[
        {
          icon: 'package-plus',
          label: 'Приход на склад / объект',
          onPress: () => router.push({pathname: '/purchase/new', params: {objectId}}),
        },
        {
          icon: 'arrow-left-right',
          label: 'Переместить сюда',
          onPress: () => router.push({pathname: '/move/new', params: {to: objectId}}),
        },
        {
          icon: 'plus',
          label: 'Новый материал',
          onPress: onNewMaterial,
        },
      ]}
    />
  );
}
