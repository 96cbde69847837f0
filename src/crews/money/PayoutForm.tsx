/*
 * Holds two forms: one books a new payout, the other edits a payment already made. A new payout is
 * planned as lines from its amount and advance object, and each line can be overridden by hand.
 * What is typed is kept apart from the defaults, so an untouched field falls back to them. Before
 * booking, the payout is compared with fresh figures, which may raise a question. Editing follows
 * the stored payment instead: a new sum is spread over its parts, or its single part moves to
 * another object or basis.
 */
import {useMemo, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {formatDate, formatRub, kopecksToInput, parseRubles} from '#/domain';
import {PAYOUT_TEXT_MAX} from '#/server/formats/team/payouts';
import type {PayoutValues} from '#/team/owner/payouts/payout-rows';
import {editPayment, spreadAnew} from '#/team/owner/payouts/payments';
import {askAboutDay} from '#/ui/dates/ask-about-day';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {appAlert} from '#/ui/dialogs/app-alert';
import {isTyped} from '#/ui/forms/typed';
import {useBusy} from '#/ui/hooks/useBusy';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useBookDay} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {partText} from './desk-texts';
import {crewName} from './people';
import type {OpenedPayout} from './payout-edit';
import {payoutValues, readPayout} from './payout-edit';
import type {Overrides} from './payout-plan';
import {
  basisOn,
  basisOptions,
  bookPayout,
  linesPaid,
  lineKey,
  lineLabel,
  objectOptions,
  payoutQuestion,
  planOf,
  startAdvanceObject,
  startAmount,
  withOverrides,
} from './payout-plan';
import type {PayoutChoices, PayoutTarget} from './payout-target';

interface FormProps {
  db: Database;
  onDone: () => void;
  onCancel: () => void;
}

/**
 * The sums are kept as the text that was typed, those of `overrides` under the key of their line.
 */
interface Typed {
  amount: string;
  date: string;
  advanceObject: string | null;
  overrides: Overrides;
  note: string;
}

type NewFormProps = FormProps & {
  target: PayoutTarget;
  /** Asks what the cabinet and other phones have paid by now. */
  present: () => Promise<PayoutTarget>;
  /** What was told or typed of it before. */
  begun: {amount?: string; date?: string};
};

