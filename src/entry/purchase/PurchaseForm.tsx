/*
 * Enters a new purchase or edits a saved one, with the typed fields kept in the followed form and
 * the items, total and warnings derived from them. Saving is a chain of questions, each given the
 * next step as a callback. The sum comes first, then the expenses if the purchase is the user's
 * own. A new purchase then goes through `bookOnce`, an edited one through counts, prices, income
 * and following records. Both ways share one `write`, which books the purchase and then clears
 * photos that are no longer used.
 */
import {router} from 'expo-router';
import {useCallback, useMemo} from 'react';
import {askAboutPrices} from '#/assistant/audit/ask-about-prices';
import {seedDeps} from '#/db/app-db';
import {formatRub, parseQty} from '#/domain';
import {JobRecording} from '#/entry/jobs/JobRecording';
import {useBookingInPlaceOf} from '#/entry/jobs/unread-job';
import {atOnePrice} from '#/entry/receipt/paid-sum';
import {DeleteRecordButton} from '#/entry/record/DeleteRecordButton';
import {crewsRecord} from '#/entry/record/deletion';
import {RecordHead} from '#/entry/record/RecordHead';
import type {Following} from '#/ledger/buying/following-records';
import {isPaidByUser, mayGoToCrew} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {warehouseDoubt} from '#/ledger/buying/warehouse-doubt';
import {isBrigadeObject} from '#/ledger/crews/links';
import {parseTeamObjectKey} from '#/ledger/crews/object-key';
import type {CashOp} from '#/ledger/money/cash';
import {deleteCashOp} from '#/ledger/money/cash';
import {listObjects} from '#/ledger/objects/objects';
import {listMaterials} from '#/ledger/stock/materials';
import {customerToggleAllowed} from '#/ledger/stock/places';
import {teamObjectChoices} from '#/team/member/routing/targets';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {useNewObject} from '#/widgets/forms/created-object';
import {askAboutCount} from '#/widgets/forms/ask-about-count';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Locked} from '#/ui/kit/Locked';
import {Row} from '#/ui/kit/Row';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title, Warning} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {memberDraftRoute} from '#/widgets/crews/member-draft-route';
import {useCrewRefusal} from '#/widgets/crews/useCrewRefusal';
import {useMovableObjects} from '#/widgets/crews/useMovableObjects';
import type {Dated} from '#/widgets/forms/form-state';
import {requireStored} from '#/widgets/forms/form-state';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {PhotoStrip} from '#/widgets/photos/PhotoStrip';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';
import {useComingPhotos} from '#/widgets/photos/useComingPhotos';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import {askAboutExpenses} from './ask-about-expenses';
import {askAboutFollowing, askAboutSplit} from './ask-about-following';
import {askAboutIncome} from './ask-about-income';
import {askAboutSum} from './ask-about-sum';
import {useBookOnce} from './useBookOnce';
import {CashNote, CustomerSwitch} from './CustomerMaterial';
import {
  countedAsBefore,
  isGone,
  customerOff,
  lackingIn,
  purchaseInput,
  purchaseLines,
  purchaseTotal,
  withoutReturned,
} from './purchase-form';
import type {TypedPurchase} from './purchase-form';
import type {OpenedPurchase} from './purchase-record';
import {savePurchase} from './purchase-record';
import {PurchaseLines} from './PurchaseLines';
import {PurchaseSummary} from './PurchaseSummary';
import {SplitPurchase} from './SplitPurchase';
import {countDoubts} from './taken-receipt';

type PurchaseFormProps = {
  form: FollowedForm<Dated<OpenedPurchase>>;
  /** The failed job that goes once the purchase is saved. */
  jobId?: string;
  /** The expense that it was entered as. */
  spentId?: string;
  /** What he has said of it, to be typed in here. */
  words?: string;
  /** What an owner is to be asked for who has accepted the purchase. */
  toChange?: string;
};

