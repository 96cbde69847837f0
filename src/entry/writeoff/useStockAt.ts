/*
 * Works out what the chosen place can give and gathers the reasons to doubt the write-offs taken
 * from it. The checks run on every render and depend on the place and the day. Their texts are
 * returned as warnings for the screen, and `askToSave` puts the same texts before the user, with a
 * rehearsal of the write and ways to correct matters.
 */
import type {Database} from '#/db/database';
import {rehearse} from '#/db/immediately';
import {mapById} from '#/domain';
import {returnedMaterial} from '#/entry/output/output-writeoffs';
import {stockLine, writeoffWarnings} from '#/entry/output/writeoff-stock';
import {perhapsReturned} from '#/ledger/money/returned-goods';
import {perhapsPutIn} from '#/ledger/output/put-in';
import {takenByWork} from '#/ledger/output/spent-without-work';
import type {Material} from '#/ledger/stock/materials';
import {usedByOther} from '#/ledger/stock/taken-twice';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {packDoubts} from '#/recognition/pack-doubts';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {useSave} from '#/ui/hooks/useSave';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {correctRecord} from '#/widgets/forms/useWorkQuestion';
import type {ChosenPlace} from '#/widgets/places/place-options';

/** What the chosen place can give, and what speaks against these write-offs from it. */
export function useStockAt(
  place: ChosenPlace,
  materials: readonly Material[],
  lines: readonly WriteoffLine[],
  /** Of new write-offs; who corrects one has been asked. */
  day: string | null,
  taken: readonly Writeoff[],
  isLying = false,
) {
  const db = useWorkspaceDb();
  // Writes nothing; it serves the answer that leaves the material as it is.
  const giveUp = useSave(() => {});
  // Another phone may take from it meanwhile.
  useTableVersion(['material_stock']);
  // Only undefined stops here, since null is a real choice, the stock correction. The hooks stand
  // above this return because React needs them called in the same order on each render.
  if (place === undefined) return {warnings: [], lineOf: () => null, askToSave: () => {}};
  const returned = returnedMaterial(taken, place);
  const byId = mapById(materials);
  // Asked only for an object, and only for new write-offs or lying stock; a corrected record has
  // neither a day nor `isLying`.
  const byWork = place && (day || isLying) ? takenByWork(db, place, day, byId, lines) : [];
  // Held in a constant, this also narrows `day` to a string in the two calls below.
  const isCorrection = day && place === null;
  const putIn = isCorrection ? [...usedByOther(db, lines), ...perhapsPutIn(db, day, lines)] : [];
  const gone = isCorrection ? perhapsReturned(db, day, lines) : [];
  const warnings = [
    ...[...(day ? packDoubts(db, lines) : []), ...byWork, ...putIn, ...gone].map(
      issue => issue.text,
    ),
    ...writeoffWarnings(db, byId, lines, place, returned),
  ];
  return {
    warnings,
    lineOf: (material: Material) => stockLine(db, material, place, returned),
    /** After the questions that the books have about it, and `doubts`. */
    askToSave(write: (tx: Database) => void, save: () => void, doubts: readonly string[] = []) {
      const proceed = {
        text: 'Списать всё равно',
        onPress: save,
        rehearse: () => rehearse(db, write),
      };
      // Not writing off is offered only when every line may be goods returned. With one such line
      // out of two, the help points to the record of the first work found instead.
      const help =
        gone.length > 0 && gone.length === lines.length
          ? {ways: [{text: 'Не списывать', onPress: giveUp}]}
          : correctRecord(byWork[0]?.record);
      askDespite('Проверьте списание', [...doubts, ...warnings], proceed, help);
    },
  };
}
