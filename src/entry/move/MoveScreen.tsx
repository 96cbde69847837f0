/*
 * Moves own material between the warehouse and objects, or changes such a move already recorded.
 * MoveScreen opens the entry and MoveForm keeps it; everything shown is worked out from that entry
 * and the books on each change. The source decides which materials are offered, how much there is
 * and where it can go. Only when readMove makes a complete input of it all can the move be saved,
 * after a question about any doubtful count. A null place means the warehouse, an undefined one
 * means that nothing is chosen.
 */
import {useMemo} from 'react';
import {seedDeps} from '#/db/app-db';
import {OBJECT_STATUSES, parseQty, qtyWithUnit} from '#/domain';
import {DeleteRecordButton} from '#/entry/record/DeleteRecordButton';
import {reserveOf} from '#/ledger/crews/reserve';
import {listObjects} from '#/ledger/objects/objects';
import {ownStock} from '#/ledger/stock/elsewhere';
import {listMaterials} from '#/ledger/stock/materials';
import type {MoveInput} from '#/ledger/stock/moves';
import {createMove, TOOL_STAYS, updateMove} from '#/ledger/stock/moves';
import {freeOwn, placesOf} from '#/ledger/stock/places';
import {recordNow} from '#/ledger/trash/versions';
import {packDoubts} from '#/recognition/pack-doubts';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Warning} from '#/ui/kit/Text';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {askAboutCount} from '#/widgets/forms/ask-about-count';
import {withDate} from '#/widgets/forms/form-state';
import type {Dated} from '#/widgets/forms/form-state';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {qtyLabel} from '#/widgets/materials/MaterialLine';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import {OwnWarehouseNote} from '#/widgets/materials/OwnWarehouseNote';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import {ownAtSource, readMove, targetsFrom} from './move-form';
import type {MoveParams, OpenedMove} from './open-move';
import {openMove} from './open-move';

export function MoveScreen(params: MoveParams) {
  const db = useWorkspaceDb();
  const {editId} = params;
  const form = useFollowedForm(today => {
    // The id from the route goes through recordNow first, and the move is opened under the id that
    // this returns. Without an id the form starts a new move.
    const record = editId && recordNow(db, 'move', editId);
    const opened = openMove(db, {...params, editId: record}, today);
    // A null from openMove is passed on as it is and ends in the empty screen below.
    return opened && withDate(opened);
  });
  return form ? (
    <MoveForm form={form} />
  ) : (
    <EmptyScreen title="Перемещение недоступно" hint="Запись уже удалена." />
  );
}

/**
 * Names the null place in both choices. As a destination it is offered only while the source has a
 * way to the warehouse.
 */
const WAREHOUSE = 'Общий склад';

