/*
 * Enters a new money operation or corrects a stored one. The fields live in the form that is
 * passed in; the category, the choices on offer and the input to save are derived from them on
 * each render. Some categories replace the rest of the form with a panel that leads to another
 * screen. Otherwise readCash builds the input, and save sends it one of two ways: a correction
 * through askAboutPayment, a new operation through askDespite and then book.
 */
import {router} from 'expo-router';
import {useCallback, useMemo} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {CashCategory} from '#/domain';
import {asSaid, CASH_KINDS, formatPeriod, formatRub, parseRubles} from '#/domain';
import {ReturnedGoods} from '#/entry/purchase/ReturnedGoods';
import {DeleteRecordButton} from '#/entry/record/DeleteRecordButton';
import {worksWithCrews} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import {CASH_CATEGORY_LABEL, CASH_KIND_LABEL} from '#/ledger/labels';
import type {CashInput} from '#/ledger/money/cash';
import {BRIGADE_PAYMENT_BY_OWNER, updateCashOp} from '#/ledger/money/cash';
import {owedOnOther, unsettledObjects} from '#/ledger/money/unsettled';
import {listObjects} from '#/ledger/objects/objects';
import {newObjectTold} from '#/recognition/voice/other-object';
import {chargedExpenseWarning} from '#/reports/lines/expenses';
import {changePayment} from '#/reports/sending/price-for-all';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Warning} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewObject} from '#/widgets/forms/created-object';
import type {Dated} from '#/widgets/forms/form-state';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import {categoriesOf, categoryOn, readCash, turned} from './cash-form';
import {MaterialViaPurchase, PayoutViaReports} from './EnteredElsewhere';
import type {CashParams, OpenedCash} from './open-cash';
import {billsToPay} from './open-cash';
import {askAboutPayment, useBookCash} from './useBookCash';

const DIRECTIONS = CASH_KINDS.map(value => ({value, label: CASH_KIND_LABEL[value]}));

/** What another form enters, and this one only leads there. */
const ELSEWHERE = {
  material: MaterialViaPurchase,
  brigade_payout: PayoutViaReports,
} as Partial<Record<CashCategory, typeof MaterialViaPurchase>>;

/**
 * site and payer are the object and the customer as they came with the route. They are hints for
 * the warning and for a new object, and are never saved from here directly.
 */
type CashFormProps = Pick<CashParams, 'site' | 'payer'> & {
  form: FollowedForm<Dated<OpenedCash>>;
};

