import {View} from 'react-native';
import {similarMaterials, qtyWithUnit} from '#/domain';
import {ListItem} from '#/ui/kit/ListItem';
import {Muted} from '#/ui/kit/Text';

type StockedMaterial = {id: string; name: string; unit: string; stock_qty: number};

type SimilarHintProps<T> = {
  name: string;
  existing: readonly T[];
  onPick: (material: T) => void;
  /** Whether what was paid can be its price. */
  canCost?: (material: T) => boolean;
};

/** Shows what is in stock under a similar name, so that no second card is made for it. */
export function SimilarHint<T extends StockedMaterial>({
  name,
  existing,
  onPick,
  canCost = () => true,
}: SimilarHintProps<T>) {
  const similar = similarMaterials(name, existing).filter(canCost).slice(0, 3);
  if (similar.length === 0) return null;
  return (
    <View>
      <Muted>На складе уже есть:</Muted>
      {similar.map(material => (
        <ListItem
          key={material.id}
          title={material.name}
          subtitle={`остаток ${qtyWithUnit(material.stock_qty, material.unit)}`}
          right="это он"
          onPress={() => onPick(material)}
        />
      ))}
    </View>
  );
}
