/*
 * Shows the screen for one record: either a write-off of a quantity from a place or a use of a
 * reusable material on an object, new or opened for editing. What is typed lives in the followed
 * form, and each render reads it anew into `use` or `writeoff`, of which at most one is set. While
 * both are null the save button stays disabled. The write-off also goes to `useStockAt`, which
 * returns the stock text and warnings and puts its questions before saving. `write` then books
 * whichever of the two was read, and the screen is left afterwards.
 */
import {useMemo} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {parseQty} from '#/domain';
import {ReturnedGoods} from '#/entry/purchase/ReturnedGoods';
import {DeleteRecordButton} from '#/entry/record/DeleteRecordButton';
import {RecordHead} from '#/entry/record/RecordHead';
import {listObjects} from '#/ledger/objects/objects';
import {listMaterials} from '#/ledger/stock/materials';
import {elsewhere, handedOver} from '#/ledger/stock/elsewhere';
import type {UseInput, UseResult} from '#/ledger/stock/reusable';
import {createUse, reusableState, updateUse, wearOut} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Locked} from '#/ui/kit/Locked';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useCrewRefusal} from '#/widgets/crews/useCrewRefusal';
import {useMovableObjects} from '#/widgets/crews/useMovableObjects';
import type {Dated} from '#/widgets/forms/form-state';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {qtyLabel} from '#/widgets/materials/MaterialLine';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import {StockWarnings} from '#/widgets/materials/StockWarnings';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import {CustomersRest} from './CustomersRest';
import type {OpenedWriteoff} from './open-writeoff';
import {useStockAt} from './useStockAt';
import type {ReusableMode} from './writeoff-form';
import {markedText, readUse, readWriteoff, reusableText} from './writeoff-form';

/**
 * Offered only while a new record names a reusable material; an edited record keeps the kind it
 * was stored with.
 */
const REUSABLE_MODES: {value: ReusableMode; label: string}[] = [
  {value: 'use', label: 'Использовал на объекте'},
  {value: 'wear', label: 'Списать по износу'},
];

const goBack = () => leave('/');

/**
 * Runs after the save, so the state read from the database here is the one that follows the new
 * use. The screen is left only when the button of the message is pressed.
 */
function tellMarked(db: Database, {material_id, object_id}: UseInput, marked: UseResult): void {
  const text = markedText(marked, reusableState(db, material_id), elsewhere(db, object_id));
  appAlert('Отмечено', text, [{text: 'Готово', onPress: goBack}]);
}

type SingleWriteoffProps = {
  form: FollowedForm<Dated<OpenedWriteoff>>;
  /** What an owner is to be asked for who has accepted the record. */
  toChange?: string;
};