export function PurchaseForm({form, jobId, spentId, words, toChange}: PurchaseFormProps) {
  const db = useWorkspaceDb();
  const {fields: entry, opened, enter} = form;
  // `edited` is null for a new purchase. `start` keeps what the form was opened with, which saving
  // needs for its photos and counts.
  const {edited, start} = opened;
  const coming = useComingPhotos();
  const [objects] = useDbQuery(() => listObjects(db), [db, opened], {still: true});
  // A saved purchase is offered no crew objects, so picking a place can't turn it into a member's
  // draft.
  const [crewObjects] = useDbQuery(
    () => (edited ? [] : teamObjectChoices(db, 'purchase')),
    [db, edited],
    {still: true},
  );
  const [materials] = useDbQuery(() => listMaterials(db), [db, opened], {still: true});
  const record = edited && crewsRecord('purchase', edited.purchase, edited.purchase.doc_date);
  // The refusal depends on the place now in the form, so picking another one can lock or unlock
  // the fields.
  const refusal = useCrewRefusal(record, entry.place);
  const isLocked = refusal !== null;
  const movable = useMovableObjects(objects, edited !== null, edited?.purchase.object_id);
  // When true, the place choice lists all objects instead of the movable ones, and the note about
  // moving is hidden.
  const isForAny = useMemo(() => edited !== null && mayGoToCrew(db, edited), [db, edited]);
  const {place, supplier, lines, photos} = entry;
  const date = dateState(entry.date, typed => enter({date: typed}));
  const {change: changeForm} = form;
  // Takes an edit function instead of finished lines, so the callback needn't depend on `lines`
  // and stays the same for as long as `changeForm` does.
  const changeLines = useCallback(
    (edit: (old: typeof lines) => typeof lines) =>
      void changeForm(old => ({...old, lines: edit(old.lines)})),
    [changeForm],
  );
  // An ordinary key, or null for the warehouse, just changes the place. A crew object's key leaves
  // this form for a member's draft.
  const pickPlace = (chosen: string | null) => {
    const crewObject = parseTeamObjectKey(chosen);
    if (!crewObject) return void enter({place: chosen});
    // The photos travel on in the route's params, so the form has to be told before the replace
    // takes this screen away.
    form.takeAlong('photos');
    router.replace(memberDraftRoute(crewObject, 'purchase', {photos}));
  };
  const makeObject = useNewObject(useCallback(made => enter({place: made}), [enter]));
  // The place and the failed job go on to the receipt screen. Each key is left out of the params
  // when it has no value.
  const recognise = () => {
    form.takeAlong('place');
    router.replace({
      pathname: '/receipt',
      params: {...(place && {objectId: place}), ...(jobId && {jobId})},
    });
  };

  const mayBeCustomers = useMemo(
    () => customerToggleAllowed(db, place, edited?.purchase.id),
    [db, place, edited],
  );
  // The switch itself isn't cleared when a place doesn't allow it. With it on, moving to such a
  // place gives false here, and moving back to an allowed one gives true again. Use this value for
  // the purchase, not `entry.fromCustomer`.
  const fromCustomer = mayBeCustomers && entry.fromCustomer;
  // A new purchase is taken as paid by the user; only a saved one can turn out to be the crew's.
  const buyer = useMemo(
    () => (edited && !isPaidByUser(db, edited.purchase) ? 'crew' : 'user'),
    [db, edited],
  );
  // Lines that were fully returned drop out of an edited purchase only; in a new one all lines
  // stay. The items and the lacking hint are built from `left`, while the total is counted from
  // `lines`.
  const left = edited ? withoutReturned(lines) : lines;
  // Materials that saving would take out of the purchase, named in the warning above the save
  // button.
  const gone = materials.filter(({id}) => isGone(id, lines, left));
  const items = purchaseLines(left, fromCustomer);
  const lacking = lackingIn(left, fromCustomer, materials);
  const total = purchaseTotal(lines, fromCustomer);
  const docDate = date.iso;
  // Asked only for a new purchase that isn't the customer's material. A line with no known
  // material adds nothing to `bought`.
  const doubt = useMemo(() => {
    const bought = materials.filter(({id}) => lines.some(line => line.material_id === id));
    if (fromCustomer || edited) return null;
    return warehouseDoubt(db, bought, place, docDate);
  }, [db, place, docDate, fromCustomer, edited, lines, materials]);

  const book = useBookingInPlaceOf(jobId);
  const bookOnce = useBookOnce(jobId, spentId);
  // The saver just runs what it is given, so each call brings its own write, and the split below
  // can use the same one.
  const save = useSave((write: () => void) => write());
  // Null until the items, the date and the total are all there, which also disables the save
  // button. The total is compared with null, so a sum of 0 doesn't block saving.
  const typed = items && docDate && total !== null ? {items, docDate, fromCustomer} : null;
  // The callback's `lines` hide the form's: they are the items as the sum question hands them
  // back, and they replace `typed.items` from here on.
  const saveEntry = () =>
    typed &&
    askAboutSum(db, opened, typed.items, materials, lines => {
      // An owner repays delivery with its purchase, and who else has paid it has no expense here.
      const isOwn = !fromCustomer && buyer === 'user' && !isBrigadeObject(db, place);
      // Customer's material, a crew's payment and a brigade object skip the expenses question and
      // are saved with no `expenses`.
      if (!isOwn) return saveLines({...typed, items: lines});
      askAboutExpenses(lines, {place, docDate: typed.docDate}, materials, (items, expenses) =>
        saveLines({...typed, items, expenses}),
      );
    });
  // `entry` gives the fields that no question changes, and `savable` the items, date and customer
  // flag as settled so far.
  const saveLines = (savable: TypedPurchase) => {
    const input = purchaseInput(entry, savable);
    // The defaults let a new purchase be written with `booked` alone; `following` and `told` come
    // only from the questions about an edited one.
    const write = (booked: PurchaseInput, following: readonly Following[] = [], told?: CashOp) =>
      save(() => {
        // The purchase and the removal of the cash operation share one `tx`, so they have to stay
        // in this callback together.
        book(tx => {
          savePurchase(tx, opened, booked, seedDeps, following);
          if (told) deleteCashOp(tx, told.id, seedDeps);
        });
        // Has to follow the booking, as only then do the books show which photos are in use. The
        // opening photos are checked too, since one removed in the form is no longer in `photos`.
        // If booking throws, this is skipped and the photos remain for another try.
        [...start.photos, ...photos].forEach(uri => deleteUnusedPhoto(db, uri));
      });
    if (!edited) return bookOnce(input, write);
    // The last two questions before the write. `told` is carried through the second one, so that
    // the cash operation goes in the same write as the purchase.
    const store = () =>
      askAboutIncome(db, edited.purchase, input, told =>
        askAboutFollowing(db, edited, input, following => write(input, following, told)),
      );
    // `typed` requires `items`, so the empty fallback can't be reached by saving and only
    // satisfies the type. The count uses the form's items, not those handed back by the sum
    // question.
    const counted = countedAsBefore(items ?? [], left, start.lines, materials);
    askAboutCount(countDoubts(db, {items: counted}, 'в закупке'), {
      text: 'Сохранить всё равно',
      // Nothing has been written yet at this point: going on leads to the prices question and then
      // to `store`.
      onPress: () => askAboutPrices(db, input, edited, store),
    });
  };

  // Offered for a saved purchase whose place isn't fixed, and only if `atOnePrice` leaves more
  // than one item, as a single one has nothing to be parted from.
  const split = edited && !movable.isFixed && atOnePrice(edited.items).length > 1 && (
    <SplitPurchase
      saved={edited}
      materials={materials}
      objects={movable.objects}
      onSplit={(itemIds, target) => {
        // The split works on the saved purchase and not on the fields, so `requireStored` has to
        // pass first; otherwise changes still being typed would be left out of it.
        if (!attempt(() => requireStored(form))) return;
        askAboutSplit(db, edited, itemIds, target, seedDeps, save);
      }}
    />
  );

  return (
    <Screen>
      {edited && <PurchaseSummary saved={edited} materials={materials} isLocked={isLocked} />}
      <RecordHead record={record} refusal={refusal} toChange={toChange} />
      {opened.doubt && (
        <WarnCard>
          <Body>{`${opened.doubt}. Проведите приход, только если его ещё нет в учёте.`}</Body>
        </WarnCard>
      )}
      <JobRecording jobId={jobId} />
      {words && (
        <Card>
          <Muted>Вы сказали</Muted>
          <Body>{words}</Body>
        </Card>
      )}
      {!edited && !isLocked && (
        <>
          <Button
            title="Распознать чек ассистентом"
            icon="camera"
            kind="secondary"
            onPress={recognise}
          />
          <Muted>Или заполните вручную и приложите фото документа.</Muted>
        </>
      )}
      <Locked when={isLocked}>
        <Card>
          <Field
            label="Поставщик"
            placeholder="Стройбаза на Лесной"
            value={supplier}
            onChangeText={typed => enter({supplier: typed})}
          />
          <DateField label="Дата документа" state={date} />
          <Warning text={(place === null && opened.placeNote) || doubt} />
          <PlaceChoice
            label={movable.isFixed ? 'Объект' : 'Куда: склад или объект'}
            none={movable.isFixed ? undefined : 'На склад'}
            objects={isForAny ? objects : movable.objects}
            crewObjects={crewObjects}
            value={place}
            onChange={pickPlace}
            onNewObject={edited ? undefined : makeObject}
          />
          {movable.note && !isForAny && !isLocked && <Muted>{movable.note}</Muted>}
          <CustomerSwitch
            allowed={mayBeCustomers}
            hint="Привёз заказчик для объекта (выберите его выше): спишется только на этот объект, в деньги и ДДС - нет."
            value={fromCustomer}
            onChange={isOn => {
              // Switching on leaves the lines alone and only hides their prices. Switching off
              // passes them through `customerOff`, because prices count again. That edit starts
              // from the form's old state and replaces `lines` only, so it keeps the flag entered
              // just before.
              enter({fromCustomer: isOn});
              if (!isOn) changeLines(old => customerOff(old, materials, edited?.purchase.llm_raw));
            }}
          />
        </Card>
        <PurchaseLines
          lines={lines}
          materials={materials}
          havePrices={!fromCustomer}
          onChange={changeLines}
        />
      </Locked>
      <Card>
        <Title>Фото чека или накладной</Title>
        <PhotoStrip
          uris={photos}
          coming={coming}
          onChange={uris => enter({photos: uris})}
          max={Math.max(1, start.photos.length)}
          hint="Фото документа сохранится в закупке - без распознавания."
          locked={isLocked}
        />
        {!isLocked && photos.length === 0 && !fromCustomer && (
          <Toggle
            label="Купил без чека"
            hint="Чек потерян или не дали - приход с пометкой «без чека» для своего учёта. В отчёт заказчику пометка не идёт."
            value={entry.noDocument}
            onChange={noDocument => enter({noDocument})}
          />
        )}
      </Card>
      <Card>
        <Row label="Итого по документу" value={total === null ? '-' : formatRub(total)} strong />
        {Boolean(opened.kept) && (
          <Muted>{`Магазин вернул на ${formatRub(opened.kept!)} меньше, чем это стоило: разница запишется расходом.`}</Muted>
        )}
        <CashNote paidBy={fromCustomer ? 'customer' : buyer} />
      </Card>
      <Warning
        text={
          gone.length > 0
            ? `Уйдёт из закупки: ${gone.map(({name}) => `«${name}»`).join(', ')}.`
            : edited !== null &&
              left.every(({qty}) => parseQty(qty) === 0) &&
              'Вернули всё? Удалите закупку.'
        }
      />
      {lacking && <Muted>{lacking}</Muted>}
      <SaveButton
        {...coming.hold({
          title: edited ? 'Сохранить изменения' : 'Провести приход',
          disabled: !typed,
        })}
        place={place}
        day={date.iso}
        refusal={refusal}
        onPress={saveEntry}
      />
      {record && !isLocked && <DeleteRecordButton {...record} />}
      {split}
    </Screen>
  );
}
