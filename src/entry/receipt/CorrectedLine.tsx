/*
 * Draws the part of a receipt line that amends an earlier purchase or expense instead of buying
 * anything. It asks the books what the line refers to and what has been done about it already, and
 * shows one muted sentence where nothing is left to do. Otherwise it names what it found and
 * offers buttons. Those that lead to a found purchase or expense first write to the line through
 * `onChange` and then open the form of that record, so the books are changed there and not here.
 */
import {router} from 'expo-router';
import {dayInWords, formatRub, inLine, kopecksToInput} from '#/domain';
import {UNDO_ASKED} from '#/ledger/crews/record-status';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {EarlierTelling} from '#/recognition/jobs/EarlierTelling';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted, Warning} from '#/ui/kit/Text';
import {usePendingDelete} from '#/ui/undo/usePendingDelete';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useCrewRefusal} from '#/widgets/crews/useCrewRefusal';
import {purchasesRoute} from '#/widgets/forms/ask-about-bought';
import type {Correction} from './corrected-purchase';
import {
  begunAt,
  boughtFirst,
  correctionOf,
  isCorrected,
  isExpenseLowered,
  isLeftToOwner,
  isOfWhole,
  returnedOn,
} from './corrected-purchase';
import {changesOf, correctedText} from './correction-texts';
import type {ReceiptLine} from './receipt-lines';
import type {ReturnedExpense} from './returned-expense';
import {returnedExpense} from './returned-expense';

type CorrectedLineProps = {
  line: ReceiptLine;
  /**
   * Undefined where the target is not the id of a listed card, as with "new" or "expense".
   */
  material: ListedMaterial | undefined;
  /** Of the document, or on which it was told. */
  day: string;
  onChange: (changed: Partial<ReceiptLine>) => void;
  onNew: () => void;
};

/** «Изоленты было не две, а пять», or what went back to the shop: it belongs where it was bought, and is no purchase. */
export function CorrectedLine({line, material, day, onChange, onNew}: CorrectedLineProps) {
  const db = useWorkspaceDb();
  // The unit of the chosen card goes before the line's own. Search, prefilled figures and the
  // title of the button share it, so they speak of the same amounts.
  const unit = material?.unit ?? line.unit;
  const deleting = usePendingDelete();
  // `deleting` is used by no query itself. It stands among the dependencies of three of them so
  // that they run again when a pending deletion changes.
  const [found] = useDbQuery(
    () => correctionOf(db, line, unit, day),
    [db, line, unit, day, deleting],
  );
  const [spent] = useDbQuery(() => returnedExpense(db, line, day), [db, line, day, deleting]);
  const [isLowered] = useDbQuery(() => isExpenseLowered(db, line), [db, line, deleting]);
  const [earlier] = useDbQuery(() => boughtFirst(db, line), [db, line]);
  const [names] = useDbQuery(() => objectNames(db), [db]);
  const [returned] = useDbQuery(() => returnedOn(db, line, day), [db, line, day]);
  const refusal = useCrewRefusal(found && {entity: 'purchases', id: found.purchase}, null);
  const [isAsked] = useDbQuery(() => isLeftToOwner(db, line), [db, line]);
  // The early returns stand below the last hook, so that the order of hooks is the same on each
  // drawing. Being left to the owner is told ahead of being corrected.
  if (isAsked) return <Muted>{UNDO_ASKED}</Muted>;
  if (isLowered) return <Muted>Исправлено.</Muted>;
  if (found && isCorrected(found)) {
    return <Muted>{correctedText(line, found, unit)}</Muted>;
  }
  const about = line.corrects?.isReturn ? 'Возврат уменьшает закупку' : 'Вы поправляете закупку';
  // Both texts are glued to `about` without a space, hence the colon or comma that they begin
  // with.
  const missing = isOfWhole(line)
    ? ': найдите её и исправьте. Если её ещё нет в учёте, сначала проведите её.'
    : ', но такой нет: выберите материал или сначала проведите ту закупку.';
  const wayToMove = ({to}: Correction) =>
    to
      ? ` Смените в ней объект на «${placeName(names, to)}» или отделите то, что куплено для него.`
      : '';
  const changes = found && changesOf(line, found, unit);
  const correct = (found: Correction) => {
    // `onChange` doesn't alter the `line` of this drawing, so the parameters of the form are taken
    // from `begun`, the same object that the line has just received.
    const begun = begunAt(found, line, unit);
    onChange(begun);
    const {qty, price, corrects} = begun;
    // Only a return sends its sum along, as text: a `paid` of null goes as "0".
    const returned = corrects?.isReturn ? String(line.paid ?? 0) : undefined;
    // An open purchase gets no figures, just its id. `toChange` is filled only where the crew
    // refuses the change and there is something to change.
    const figures = found.isOpen ? {} : {materialId: line.target, qty, price, returned};
    const toChange = refusal && changes ? `${material?.name ?? line.name} - ${changes}` : undefined;
    const params = {editId: found.purchase, ...figures, toChange};
    router.push({pathname: '/purchase/new', params});
  };
  const lower = ({op, left}: ReturnedExpense) => {
    onChange({corrects: {...line.corrects, expense: op.id}});
    // A rest of 0 sends no amount. With 50000 kopecks spent and 30000 left the button reads 500 →
    // 300 and the form gets the 300; with 0 left it only opens the expense, and `expenseText`
    // advises deleting it.
    const amount = left ? kopecksToInput(left) : undefined;
    router.push({pathname: '/cash/new', params: {editId: op.id, amount}});
  };
  return (
    <>
      {earlier ? (
        <EarlierTelling earlier={earlier} />
      ) : spent ? (
        <Muted>{expenseText(spent)}</Muted>
      ) : (
        <Muted>
          {found
            ? `${about}: ${inLine(dayInWords(found.day), placeName(names, found.place ?? null))}.${wayToMove(found)}`
            : `${about}${missing}`}
        </Muted>
      )}
      {returned && (
        <Warning
          text={`Похоже, этот возврат уже учтён: ${dayInWords(returned)} в закупке стало столько же меньше.`}
        />
      )}
      {refusal && <Muted>{`${refusal}.`}</Muted>}
      {found && (
        <Button
          title={refusal || !changes ? OPEN : `Исправить: ${changes}`}
          kind={returned ? 'secondary' : 'primary'}
          onPress={() => correct(found)}
        />
      )}
      {spent && (
        <Button
          title={
            spent.left
              ? `Исправить: ${formatRub(spent.op.amount)} → ${formatRub(spent.left)}`
              : 'Открыть расход'
          }
          onPress={() => lower(spent)}
        />
      )}
      {!found && isOfWhole(line) && (
        <Button title="Найти закупку" onPress={() => router.push(purchasesRoute())} />
      )}
      <Button
        title={refusal ? 'Оставить как есть' : 'Уже исправлено'}
        kind={returned ? 'primary' : 'secondary'}
        onPress={() => onChange({target: 'skip'})}
      />
      <Button title="Это новая покупка" kind="secondary" onPress={onNew} />
    </>
  );
}

function expenseText({op, left}: ReturnedExpense): string {
  const advice = left === 0 ? ' Вернули всю сумму - удалите его.' : '';
  return `Возврат уменьшает расход: ${dayInWords(op.op_date)} · ${op.note} · ${formatRub(op.amount)}.${advice}`;
}

const OPEN = 'Открыть закупку';
