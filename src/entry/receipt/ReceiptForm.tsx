/*
 * Lets the user check and amend a recognised receipt before it is booked. The opened receipt is
 * read into a followed form. Edits go through `change`, which updates the fields and hands them to
 * `keep` where there is one. The lines on the cards, the sums and the doubts are worked out from
 * those fields on drawing. Saving stops at an open correction, and asks about the total and about
 * used materials before it passes the entry to `onSave`.
 */
import type {ReactNode} from 'react';
import {useCallback, useMemo, useRef} from 'react';
import type {Money} from '#/domain';
import {formatRub} from '#/domain';
import {CashNote, CustomerSwitch} from '#/entry/purchase/CustomerMaterial';
import {warehouseDoubt} from '#/ledger/buying/warehouse-doubt';
import {isBrigadeObject} from '#/ledger/crews/links';
import {listObjects} from '#/ledger/objects/objects';
import {customerToggleAllowed} from '#/ledger/stock/places';
import {placeDoubt} from '#/recognition/voice/bought-days';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import type {RowScroller} from '#/ui/kit/LongScreen';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Row} from '#/ui/kit/Row';
import {Muted, Title, Warning} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewObject} from '#/widgets/forms/created-object';
import {DraftNote} from '#/widgets/forms/DraftNote';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import {askAboutUsed} from './ask-about-used';
import {openCorrections, withChanged} from './corrected-purchase';
import type {OpenedReceipt} from './open-receipt';
import type {ReceiptEntry} from './post-receipt';
import {firstTrouble} from './post-receipt';
import {totalDoubts, unreadSum, withDelivery, withDiscount, withRestOfTotal} from './printed-total';
import type {ReadReceipt, ReceiptFields} from './read-receipt';
import {readReceipt} from './read-receipt';
import type {ReceiptLine} from './receipt-lines';
import {isCorrection, paidFor, repaidLines, takenLines} from './receipt-lines';
import {ReceiptLineCard} from './ReceiptLineCard';
import {ReceiptOrigin} from './ReceiptOrigin';

type ReceiptFormProps = {
  /** Taken once: give the form a `key` where a new result takes its place. */
  opened: OpenedReceipt;
  /** For which place he has told of it. */
  site?: string;
  /**
   * Gets the lines as the cards show them, with the worked out prices, and the place and date of
   * the head.
   */
  onSave: (entry: ReceiptEntry) => void;
  /** Keeps the corrections as they are made; false where it can't. The same function on each drawing. */
  keep?: (fields: ReceiptFields) => boolean;
  /** Throws those of an earlier visit away. */
  onStartOver?: () => void;
  /** The receipt is being read anew. */
  busy?: boolean;
  /** Stand above and below the button that books. */
  beforeSave?: ReactNode;
  afterSave: ReactNode;
};

export function ReceiptForm(props: ReceiptFormProps) {
  const db = useWorkspaceDb();
  // Nothing is drawn until the form has its fields. The hooks of `FilledReceipt` can therefore
  // count on them from the first drawing.
  const form = useFollowedForm(readReceipt(db, props.opened));
  return form && <FilledReceipt form={form} {...props} />;
}

