import type {ReactNode} from 'react';
import {useCallback, useMemo, useRef, useState} from 'react';
import type {Money} from '#/domain';
import {formatDate, formatRub} from '#/domain';
import {CashNote, CustomerSwitch} from '#/entry/purchase/CustomerMaterial';
import {listObjects} from '#/ledger/objects/objects';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {customerToggleAllowed} from '#/ledger/stock/places';
import {idNow} from '#/ledger/successors';
import {linesTotal} from '#/recognition/jobs/typed-lines';
import {DateField} from '#/ui/dates/DateField';
import {useRuDate} from '#/ui/dates/useRuDate';
import {renamed} from '#/ui/forms/follow';
import {isTyped} from '#/ui/forms/typed';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import type {RowScroller} from '#/ui/kit/LongScreen';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Row} from '#/ui/kit/Row';
import {IconText, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import type {OpenedReceipt} from './open-receipt';
import {openingPlace} from './open-receipt';
import type {ReceiptEntry} from './post-receipt';
import {firstTrouble} from './post-receipt';
import type {ReceiptLine} from './receipt-lines';
import {matchesTotal, receiptLines, takenLines, withLiveTargets} from './receipt-lines';
import {ReceiptLineCard} from './ReceiptLineCard';
import {ReceiptOrigin} from './ReceiptOrigin';

type ReceiptFormProps = {
  /** Taken once: give the form a `key` where a new result takes its place. */
  opened: OpenedReceipt;
  onSave: (entry: ReceiptEntry) => void;
  /** What is said when corrections would be lost. */
  loss: string;
  /** The receipt is being read anew. */
  busy?: boolean;
  /** Stand above and below the button that books. */
  beforeSave?: ReactNode;
  afterSave: ReactNode;
};

export function ReceiptForm({opened, onSave, loss, busy, beforeSave, afterSave}: ReceiptFormProps) {
  const db = useWorkspaceDb();
  const {result} = opened;
  const [objects] = useDbQuery(() => listObjects(db), [db]);
  const [materials] = useDbQuery(() => nameableMaterials(db), [db]);
  const {start, lines, changeLine} = useReceiptLines(opened, materials);
  const [supplier, setSupplier] = useState(result.supplier ?? '');
  const date = useRuDate(opened.day);
  const [opening] = useState(() => openingPlace(db, opened.objectId));
  const [place, setPlace] = useState(opening.place);
  const [isSwitchedOn, setIsSwitchedOn] = useState(false);

  const mayBeCustomers = useMemo(() => customerToggleAllowed(db, place), [db, place]);
  const fromCustomer = mayBeCustomers && isSwitchedOn;
  const taken = takenLines(lines);
  const isCorrected = isTyped(
    {
      lines: start,
      supplier: result.supplier,
      date: formatDate(opened.day),
      place: opening.place,
      isSwitchedOn: false,
    },
    {lines, supplier, date: date.text, place, isSwitchedOn},
  );
  // What is being read anew replaces the corrections in any case.
  useLossQuestion(isCorrected && !busy, {title: 'Уйти без прихода?', text: loss});
  const scroller = useRef<RowScroller>(null);
  const save = () => {
    const entry = {supplier, docDate: date.iso, place, fromCustomer, lines};
    const trouble = firstTrouble(entry, opened.from);
    if (trouble) scroller.current?.show(String(trouble.key));
    onSave(entry);
  };
  return (
    <LongScreen
      scroller={scroller}
      rows={lines.map(line => (
        <ReceiptLineCard
          key={line.key}
          line={line}
          materials={materials}
          isVoice={opened.from === 'voice'}
          onChange={changeLine}
        />
      ))}
      foot={
        <>
          <Totals
            sum={linesTotal(taken)}
            printed={result.total || null}
            matches={matchesTotal(taken, result.total ?? 0)}
            fromCustomer={fromCustomer}
          />
          {beforeSave}
          <SaveButton
            title="Провести приход"
            place={place}
            disabled={busy || taken.length === 0 || !date.iso}
            onPress={save}
          />
          {afterSave}
        </>
      }
    >
      <ReceiptOrigin opened={opened} />
      <Card>
        <Field label="Поставщик" value={supplier} onChangeText={setSupplier} />
        <DateField label="Дата документа" state={date} />
        {opening.note && place === null && (
          <IconText icon="triangle-alert" tone="warn">
            {opening.note}
          </IconText>
        )}
        <PlaceChoice
          label="Куда: склад или объект"
          none="На склад"
          objects={objects}
          value={place}
          onChange={setPlace}
        />
        <CustomerSwitch
          allowed={mayBeCustomers}
          hint="Чек заказчика: давальческим для выбранного объекта, в деньги и ДДС не попадёт."
          value={fromCustomer}
          onChange={setIsSwitchedOn}
        />
      </Card>
      <Title>Позиции</Title>
    </LongScreen>
  );
}

function useReceiptLines({result, from}: OpenedReceipt, materials: readonly ListedMaterial[]) {
  const db = useWorkspaceDb();
  // A material that was merged since is bought under the card that has its stock.
  const afterMerges = <T,>(named: T) => renamed(named, id => idNow(db, id));
  const [form, setForm] = useState(() => {
    const start = receiptLines(afterMerges(result.items), materials, from === 'package');
    return {start, lines: start};
  });
  const [matchedAmong, setMatchedAmong] = useState(materials);
  if (matchedAmong !== materials) {
    const follow = (lines: readonly ReceiptLine[]) =>
      withLiveTargets(afterMerges(lines), materials, matchedAmong);
    setMatchedAmong(materials);
    setForm({start: follow(form.start), lines: follow(form.lines)});
  }
  const changeLine = useCallback(
    (key: number, changed: Partial<ReceiptLine>) =>
      setForm(old => ({
        ...old,
        lines: old.lines.map(line => (line.key === key ? {...line, ...changed} : line)),
      })),
    [],
  );
  return {...form, changeLine};
}

type TotalsProps = {
  /** Null for one that money can't hold. */
  sum: Money | null;
  /** The document's own total, where it has one. */
  printed: Money | null;
  matches: boolean;
  fromCustomer: boolean;
};

function Totals({sum, printed, matches, fromCustomer}: TotalsProps) {
  return (
    <Card>
      <Row label="Сумма позиций" value={sum === null ? '-' : formatRub(sum)} strong />
      {printed !== null && (
        <Row label="Итог по чеку" value={formatRub(printed)} danger={!matches} />
      )}
      <CashNote fromCustomer={fromCustomer} />
    </Card>
  );
}