export function CashForm({form, site, payer}: CashFormProps) {
  const db = useWorkspaceDb();
  // entry is what the fields say now, opened is what the form began with. Comparing the two is how
  // the code below tells whether the place was changed.
  const {fields: entry, opened, enter} = form;
  const {edited, start} = opened;
  // opened is among the dependencies of both lists, so they are read again when the form is opened
  // on something else.
  const [objects] = useDbQuery(() => listObjects(db), [db, opened], {still: true});
  const [unsettled] = useDbQuery(() => unsettledObjects(db), [db, opened], {still: true});
  const {kind, amount, place, note} = entry;
  // Only a stored operation has bills to choose from; for a new one the list is empty and the
  // report choice stays hidden. The bills are read for the operation as stored, so the choice is
  // also hidden once another place is picked.
  const [bills] = useDbQuery(() => (edited ? billsToPay(db, edited) : []), [db, edited], {
    still: true,
  });
  const [warning] = useDbQuery(() => edited && chargedExpenseWarning(db, edited), [db, edited], {
    still: true,
  });
  const isOwners = useMemo(() => isBrigadeObject(db, place), [db, place]);
  // The category as it counts for this place, which can differ from the one chosen, because it
  // also depends on whose object it is. entry.category is left as it was, so the code below has to
  // use this value, and readCash gets it in place of the entered one.
  const category = categoryOn(entry.category, isOwners);
  // The callback keeps its identity as long as enter does, so useNewObject isn't handed a new
  // function on each render.
  const makeObject = useNewObject(useCallback(made => enter({place: made}), [enter]));
  const askForObject = () => {
    const {name, customer} = newObjectTold(site, payer);
    makeObject(undefined, name, customer);
  };
  // The date has no state of its own here: it is rebuilt from the form's field, and typing goes
  // back through enter. Its iso is null while the text is no full date.
  const date = dateState(entry.date, typed => enter({date: typed}));

  const [hasCrews] = useDbQuery(() => worksWithCrews(db), [db], {still: true});
  // The crew payout is added only for money going out and only when there are crews. The push
  // changes the array that categoriesOf returned, so that function has to give a new one on each
  // call; a shared one would grow with every render.
  const offered: CashCategory[] = categoriesOf(kind, isOwners);
  if (kind === 'out' && hasCrews) offered.push('brigade_payout');
  // A stored operation keeps the normal form for the category it already has, so an old material
  // expense can still be corrected. Changing a fuel expense to material does bring up the panel,
  // and so does picking material for a new operation.
  const Elsewhere = category && category !== edited?.category ? ELSEWHERE[category] : undefined;

  // Falsy as long as the fields don't make a complete operation. The save button is disabled then,
  // and its handler checks again before calling save.
  const input = readCash({...entry, category}, date.iso, start);
  const missing = category ? 'Выберите объект, за который заплатили.' : 'Выберите категорию.';
  // Two things are explained in words: no category, and a customer payment without an object. The
  // explanation appears only once an amount is typed, so an untouched form doesn't start with a
  // complaint.
  const isMissing = !category || (category === 'customer_payment' && !place);
  const book = useBookCash();
  // The write comes as an argument because it is put together only in save. The transaction keeps
  // the correction and whatever changePayment does around it together: both are stored or neither.
  const correct = useSave((write: (tx: Database) => void) => db.transaction(write));
  const save = (op: CashInput) => {
    // A correction returns early, so the question about debts on another object is asked for new
    // operations only. The update is wrapped twice, by changePayment and then by correct, and each
    // layer passes its tx inwards; using db inside would bypass that.
    if (edited) {
      const update = (tx: Database) => void updateCashOp(tx, edited.id, op, seedDeps);
      const write = (tx: Database) => changePayment(tx, edited.id, update, seedDeps);
      return askAboutPayment(db, op, edited, write, correct);
    }
    // When the object was named on the way here and the place is still the one the form opened
    // with, there is no doubt about it. Picking another place by hand brings the check back.
    const isNamed = Boolean(site) && op.object_id === start.place;
    const other = isNamed ? null : owedOnOther(db, op);
    // No debt elsewhere gives an empty list, and askDespite is called all the same. book is
    // reached only through proceed, so a new operation can't be stored around this step.
    const doubts = other
      ? [`На объекте «${other.name}» не оплачено ${formatRub(other.owed)}.`]
      : [];
    const proceed = {text: 'Сохранить всё равно', onPress: () => book(op)};
    const advice = 'Если деньги всё же за этот объект, сохраните как есть.';
    askDespite('Проверьте объект', doubts, proceed, {advice, mend: 'Исправить'});
  };
  // Direction and category stay visible above the panel for another screen, so the user can change
  // their mind. Amount, date, saving and deleting are hidden with the rest, and the panel gets the
  // amount and date typed so far. On leaving, kind, category and place are taken along, plus
  // whatever fields the panel names itself.
  return (
    <Screen>
      {warning && <Muted>{warning}</Muted>}
      <Card>
        <Choice
          label="Направление"
          options={DIRECTIONS}
          value={kind}
          onChange={next => form.change(old => turned(old, next, start))}
        />
        <Choice
          label="Категория"
          options={offered.map(value => ({value, label: CASH_CATEGORY_LABEL[value]}))}
          value={category}
          onChange={chosen => enter({category: chosen})}
        />
        {isOwners && <Muted>{`${BRIGADE_PAYMENT_BY_OWNER} - здесь её вносить не нужно.`}</Muted>}
        {kind === 'in' && category === 'other' && (
          <>
            {!isOwners && (
              <Muted>
                Заплатили за работу? Выберите «Оплата заказчика»: «Прочее» в маржу не входит.
              </Muted>
            )}
            <ReturnedGoods />
          </>
        )}
      </Card>
      {Elsewhere ? (
        <Elsewhere
          objectId={place}
          payout={{amount, date: date.iso}}
          spentId={edited?.id}
          onLeave={(...also) => form.takeAlong('kind', 'category', 'place', ...also)}
        />
      ) : (
        <>
          <Card>
            <Field
              label="Сумма, ₽"
              value={amount}
              onChangeText={typed => enter({amount: typed})}
              parse={parseRubles}
              calc
            />
            <DateField label="Дата" state={date} />
            <Warning text={!place && site && `Вы сказали «${asSaid(site)}». Проверьте объект.`} />
            <PlaceChoice
              label="Объект"
              none="Без объекта"
              objects={objects}
              further={unsettled}
              value={place}
              onChange={chosen => enter({place: chosen})}
            />
            {edited && category === 'customer_payment' && (
              <Muted>Нет нужного? Завершённый объект сначала верните в работу.</Muted>
            )}
            {!place && (site || category === 'customer_payment') && (
              <Button title="Новый объект" icon="plus" kind="secondary" onPress={askForObject} />
            )}
            {category === 'customer_payment' && place === start.place && bills.length > 0 && (
              <Choice
                label="За отчёт"
                options={[
                  {value: '', label: 'Не указан'},
                  ...bills.map(bill => ({value: bill.id, label: formatPeriod(bill)})),
                ]}
                value={entry.report ?? ''}
                onChange={chosen => enter({report: chosen || null})}
              />
            )}
            {isOwners && kind === 'out' && (
              <Muted>
                Расход останется только у вас. Что компенсирует заказчик, внесите закупкой.
              </Muted>
            )}
            <Field label="Комментарий" value={note} onChangeText={typed => enter({note: typed})} />
          </Card>
          <SaveButton
            title="Сохранить"
            place={place}
            day={date.iso}
            isPayment
            disabled={!input}
            refusal={isMissing && amount !== '' ? missing : null}
            onPress={() => input && save(input)}
          />
          {edited && (
            <DeleteRecordButton
              kind="cash"
              id={edited.id}
              // No report holds it: what was paid for a purchase is changed with that.
              objectId={null}
              date={edited.op_date}
            />
          )}
          {category === 'customer_payment' && place && (
            <Button
              title="Отчёты объекта ›"
              kind="secondary"
              onPress={() =>
                router.push({pathname: '/report/[objectId]', params: {objectId: place}})
              }
            />
          )}
        </>
      )}
    </Screen>
  );
}