function FilledReceipt({
  form,
  opened,
  site,
  onSave,
  keep,
  onStartOver,
  busy,
  beforeSave,
  afterSave,
}: ReceiptFormProps & {form: FollowedForm<ReadReceipt>}) {
  const db = useWorkspaceDb();
  const {result} = opened;
  // `form.opened` is what was read at the start, `form.fields` what the user has made of it since.
  const {materials, placeNote} = form.opened;
  const {supplier, place, lines: filled} = form.fields;
  const isRepaid = useMemo(() => isBrigadeObject(db, place), [db, place]);
  // A total of 0 counts as no total, just like a missing one.
  const printed = result.total || null;
  // `filled` is what is edited and kept, `lines` what is shown and booked. The second follows anew
  // from the place and the printed total, so edits must start from `old.lines`: built on `lines`,
  // they would store worked out prices as if typed.
  const lines = useMemo(
    () => withRestOfTotal(isRepaid ? repaidLines(filled) : filled, printed, materials),
    [isRepaid, filled, printed, materials],
  );
  const [objects] = useDbQuery(() => listObjects(db), [db, form.opened], {still: true});
  const {change: changeForm, kept} = form;
  const change = useCallback(
    (edit: (old: ReceiptFields) => ReceiptFields) => {
      // `changeForm` gives back the new fields at once, so `keep` doesn't get those of the last
      // drawing. `kept` is called only if `keep` has answered true; without `keep` the edits live
      // in the form alone.
      const fields = changeForm(edit);
      if (fields) attempt(() => void (keep?.(fields) && kept()));
    },
    [changeForm, kept, keep],
  );
  const changeHead = (changed: Partial<ReceiptFields>) => change(old => ({...old, ...changed}));
  const makeObject = useNewObject(
    useCallback(made => change(old => ({...old, place: made})), [change]),
  );
  // Takes the key of the line, so one function serves all cards. It doesn't depend on the fields,
  // so typing in one card gives the others no new function and they needn't be drawn again.
  const changeLine = useCallback(
    (key: number, changed: Partial<ReceiptLine>) =>
      change(old => ({
        ...old,
        lines: withChanged(db, old.lines, key, changed, materials, opened.day),
      })),
    [db, change, materials, opened.day],
  );
  const takeAsNew = useCallback(
    ({key, corrects}: ReceiptLine) =>
      change(old => ({
        ...old,
        // A receipt is a return as a whole.
        lines: old.lines.map(line =>
          line.key === key || (corrects?.isReturn && line.corrects?.isReturn)
            ? {...line, corrects: undefined}
            : line,
        ),
      })),
    [change],
  );
  // Holds the text as typed. While that gives no `iso` date, the button that books stays disabled.
  const date = dateState(form.fields.date, typed => changeHead({date: typed}));

  const mayBeCustomers = useMemo(() => customerToggleAllowed(db, place), [db, place]);
  // The stored switch survives a change of place but counts only where the place allows it. It
  // reads as off at another place and as on again after coming back.
  const fromCustomer = mayBeCustomers && form.fields.fromCustomer;
  const taken = takenLines(lines);
  const doubt = useMemo(() => {
    // Counted from `lines` and not from `taken`, which is made outside of a memo and would be no
    // steady dependency.
    const bought = takenLines(lines).map(({target, name}) => ({id: target, name}));
    if (fromCustomer) return null;
    return warehouseDoubt(db, bought, place, date.iso);
  }, [db, place, date.iso, fromCustomer, lines]);
  const named = useMemo(() => placeDoubt(db, site, place), [db, site, place]);
  // One expense among the taken lines makes this false; with no line taken it is true.
  const isMaterial = taken.every(({target}) => target !== 'expense');
  // Such a receipt shows no totals, may be finished with no line taken, and its button says so
  // instead of offering to book.
  const bringsNothing = isCorrection(lines);
  const sum = paidFor(taken, printed);
  // Tells which way out is offered: 30000 kopecks offer a delivery of 300 ₽, anything below zero
  // offers the discount, and 0 offers neither.
  const unread = unreadSum(lines, printed);
  const mayBeDiscount = unread < 0;
  const addDelivery = () => change(old => ({...old, lines: withDelivery(old.lines, unread)}));
  const delivery = {
    advice: 'Если не прочиталась доставка, добавьте её: она войдёт в расходы.',
    ways: [{text: `Добавить доставку ${formatRub(unread)}`, onPress: addDelivery}],
  };
  // `printed!` relies on `unreadSum` giving nothing below zero where there is no printed total,
  // since the discount is offered only then.
  const takeOff = () => change(old => ({...old, lines: withDiscount(old.lines, printed!)}));
  const discount = {
    advice: 'Если на чеке скидка, учтите её: все цены снизятся в равной доле.',
    ways: [{text: 'Учесть скидку', onPress: takeOff}],
  };
  const scroller = useRef<RowScroller>(null);
  const save = () => {
    // Corrections go first: the purchase they amend has to be put right in its own form, or the
    // line left out. Only the first open one is shown; the next press finds the next.
    const [correction] = openCorrections(db, lines, materials, opened.day);
    if (correction) {
      scroller.current?.show(String(correction.key));
      return appAlert(
        'Сначала исправьте закупку',
        `«${correction.name}» - это поправка, а не новая покупка. Если исправлять нечего, выберите «не брать».`,
      );
    }
    const entry = {supplier, docDate: date.iso, place, fromCustomer, lines};
    const trouble = firstTrouble(entry, opened.from);
    if (trouble) scroller.current?.show(String(trouble.key));
    // An entry with trouble, one paid by the customer and one that only corrects go on without
    // questions about the sum or used materials. For trouble the screen has scrolled to its line
    // by then.
    if (trouble || fromCustomer || bringsNothing) return onSave(entry);
    // The answer about used materials may bring other lines. They are put into the form so that
    // the cards agree with what is booked, and passed on directly because `entry` still holds the
    // old ones.
    const saveOnCards = (onCards: readonly ReceiptLine[]) => {
      if (onCards !== lines) changeHead({lines: onCards});
      onSave({...entry, lines: onCards});
    };
    // Follows the question about the sum: the used materials are asked about only after the user
    // chooses to book despite the doubts.
    const onPress = () => askAboutUsed(lines, materials, saveOnCards);
    const book = {text: 'Провести всё равно', onPress};
    const doubts = totalDoubts(lines, printed);
    // A second doubt always brings the button for mending. If there is just one and a discount may
    // explain it, that button is left out.
    const [, culprit] = doubts;
    askDespite('Проверьте сумму', doubts, book, {
      ...(mayBeDiscount ? discount : unread > 0 && delivery),
      mend: culprit || !mayBeDiscount ? 'Исправить' : undefined,
    });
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
          day={opened.day}
          isRepaid={isRepaid}
          onChange={changeLine}
          onNew={takeAsNew}
        />
      ))}
      foot={
        <>
          {!bringsNothing && (
            <Totals
              sum={sum}
              printed={printed}
              fromCustomer={fromCustomer}
              isMaterial={isMaterial}
            />
          )}
          {beforeSave}
          <SaveButton
            title={bringsNothing ? 'Готово' : 'Провести приход'}
            place={place}
            day={date.iso}
            photographed={opened.photographed}
            disabled={busy || (taken.length === 0 && !bringsNothing) || !date.iso}
            onPress={save}
          />
          {afterSave}
        </>
      }
    >
      <ReceiptOrigin opened={opened} />
      <Card>
        {opened.draft && <DraftNote savedAt={opened.draft.savedAt} onDrop={onStartOver} />}
        <Field
          label="Поставщик"
          value={supplier}
          onChangeText={typed => changeHead({supplier: typed})}
        />
        <DateField label="Дата документа" state={date} />
        <Warning text={(place === null && placeNote) || named || doubt} />
        {place === null && placeNote && !isMaterial && (
          <Muted>
            Расходы из чека останутся без объекта. Если их оплачивает заказчик, сначала верните
            объект в работу и выберите его здесь.
          </Muted>
        )}
        <PlaceChoice
          label="Куда: склад или объект"
          none="На склад"
          objects={objects}
          value={place}
          onChange={chosen => changeHead({place: chosen})}
          onNewObject={makeObject}
        />
        <CustomerSwitch
          allowed={mayBeCustomers}
          hint="Чек заказчика: давальческим для выбранного объекта, в деньги и ДДС не попадёт."
          value={fromCustomer}
          onChange={isOn => changeHead({fromCustomer: isOn})}
        />
      </Card>
      <Title>Позиции</Title>
      {lines.some(({paid, amount}) => paid === null && amount > 0) && (
        <Muted>Недостающие цены посчитаны из итога, их можно поправить.</Muted>
      )}
    </LongScreen>
  );
}

type TotalsProps = {
  /** Null for one that money can't hold. */
  sum: Money | null;
  /** The document's own total, where it has one. */
  printed: Money | null;
  fromCustomer: boolean;
  /** Petrol, tools and delivery are spent as other things. */
  isMaterial: boolean;
};

/**
 * A sum of null is shown as a dash and marks the printed total as differing, as any unequal sum
 * does. The note on cash is left out when the user pays and an expense is among the lines.
 */
function Totals({sum, printed, fromCustomer, isMaterial}: TotalsProps) {
  return (
    <Card>
      <Row label="Сумма позиций" value={sum === null ? '-' : formatRub(sum)} strong />
      {printed !== null && (
        <Row label="Итог по чеку" value={formatRub(printed)} danger={sum !== printed} />
      )}
      {(isMaterial || fromCustomer) && <CashNote paidBy={fromCustomer ? 'customer' : 'user'} />}
    </Card>
  );
}