export function SingleWriteoff({form, toChange}: SingleWriteoffProps) {
  const db = useWorkspaceDb();
  const {fields: entry, opened, enter} = form;
  const {edited} = opened;
  const [objects] = useDbQuery(() => listObjects(db), [db, opened], {still: true});
  const [materials] = useDbQuery(() => listMaterials(db), [db, opened], {still: true});
  const {material_id, place, qty, reusableMode} = entry;
  // It lies on owners' objects alone, and the user may look for it before he has chosen one.
  const [handed] = useDbQuery(() => handedOver(db), [db, opened], {still: true});
  // `place` has three states: undefined is not chosen yet, null is a correction of the stock, and
  // a string is an object. Materials lying on objects are offered in the first state alone, since
  // picking one may also settle the place.
  const further = edited || place !== null ? undefined : handed;
  const date = dateState(entry.date, typed => enter({date: typed}));

  // Null for a new record. A use is addressed as 'writeoffs' too, so the head and the refusal
  // treat both kinds alike.
  const record = edited && ({...edited, entity: 'writeoffs'} as const);
  const refusal = useCrewRefusal(record, place);
  const movable = useMovableObjects(objects, edited !== null, edited?.objectId);

  const material = materials.find(({id}) => id === material_id);
  // The material is undefined until one is chosen, or when its id is not in the list, so the
  // comparison with true keeps this a plain boolean.
  const choosesMode = !edited && material?.is_reusable === true;
  // Kept between renders so that typing in other fields does not read the ledger again. Null hides
  // both the choice of mode and the text about wear.
  const wear = useMemo(
    () => (choosesMode && material ? reusableState(db, material.id) : null),
    [db, choosesMode, material],
  );
  // The stored kind decides for an edited record. For a new one the mode alone is not enough: the
  // form starts with 'use', so an ordinary material such as cable would otherwise be read as a
  // use.
  const isUse = edited ? edited.kind === 'use' : choosesMode && reusableMode === 'use';
  // Stays null without an object, so a use cannot be saved with the place left at null; that is
  // also why the stock correction is not offered for it below.
  const use = isUse ? readUse(entry, date.iso) : null;
  const writeoff = isUse ? null : readWriteoff(entry, date.iso);

  // Takes the database as an argument because the same function serves the rehearsal before the
  // questions and the real save. Only a newly created use returns a result; the other branches
  // give null, which sends the user straight back.
  const write = (tx: Database): UseResult | null => {
    if (use && !edited) return createUse(tx, use, seedDeps);
    if (use && edited) updateUse(tx, edited.id, use, seedDeps);
    if (writeoff && edited) updateWriteoff(tx, edited.id, writeoff, seedDeps);
    // A write-off with `choosesMode` set means that the user chose wear, because the mode 'use'
    // would have left `writeoff` null. Both functions take the same input.
    if (writeoff && !edited) (choosesMode ? wearOut : createManualWriteoff)(tx, writeoff, seedDeps);
    return null;
  };
  // A result means a use has just been created: its message is shown, and leaving is left to the
  // button there. Calling `goBack` here as well would leave the screen from under the message.
  const save = useSave(
    () => write(db),
    marked => (marked && use ? tellMarked(db, use, marked) : goBack()),
  );
  // A use passes no lines. An edited record passes null for the day, which turns off the checks
  // meant for new write-offs, and passes what it took itself so that this is counted with the
  // stock.
  const stock = useStockAt(
    place,
    materials,
    writeoff ? [writeoff] : [],
    edited ? null : date.iso,
    opened.taken,
  );
  const available = material && stock.lineOf(material);
  const title = isUse ? 'Отметить использование' : 'Списать';
  return (
    <Screen>
      <RecordHead record={record} refusal={refusal} toChange={toChange} />
      <Locked when={refusal !== null}>
        {(material || edited?.kind !== 'use') && (
          <Card>
            {edited?.kind === 'use' ? (
              <Title>{material?.name}</Title>
            ) : (
              <MaterialPicker
                materials={materials}
                value={material_id}
                onChange={id => {
                  // A material picked from those on objects can bring its place along. Found on
                  // ['house'] it sets the place to 'house'; found on two objects it leaves the
                  // place undefined, so the user has to choose. A material that is not in
                  // `further` changes nothing but the material.
                  const at = further?.get(id);
                  enter({material_id: id, ...(at && {place: at.length > 1 ? undefined : at[0]})});
                }}
                objectId={place}
                further={further}
              />
            )}
            {available && <Muted>{available}</Muted>}
            {wear && (
              <>
                <Choice
                  options={REUSABLE_MODES}
                  value={reusableMode}
                  onChange={mode => enter({reusableMode: mode})}
                />
                <Muted>{reusableText(wear)}</Muted>
              </>
            )}
          </Card>
        )}
        <Card>
          {!isUse && (
            <Field
              label={qtyLabel(material)}
              value={qty}
              onChangeText={typed => enter({qty: typed})}
              parse={parseQty}
              calc
            />
          )}
          <DateField label="Дата" state={date} />
          <PlaceChoice
            label={movable.isFixed ? 'Объект' : 'Куда'}
            none={isUse || movable.isFixed ? undefined : 'Корректировка склада'}
            objects={movable.objects}
            value={place}
            onChange={chosen => enter({place: chosen})}
          />
          {movable.note && refusal === null && <Muted>{movable.note}</Muted>}
          {!isUse && place === null && (
            <>
              <Muted>
                Пересчитали? Недостачу спишите здесь. Если материала больше, чем в учёте, уменьшите
                списание в той выработке, на которую его ушло меньше.
              </Muted>
              <ReturnedGoods closes={!edited} materialId={material_id} />
            </>
          )}
          {place && material && <CustomersRest objectId={place} materialId={material.id} />}
        </Card>
      </Locked>
      <StockWarnings warnings={stock.warnings} place={place} />
      <SaveButton
        title={edited ? 'Сохранить изменения' : title}
        place={place}
        day={date.iso}
        refusal={refusal}
        disabled={!use && !writeoff}
        onPress={() => stock.askToSave(write, save)}
      />
      {edited && !refusal && <DeleteRecordButton {...edited} />}
    </Screen>
  );
}
