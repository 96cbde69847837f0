import {byQty, similarMaterials} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {appAlert} from '#/ui/dialogs/app-alert';
import type {ReceiptLine} from './receipt-lines';
import {onCard} from './receipt-lines';

/** New material that may have been used, under a name of his own, before its receipt came in. */
function perhapsUsed(
  lines: readonly ReceiptLine[],
  materials: readonly ListedMaterial[],
): {line: ReceiptLine; card: ListedMaterial}[] {
  const lacking = materials.filter(
    ({id, stock_qty}) => stock_qty < 0 && !lines.some(({target}) => target === id),
  );
  return lines.flatMap(line => {
    const isNew = line.target === 'new' && !line.corrects && !line.unlike;
    const [card] = isNew ? similarMaterials(line.name, lacking) : [];
    return card ? {line, card} : [];
  });
}

/** Goes on with the lines on the cards that the user says they are: on one of its own the work would stay without its price. */
export function askAboutUsed(
  lines: readonly ReceiptLine[],
  materials: readonly ListedMaterial[],
  goOn: (lines: readonly ReceiptLine[]) => void,
): void {
  const [found] = perhapsUsed(lines, materials);
  if (!found) return goOn(lines);
  const {line, card} = found;
  const take = (answered: ReceiptLine) => () =>
    askAboutUsed(
      lines.map(one => (one === line ? answered : one)),
      materials,
      goOn,
    );
  appAlert(
    `«${line.name}» - это «${card.name}»?`,
    `«${card.name}»: списано ${byQty(-card.stock_qty, card.unit)} больше, чем пришло.`,
    [
      {text: 'Это он', onPress: take(onCard(line, card.id, materials))},
      {text: 'Новый материал', onPress: take({...line, unlike: card.id})},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}