/** A new payout, spread over the crew's unpaid reports. */
export function PayoutForm({db, target, present, begun, onDone, onCancel}: NewFormProps) {
  const {objects, preset, debt, unbilled} = target;
  const today = formatDate(useBookDay());
  // The owner may have the sum in his hand already: it stays as the form opened, and so does what an advance is for.
  const [opened] = useState(() => startAmount(target));
  const [openedObject] = useState(() => startAdvanceObject(target));
  // An absent or empty value adds no key at all, which lets the defaults below apply to it.
  const [typed, setTyped] = useState<Partial<Typed>>({
    ...(begun.amount && {amount: begun.amount}),
    ...(begun.date && {date: formatDate(begun.date)}),
  });
  // A default replaces only undefined. An amount that was cleared is an empty string and stays
  // empty, instead of jumping back to the opening sum.
  const {amount = opened, overrides = {}, note = ''} = typed;
  // An object known at opening holds. If there was none, the field follows the target as it
  // changes, until the owner chooses.
  const {advanceObject = openedObject ?? startAdvanceObject(target)} = typed;
  // A payout that was begun stays one of that day.
  const change = (changes: Partial<Typed>) => setTyped(old => ({date: today, ...old, ...changes}));
  // With nothing typed there is no `typed.date`, and the field follows the book day; the first
  // edit of any field fixes it.
  const date = dateState(typed.date ?? today, text => change({date: text}));
  const [busy, run] = useBusy();
  // Compared with the values the form opened with, so a preset sum alone doesn't count as typed.
  const isBegun = isTyped(
    {amount: opened, date: today},
    {amount, overrides, note, date: date.text},
  );
  useLossQuestion(isBegun && !busy);
  // Overrides are laid over the plan afterwards, so typing in a line or in the note doesn't plan
  // again.
  const plan = useMemo(
    () => planOf(db, target, amount, advanceObject),
    [db, target, amount, advanceObject],
  );
  // This total belongs to the lines after the overrides. It, not the amount field, is asked about
  // and booked.
  const {lines, total, isPayable} = withOverrides(plan.lines, overrides);

  // A second press can come before the question is drawn, or before the form has gone.
  const isHandled = useRef(false);
  // `known` carries the owner's answer into the booking: `again` when he goes on although `before`
  // was found, `instead` with the id of the expense to replace.
  const queue = useSave(
    (pay_date: string, paid: Money, known: {again?: boolean; instead?: string} = {}) => {
      // The lines on the form fit only the form's own total. If that is 500 and he picks an answer
      // of 300, the 300 is spread anew by `linesPaid`.
      const spread = paid === total ? lines : linesPaid(db, target, paid, advanceObject);
      bookPayout(db, target, spread, {pay_date, note}, known, seedDeps);
    },
    () => {
      // Not released again: after the booking, further presses do nothing while the form goes.
      isHandled.current = true;
      onDone();
    },
  );
  async function pay(): Promise<void> {
    const day = date.iso;
    if (!day || !total || isHandled.current) return;
    // The question is built on the target as it is after the wait, not on the one drawn. When
    // there is nothing to ask, the payout is booked at once.
    const question = payoutQuestion(db, await present(), day, total);
    if (!question) return queue(day, total);
    // Locked while the dialog stands. Each answer, cancelling included, unlocks it before acting;
    // otherwise the form would ignore presses after a cancelled question.
    isHandled.current = true;
    const {title, text, yes, before, same} = question;
    const answered = (go?: () => void) => () => {
      isHandled.current = false;
      go?.();
    };
    // Without an expense to replace, this answer books nothing and only closes the form.
    const replace = (paid: Money) =>
      before?.expense ? queue(day, paid, {instead: before.expense.id}) : onDone();
    const book = () => queue(day, total, {again: before !== undefined});
    appAlert(title, text, [
      ...same.map(({text, amount}) => ({text, onPress: answered(() => replace(amount))})),
      {text: yes, style: before ? 'destructive' : 'default', onPress: answered(book)},
      {text: 'Отмена', style: 'cancel', onPress: answered()},
    ]);
  }

  // A new amount or advance object drops the overrides, since they were typed for the lines of the
  // former plan. The choice of object is left out when the payout is preset to one report or when
  // there is just one object.
  return (
    <Card>
      <Title>{`Выплата · ${crewName(target)}`}</Title>
      <Muted>{`Долг: ${formatRub(debt)}. Сначала гасится самый ранний принятый отчёт, ${unbilled.length > 0 ? 'потом работа без отчёта, ' : ''}остаток - аванс.`}</Muted>
      <Field
        label="Сумма, ₽"
        parse={parseRubles}
        value={amount}
        onChangeText={text => change({amount: text, overrides: {}})}
      />
      <DateField label="Дата выплаты" state={date} />
      {!preset && objects.length > 1 && (
        <Choice
          label="Аванс - на объект"
          options={objectOptions(objects)}
          value={advanceObject}
          onChange={id => change({advanceObject: id, overrides: {}})}
        />
      )}
      {plan.error !== null && <Body danger>{plan.error}</Body>}
      {plan.lines.map(line => (
        <Field
          key={lineKey(line)}
          label={lineLabel(target, line)}
          parse={parseRubles}
          value={overrides[lineKey(line)] ?? kopecksToInput(line.amount)}
          onChangeText={text => change({overrides: {...overrides, [lineKey(line)]: text}})}
        />
      ))}
      {total !== null && (lines.length > 1 || Object.keys(overrides).length > 0) && (
        <Muted>{`Итого: ${formatRub(total)}`}</Muted>
      )}
      <NoteField value={note} onChangeText={text => change({note: text})} />
      <ButtonRow>
        <Button
          title="Выплатить"
          disabled={busy || !date.iso || !isPayable}
          onPress={() => askAboutDay(date.iso, () => run(pay), 'payment')}
        />
        <Button title="Отмена" kind="secondary" disabled={busy} onPress={onCancel} />
      </ButtonRow>
    </Card>
  );
}

