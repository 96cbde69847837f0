/*
 * Turns candidate materials into one button each and holds no state: the tick follows the id
 * passed in, and a press only reports an id back.
 */
import {qtyWithUnit} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {Button} from '#/ui/kit/Button';

type MaterialButtonsProps = {
  materials: readonly ListedMaterial[];
  /**
   * When set, a title also carries the quantity on hand in the material's own unit.
   */
  withStock: boolean;
  chosen: string | undefined;
  busy: boolean;
  onChoose: (materialId: string) => void;
};

/** The owner's materials that a crew's line may mean. */
export function MaterialButtons({
  materials,
  withStock,
  chosen,
  busy,
  onChoose,
}: MaterialButtonsProps) {
  return materials.map(({id, name, unit, stock_qty}) => (
    <Button
      key={id}
      title={`Это «${name}»${withStock ? ` · есть ${qtyWithUnit(stock_qty, unit)}` : ''}`}
      kind="secondary"
      icon={id === chosen ? 'check' : undefined}
      disabled={busy}
      onPress={() => onChoose(id)}
    />
  ));
}