function MoveForm({form}: {form: FollowedForm<Dated<OpenedMove>>}) {
  const db = useWorkspaceDb();
  const {fields: entry, opened, enter} = form;
  const {edited} = opened;
  // Read with finished objects too: one of them can be the source, or the place that an edited
  // move already has. The lists are narrowed further down.
  const [places] = useDbQuery(() => listObjects(db, OBJECT_STATUSES), [db, opened], {still: true});
  const [materials] = useDbQuery(() => listMaterials(db), [db, opened], {still: true});
  const {from, qty} = entry;
  // This `to` is not entry.to: it turns undefined when the way from the source is refused, while
  // the entry keeps the choice. Going back to a source that allows the way therefore brings the
  // destination back.
  const {objects, warehouse, to, refusal} = useMemo(
    () => targetsFrom(db, places, {from, to: entry.to}, opened),
    [db, places, from, entry.to, opened],
  );
  // Typing goes into the entry as text. Until it makes a date, iso is null and readMove gives no
  // move.
  const date = dateState(entry.date, typed => enter({date: typed}));

  const material = materials.find(({id}) => id === entry.material_id);
  // The cabinet or another phone may take from it meanwhile.
  const version = useTableVersion(['material_stock']);
  // For an edited move its own quantity is added back, but only while material and source are
  // still those of the record. With 3 left in the warehouse after a move of 5, the edit can take
  // 8.
  const available = useMemo(
    () =>
      material
        ? ownAtSource({material_id: material.id, from}, freeOwn(db, material.id, from), edited)
        : 0,
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the last says when to read again
    [db, material, from, edited, version],
  );
  // What was left on a finished object must find its way from there.
  const sources = useMemo(() => {
    // Without a chosen material nothing is known to lie anywhere, so only active objects are
    // offered as a source.
    const lying = material ? placesOf(db, material.id) : null;
    return places.filter(({id, status}) => status === 'active' || lying?.has(id));
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the last says when to read again
  }, [db, material, places, version]);
  // What lies there is offered first. A tool can be found, too, and the form says why it stays.
  const absent = useMemo(() => {
    // Follows the source: choosing another place changes which materials are held back.
    const lying = new Set(from === undefined ? [] : ownStock(db, from).map(({id}) => id));
    // Collects the ids that the picker gets as taken: whatever doesn't lie at the source, and
    // reusable materials even if they do.
    return new Set(
      materials.flatMap(({id, is_reusable}) => (lying.has(id) && !is_reusable ? [] : id)),
    );
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the last says when to read again
  }, [db, from, materials, version]);
  // Takes the checked destination instead of the one in the entry. With entry.to a refused way
  // would still make a complete move and the button would be enabled.
  const move = material ? readMove({...entry, to}, date.iso) : null;
  const save = useSave((input: MoveInput) => {
    // An edit writes to the record that was opened, whatever fields have changed, and doesn't add
    // a second move.
    if (edited) updateMove(db, edited.id, input, seedDeps);
    else createMove(db, input, seedDeps);
  });
  const saveCounted = (input: MoveInput) => {
    // Only a new move is compared with what is available; for an edited one the list is empty, so
    // there is nothing to doubt.
    const doubts = packDoubts(db, edited ? [] : [input], available);
    const texts = doubts.map(({text}) => text);
    askAboutCount(texts, {text: 'Переместить всё равно', onPress: () => save(input)});
  };
  // False or undefined for a tool or no material, which hides both the note and the button that
  // fills in everything. A quantity below zero is shown as 0, and the button then stays away, as
  // it looks at the unclamped number.
  const availableText =
    material && !material.is_reusable && qtyWithUnit(Math.max(0, available), material.unit);
  // What the crew holds at this source is told separately in the note and is not part of the
  // quantity that the button fills in.
  const held = material ? reserveOf(db, from, material.id).own : 0;
  return (
    <Screen>
      <Card>
        <MaterialPicker
          materials={materials}
          taken={absent}
          value={entry.material_id}
          onChange={id => enter({material_id: id})}
        />
        <PlaceChoice
          label="Откуда"
          none={WAREHOUSE}
          objects={sources}
          value={from}
          onChange={place => enter({from: place})}
        />
        <Warning text={material?.is_reusable && TOOL_STAYS} />
        {availableText && (
          <Muted>
            {`Там своего: ${availableText}${material && held > 0 ? `, ещё ${qtyWithUnit(held, material.unit)} у бригады` : ''}. Материал заказчика не перемещается - он своего объекта.`}
          </Muted>
        )}
        <PlaceChoice
          // Else the place that the form came with would be offered from any source.
          key={from}
          label="Куда"
          none={warehouse ? WAREHOUSE : undefined}
          objects={objects}
          value={to}
          onChange={place => enter({to: place})}
          except={from}
          empty={places.length > 0 ? 'отсюда некуда, выберите другое «Откуда»' : undefined}
        />
        {refusal && <Muted>{refusal}</Muted>}
        {from && !to && <OwnWarehouseNote />}
      </Card>
      <Card>
        <Field
          label={qtyLabel(material)}
          value={qty}
          onChangeText={typed => enter({qty: typed})}
          parse={parseQty}
          calc
        />
        {availableText && available > 0 && (
          <Button
            title={`Всё: ${availableText}`}
            kind="secondary"
            onPress={() => enter({qty: qtyToInput(available)})}
          />
        )}
        <DateField label="Дата" state={date} />
      </Card>
      <Muted>Деньги, средняя цена и маржа не меняются - только где лежит материал.</Muted>
      <SaveButton
        title={edited ? 'Сохранить' : 'Переместить'}
        place={to}
        day={date.iso}
        disabled={!move}
        onPress={() => move && saveCounted(move)}
      />
      {edited && (
        <DeleteRecordButton kind="move" id={edited.id} objectId={null} date={edited.move_date} />
      )}
    </Screen>
  );
}
