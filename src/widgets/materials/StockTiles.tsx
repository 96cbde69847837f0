import {router} from 'expo-router';
import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {onOtherObjects} from '#/ledger/stock/elsewhere';
import {lackingOn} from '#/ledger/stock/overdrawn';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import {useWorkspaceDb} from '#/ui/workspace/context';

type StockTilesProps = {
  objectId: string;
  /** What the form has yet to take off the stock. */
  lines: readonly WriteoffLine[];
  /** The form takes the new material into its write-offs. */
  onNewMaterial: () => void;
};

/** The ways to mend the stock from a form that writes material off on the object. */
export function StockTiles({objectId, lines, onNewMaterial}: StockTilesProps) {
  const db = useWorkspaceDb();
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
          onPress: () =>
            router.push({
              pathname: '/move/new',
              params: {to: objectId, ...lyingElsewhere(db, objectId, lines)},
            }),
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

/** What is lacking here and lies on another object. */
function lyingElsewhere(db: Database, objectId: string, lines: readonly WriteoffLine[]) {
  return lines.flatMap(line => {
    const lacking = lackingOn(db, objectId, line);
    return (lacking > 0 && moveFromOther(db, objectId, line.material_id, lacking)) || [];
  })[0];
}

/** How the form of a move begins that fetches the material; null where no other object has any. */
export function moveFromOther(db: Database, to: string, materialId: string, lacking: Quantity) {
  const [there] = onOtherObjects(db, to, materialId);
  if (!there || there.free <= 0) return null;
  const qty = lacking > 0 ? qtyToInput(Math.min(lacking, there.free)) : '';
  return {to, materialId, from: there.object, qty};
}
