/*
 * Works out what the form takes off the stock: the lines by norm and by hand, where each material
 * comes from, what is lacking, and the warnings. Materials and parts put in are read first and
 * feed one large memo, which calls `formWriteoffs` and then measures its lines against the day's
 * other write-offs and against what an edited record gives back. All of it is read while drawing
 * and nothing is written here. Without an object the lines are still returned, but everything that
 * depends on a place is empty.
 */
import {useMemo} from 'react';
import {mapById, parseRuDate, qtyWithUnit} from '#/domain';
import type {OutputLine} from '#/ledger/output/outputs';
import {beyondStock, normedWork} from '#/ledger/output/corrected-material';
import {otherMake, partsToTake, putInBy} from '#/ledger/output/put-in';
import {spentBeforeWork, spentWithoutWork, surelySpent} from '#/ledger/output/spent-without-work';
import {listMaterials} from '#/ledger/stock/materials';
import {packDoubts} from '#/recognition/pack-doubts';
import {leftOutThere} from '#/team/owner/inbox/acceptance-doubts';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {OpenedOutput} from './open-output';
import type {OutputState} from './output-state';
import {linesToCheck, returnedMaterial, writeoffLines} from './output-writeoffs';
import {
  availableAt,
  formWriteoffs,
  lyingForMissing,
  sourceLine,
  staleQuantities,
  toCountAnew,
  toolDoubts,
  toolPriceText,
  typedDoubts,
  writeoffWarnings,
} from './writeoff-stock';

const STOCK_TABLES = ['materials', 'material_stock', 'consumption_norms'];

/** What the output takes off the stock, as far as the form has come. */
export function useOutputWriteoffs(
  {objectId, entry}: OutputState,
  items: readonly OutputLine[],
  opened: OpenedOutput,
) {
  const db = useWorkspaceDb();
  // The user may buy or move material on another screen and come back.
  const version = useTableVersion(STOCK_TABLES);
  // The last memo doesn't list `version`. It reads the stock and the norms again because this one
  // then yields another map, so `materials` has to stay among its dependencies.
  const materials = useMemo(
    () => mapById(listMaterials(db)),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- says when to read again
    [db, version],
  );
  // A string is compared by its value, so a new volume for the same works doesn't read `putInBy`
  // again. Without works it is empty and the read is skipped.
  const workIds = items.map(line => line.object_work_id).join();
  const putIn = useMemo(
    () => (objectId && workIds ? putInBy(db, objectId, workIds.split(',')) : []),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- says when to read again
    [db, objectId, workIds, version],
  );
  return useMemo(() => {
    const {norms, lines, byHand} = formWriteoffs(db, opened, {objectId, entry}, items, materials);
    if (!objectId) {
      const none = {toTake: [], spent: [], lacking: [], warnings: [], putIn: []};
      return {...none, materials, norms: [], lines};
    }
    // Keyed by material. A new entry gives nothing back, so its map is built from an empty list.
    const returned = returnedMaterial(opened.edited?.writeoffs ?? [], objectId, true);
    const day = parseRuDate(entry.date) ?? '';
    const spent = spentWithoutWork(db, objectId, day, opened.edited?.output.id);
    // What the record took before was compared then.
    const added = lines.filter(line => !returned.has(line.material_id));
    // Only materials new to the record are compared. If it had taken cable and the form now holds
    // cable and glue, glue alone goes in.
    const again = spentBeforeWork(db, objectId, day, materials, added, spent);
    const work = normedWork(db, items);
    // The pack and tool doubts look at what a person typed: norm lines with a text in `wo`, and
    // the extra lines. Quantities that merely follow from the norm are left out.
    const typed = writeoffLines(
      norms.filter(line => line.id in entry.wo),
      entry.extraWo,
    );
    const old = opened.edited?.output;
    const isMoved = old && old.object_id !== objectId;
    return {
      materials,
      norms: norms.map(line => {
        const material = materials.get(line.material_id);
        const already = line.off && spent.get(line.material_id);
        // A material card, unlike the outer `added`, which is a list of lines and is hidden here.
        const added = line.off && materials.get(byHand[line.id] ?? '');
        // The first text that applies wins. A line switched off explains why: spent already that
        // day, or replaced by hand. Otherwise a quantity to be counted anew goes before the price
        // of a tool, and that before the source.
        const source =
          material &&
          (already
            ? `уже списано за этот день: ${qtyWithUnit(already, material.unit)}`
            : added
              ? `вместо этого вы добавили «${added.name}»`
              : (toCountAnew(line, material) ??
                toolPriceText(db, material, objectId) ??
                sourceLine(db, material, objectId, line.qty, returned)));
        // All lines of the form go along, so that a material which the same record takes for
        // itself isn't offered as a substitute.
        const used = {qty: line.qty, taken: lines};
        const normId = work.norms.get(line.id)?.normId;
        const [lying] =
          material && !line.off ? lyingForMissing(db, material, objectId, returned, used) : [];
        // Tried only for a line that has no norm in `work.norms`, with an unknown quantity counted
        // as 0. What `lyingForMissing` finds goes first.
        const other =
          material && !line.off && !normId
            ? otherMake(putIn, {...material, qty: line.qty ?? 0}, lines)
            : undefined;
        return {...line, material, source, lying: lying ?? other, normId};
      }),
      lines,
      toTake: linesToCheck(lines, returned),
      putIn: partsToTake(db, putIn, items, lines),
      spent: surelySpent(again),
      lacking: beyondStock(db, objectId, lines, items, id => {
        const back = returned.get(id);
        // Material that came from elsewhere can't be measured by the stock seen here. Infinity
        // means that no quantity of it is ever lacking.
        return back?.isElsewhere ? Infinity : availableAt(db, id, objectId, back);
      }),
      warnings: [
        ...(isMoved
          ? leftOutThere(db, old.id, {object_id: objectId, date: day}, items, lines)
          : []),
        ...staleQuantities(db, materials, norms, entry, work),
        ...typedDoubts(db, opened, materials, norms, entry, work),
        ...toolDoubts(materials, typed),
        ...[...packDoubts(db, typed), ...again].map(issue => issue.text),
        ...writeoffWarnings(db, materials, lines, objectId, returned),
      ],
    };
  }, [db, objectId, entry, items, materials, opened, putIn]);
}

export type OutputWriteoffs = ReturnType<typeof useOutputWriteoffs>;
