import {router} from 'expo-router';
import type {Database} from '#/db/database';
import {lackingOn} from '#/ledger/stock/overdrawn';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {moveFromOther} from './move-from-other';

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
