import {router} from 'expo-router';
import type {Database} from '#/db/database';
import type {MendingMove} from '#/ledger/stock/elsewhere';
import {moveFromOther} from '#/ledger/stock/elsewhere';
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
          onPress: () => {
            const move = lyingElsewhere(db, objectId, lines);
            router.push(move ? moveRoute(move) : {pathname: '/move/new', params: {to: objectId}});
          },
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
    const asked = {materialId: line.material_id, to: objectId, lacking};
    return (lacking > 0 && moveFromOther(db, asked)) || [];
  })[0];
}

/** The form of a move begins with it. */
export const moveRoute = ({qty, ...move}: MendingMove) =>
  ({
    pathname: '/move/new',
    params: {...move, qty: qty > 0 ? qtyToInput(qty) : ''},
  }) as const;
