/*
 * Draws the form with which the owner hands material to one crew, and turns it into a hand-over of
 * a single line through the model. The object, source and part choices start as null, and until
 * the user picks one, a default worked out from the crew and the database stands in. These values
 * build on each other: the object gives the likely source, the source decides whether a part can
 * be chosen at all. The limit, the offer to move stock and the final line are computed from these
 * derived values, not from the raw choices.
 */
import {router} from 'expo-router';
import {useMemo, useState} from 'react';
import {formatQty, parseQty} from '#/domain';
import {moveFromOther, onOtherObject} from '#/ledger/stock/elsewhere';
import {getMaterialOrThrow, listMaterials} from '#/ledger/stock/materials';
import {packDoubts} from '#/recognition/pack-doubts';
import type {CrewRow} from '#/team/crews/crew-rows';
import {lackingToGive, likelySource, TOOL_STAYS, transferable} from '#/team/owner/handovers/gives';
import type {GiveLine} from '#/team/owner/handovers/handover-rows';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Title, Warning} from '#/ui/kit/Text';
import {askAboutCount} from '#/widgets/forms/ask-about-count';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import {OwnWarehouseNote} from '#/widgets/materials/OwnWarehouseNote';
import {moveRoute} from '#/widgets/materials/StockTiles';
import type {CrewMaterial} from './useCrewMaterial';

/**
 * 'object' becomes the id of the crew's object in source_object_id, while 'warehouse' becomes null
 * there.
 */
const SOURCES = [
  {value: 'warehouse', label: 'Со склада'},
  {value: 'object', label: 'С этого объекта'},
] as const;

/**
 * Offered only when giving from the object; from the warehouse the part is fixed as 'own'.
 */
const PARTS = [
  {value: 'own', label: 'Свой'},
  {value: 'customer', label: 'Заказчика (давальческий)'},
] as const;

export function GiveCard({crew, model}: {crew: CrewRow; model: CrewMaterial}) {
  const {w, busy, objectName} = model.team;
  const [chosenObject, setObject] = useState<string | null>(null);
  const [chosenFrom, setFrom] = useState<'warehouse' | 'object' | null>(null);
  const [chosenPart, setPart] = useState<GiveLine['part'] | null>(null);
  const [material, setMaterial] = useState<string | null>(null);
  const [fetched, setFetched] = useState<string | null>(null);
  const [qty, setQty] = useState('');
  useLossQuestion(qty.trim() !== '');

  // A chosen object counts only while the crew still has it; otherwise the first one is used. For
  // a crew without objects this is undefined, and the queries and give stop on that.
  const object = crew.objects.find(id => id === chosenObject) ?? crew.objects[0];
  const [likely] = useDbQuery(
    () => (material && object ? likelySource(w.db, material, object) : null),
    [w.db, material, object],
    {still: true},
  );
  // A material the user has just gone to move here counts as being on the object too. The match is
  // by id, so picking another material ends the effect.
  const isOnObject = likely?.source || (material && material === fetched);
  const from = chosenFrom ?? (isOnObject ? 'object' : 'warehouse');
  // Null means the warehouse. The part is worked out after this, because without a source object
  // it is 'own' whatever was chosen or guessed before.
  const source = from === 'object' ? (object ?? null) : null;
  const part = source ? (chosenPart ?? likely?.part ?? 'own') : 'own';
  const [materials] = useDbQuery(() => listMaterials(w.db), [w.db], {still: true});
  // They can be found, and the form says why they stay.
  const tools = useMemo(
    () => new Set(materials.flatMap(({id, is_reusable}) => (is_reusable ? id : []))),
    [materials],
  );
  // A tool stays selectable: choosing one shows the warning in place of the limit.
  const isTool = material !== null && tools.has(material);
  const [limit] = useDbQuery(
    () => (material && object ? transferable(w.db, material, object, source, part) : 0),
    [w.db, material, object, source, part],
  );

  const needed = parseQty(qty) ?? 0;
  // Looks for stock to move only when the part is 'own'. A null from lackingToGive means no move
  // is looked up, so the 0 put in its place never reaches moveFromOther.
  const [onOther] = useDbQuery(() => {
    if (!material || !object || part !== 'own') return null;
    const lacking = lackingToGive(w.db, material, object, needed);
    const asked = {materialId: material, to: object, lacking: lacking ?? 0};
    const move = lacking === null ? null : moveFromOther(w.db, asked);
    return move && {move, text: onOtherObject(w.db, object, getMaterialOrThrow(w.db, material))};
  }, [w.db, material, object, part, needed]);

  function give() {
    if (!object || !material) return;
    const line = {material_id: material, qty: parseQty(qty) ?? 0, part};
    const given = {brigade: crew.label, object_id: object, source_object_id: source, lines: [line]};
    // Wrapped as a callback, so that the model is called from askAboutCount, which gets the doubts
    // about this line first.
    const onPress = () =>
      model.give(given, () => {
        // Runs only after the hand-over has been created, so a failure leaves the material and
        // quantity in the form. The object, source and part stay as chosen for the next one.
        setQty('');
        setMaterial(null);
      });
    const doubts = packDoubts(w.db, [line], limit);
    const texts = doubts.map(({text}) => text);
    askAboutCount(texts, {text: 'Передать всё равно', onPress});
  }

  return (
    <Card>
      <Title>Передать бригаде</Title>
      {crew.objects.length > 1 ? (
        <Choice
          label="Объект бригады"
          options={crew.objects.map(id => ({value: id, label: objectName(id)}))}
          value={object}
          onChange={setObject}
        />
      ) : (
        <Body>{object ? objectName(object) : 'Нет объектов бригады'}</Body>
      )}
      <Choice label="Откуда" options={SOURCES} value={from} onChange={setFrom} />
      {from === 'object' && (
        <Choice label="Чей материал" options={PARTS} value={part} onChange={setPart} />
      )}
      <MaterialPicker materials={materials} taken={tools} value={material} onChange={setMaterial} />
      <Warning text={isTool && TOOL_STAYS} />
      {material && !isTool && <Muted>{`Можно передать: ${formatQty(limit)}`}</Muted>}
      {material && !source && <OwnWarehouseNote />}
      <Field label="Количество" value={qty} onChangeText={setQty} parse={parseQty} />
      {onOther && (
        <>
          <Muted>{onOther.text}</Muted>
          <Button
            title="Переместить сюда"
            kind="secondary"
            onPress={() => {
              // Dropping the explicit source lets the default be worked out again. With fetched
              // set to this material it comes out as 'object', so on coming back the form gives
              // from the place the stock was to be moved to.
              setFrom(null);
              setFetched(material);
              router.push(moveRoute(onOther.move));
            }}
          />
        </>
      )}
      <Button
        title={model.pressed === 'give' ? 'Передаём...' : 'Передать'}
        disabled={busy}
        onPress={give}
      />
      <Muted>Бригада подтвердит «Получил». Пока не получили - передачу можно отменить.</Muted>
    </Card>
  );
}
