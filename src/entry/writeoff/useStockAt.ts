import {returnedMaterial} from '#/entry/output/output-writeoffs';
import {stockLine, writeoffWarnings} from '#/entry/output/writeoff-stock';
import type {Material} from '#/ledger/stock/materials';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {ChosenPlace} from '#/widgets/places/place-options';

/** What the chosen place can give, and what speaks against these write-offs from it. */
export function useStockAt(
  place: ChosenPlace,
  materials: readonly Material[],
  lines: readonly WriteoffLine[],
  taken: readonly Writeoff[] = [],
) {
  const db = useWorkspaceDb();
  // Another phone may take from it meanwhile.
  useTableVersion(['material_stock']);
  if (place === undefined) return {warnings: [], lineOf: () => null};
  const returned = returnedMaterial(taken, place);
  const byId = new Map(materials.map(material => [material.id, material]));
  return {
    warnings: writeoffWarnings(db, byId, lines, place, returned),
    lineOf: (material: Material) => stockLine(db, material, place, returned),
  };
}