type EditFormProps = FormProps & PayoutChoices;

/** Of a whole payment: spread over several reports, it keeps to them. */
export function PayoutEditForm({id, ...props}: EditFormProps & {id: string}) {
  const {db, onCancel} = props;
  // A payment that can no longer be read leaves no form, and only a notice with a closing button
  // is drawn.
  const form = useFollowedForm(readPayout(db, id), undefined, id);
  // The fields live in a component of their own, so its hooks run only when there is a form to
  // work on.
  if (form) return <PayoutEdit id={id} form={form} {...props} />;
  return (
    <Card>
      <Body>Эта выплата уже отменена.</Body>
      <Button title="Закрыть" kind="secondary" onPress={onCancel} />
    </Card>
  );
}

function PayoutEdit({
  id,
  form,
  db,
  objects,
  reports,
  onDone,
  onCancel,
}: EditFormProps & {id: string; form: FollowedForm<OpenedPayout>}) {
  const {fields, opened, enter} = form;
  const {parts} = opened;
  // The title takes the crew from the first part, so the parts of a payment are expected to be of
  // one crew.
  const [first] = parts;
  const isSpread = parts.length > 1;
  const {amount, note, object_id, basis} = fields;
  const options = objectOptions(objects, first.object_id);
  // Empty while the fields don't make a valid payment; that disables saving and hides the preview
  // of the spread.
  const values = payoutValues(fields);
  const names = new Map(objects.map(object => [object.id, object.name]));
  const save = useSave((edit: PayoutValues) => editPayment(db, id, edit, seedDeps), onDone);
  // A spread payment shows how the new sum would fall on its parts, without those that would get
  // 0, and offers no choice of object or basis. A single part has both, and a new object passes
  // the basis through `basisOn`, as the bases on offer depend on the object.
  return (
    <Card>
      <Title>{`Изменить выплату · ${crewName(first)}`}</Title>
      <Field
        label="Сумма, ₽"
        parse={parseRubles}
        value={amount}
        onChangeText={typed => enter({amount: typed})}
      />
      {isSpread &&
        values &&
        spreadAnew(parts, values.amount)
          .filter(part => part.amount > 0)
          .map(part => <Muted key={part.id}>{partText(part, names)}</Muted>)}
      <DateField
        label="Дата выплаты"
        state={dateState(fields.date, typed => enter({date: typed}))}
      />
      {!isSpread && options.length > 1 && (
        <Choice
          label="Объект"
          options={options}
          value={object_id}
          onChange={id => enter({object_id: id, basis: basisOn(reports, id, basis)})}
        />
      )}
      {!isSpread && (
        <Choice
          label="Основание"
          options={basisOptions(reports, object_id)}
          value={basis}
          onChange={chosen => enter({basis: chosen})}
        />
      )}
      <NoteField value={note} onChangeText={typed => enter({note: typed})} />
      <ButtonRow>
        <Button
          title="Сохранить"
          disabled={!values}
          onPress={() => values && askAboutDay(values.pay_date, () => save(values), 'payment')}
        />
        <Button title="Отмена" kind="secondary" onPress={onCancel} />
      </ButtonRow>
    </Card>
  );
}

/**
 * Shared by both forms, so the label and the length limit can't differ between them.
 */
function NoteField(input: {value: string; onChangeText: (text: string) => void}) {
  return <Field label="Заметка (её увидит бригада)" maxLength={PAYOUT_TEXT_MAX} {...input} />;
}
