/*
 * Finds lines that were priced by a sum told for all of the work and now have another quantity.
 * The user may save them as they are or keep the told sum, which changes the unit price.
 */
import type {Database} from '#/db/database';
import {formatRub, lineAmount, nearestKopeck, sumKopecks} from '#/domain';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import type {OutputLine} from '#/ledger/output/outputs';
import {workAtToldSum} from '#/recognition/voice/told-for-all';
import {askDespite} from '#/ui/dialogs/ask-despite';

type PricedLine = Required<OutputLine>;

/** For corrected work: «шесть тысяч за всё» may hold for another volume, too. */
export function askAboutToldSum(
  db: Database,
  edited: OutputForEdit | null,
  lines: PricedLine[],
  save: (lines: PricedLine[]) => void,
): void {
  const changed = (edited ? workAtToldSum(db, edited) : []).flatMap(told => {
    // The price has to match too: a line that was given another price no longer follows from the
    // told sum.
    const isIt = (line: PricedLine) =>
      line.object_work_id === told.object_work_id && line.price === told.price;
    const line = lines.find(isIt);
    return line && line.qty !== told.qty ? {...told, line} : [];
  });
  const doubts = changed.map(({name, sum, line}) => {
    const now = formatRub(lineAmount(line.qty, line.price));
    return `«${name}»: вы назвали ${formatRub(sum)} за всё, а теперь выходит ${now}.`;
  });
  const kept = lines.map(line => {
    // Compared by reference, so `changed` must hold the very objects of `lines`, not copies.
    const told = changed.find(one => one.line === line);
    // With 6 000 ₽ told and the quantity now 10, the unit price becomes 600 ₽ instead of the 500 ₽
    // it was for 12.
    return told ? {...line, price: nearestKopeck(told.sum / line.qty)} : line;
  });
  const agreed = formatRub(sumKopecks(changed.map(({sum}) => sum)));
  askDespite(
    'Проверьте сумму',
    doubts,
    {text: 'Сохранить всё равно', onPress: () => save(lines)},
    {
      advice: 'Если договорились на прежнюю сумму, оставьте её: цена за единицу станет другой.',
      ways: [{text: `Оставить ${agreed}`, onPress: () => save(kept)}],
    },
  );
}
