import {router} from 'expo-router';
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Money} from '#/domain';
import {dayInWords, formatRub, inLine, qtyWithUnit} from '#/domain';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Choice} from '#/ui/kit/Choice';
import {Muted, Title, Warning} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {usePendingDelete} from '#/ui/undo/usePendingDelete';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import type {ToldBefore} from './corrections';
import {
  canCorrect,
  correctDraft,
  formToCorrect,
  goesAlong,
  goesOn,
  isWholeRoom,
  mayBeObjectPrice,
  staysThere,
  toldBefore,
  toldOfTaken,
} from './corrections';
import type {Dictation, ToldLine} from './dictation';
import {beyondRecorded, correctedQty, isCorrected} from './dictation';
import type {ChangeLine} from './draft';
import {isWholeRecord} from './draft';

type CorrectionProps = {
  line: ToldLine;
  /** The work that he speaks of, or the material, which the books may not know. */
  card: {id: string; name: string; unit: string; price?: Money} | undefined;
  dictation: Dictation;
  onChange: ChangeLine<ToldLine>;
  /** For a work, whose material may go along. */
  onMaterial?: ChangeLine<ToldLine>;
};

/** «Вчера было не 22, а 12»: the figure belongs where the first one stands, and is no work or use of its own. */
export function CorrectionCard(props: CorrectionProps) {
  const {line, card, dictation, onChange, onMaterial} = props;
  const {key, corrects, spoken = null} = line;
  const {id, name, unit, price} = card ?? {id: '', name: line.said, unit: line.unit};
  const db = useWorkspaceDb();
  const {askOnChange, sheet} = useOldPriceQuestion(db);
  const [{known, clear, isOfObject}] = useDbQuery(() => {
    const told = toldBefore(db, dictation, line);
    return {...told, isOfObject: mayBeObjectPrice(db, dictation, line, told.known)};
  }, [db, dictation, line]);
  const [chosen, choose] = useState('');
  const isWhole = isWholeRecord(line);
  const isSumKnown = line.isTotal && known.some(one => one.hasFigure);
  const unitOf = ({work}: ToldBefore) => work?.unit ?? unit;
  const isPriceOpen = spoken !== null && isOfObject && price !== undefined;
  // The price is that of all work on the object only if he says so.
  const isPrice = isPriceOpen && (chosen === OBJECT_PRICE || known.length === 0);
  const told = isPrice ? undefined : (known.find(one => keyOf(one) === chosen) ?? clear);
  const doubt = unitDoubt(line.unit, unit, 'вы сказали', price ? 'в прайсе' : undefined);
  const said = qtyWithUnit(correctedQty(line), doubt ? line.unit : unit);
  const right = spoken === null ? said : formatRub(spoken);
  const [isOpenOnly] = useDbQuery(() => told !== undefined && !canCorrect(db, told), [db, told]);
  const [staying] = useDbQuery(
    () => (told && !isWhole && !isOpenOnly ? staysThere(db, told) : []),
    [db, told, isWhole, isOpenOnly],
  );
  const change = isPrice
    ? `${formatRub(price)} → ${right}`
    : told &&
      !isOpenOnly &&
      changeOf(told, unitOf(told), corrects?.wrong && [corrects.wrong.said, name]);
  // Its record may be one that is just being deleted.
  usePendingDelete();
  const isDone = isCorrected(db, line);
  // What only another object has is to be chosen here.
  const asNew = {
    ...{corrects: undefined, include: true},
    ...(!doubt && beyondRecorded(line)),
    ...(!card && {work_match: null}),
  };
  const setDone = () => onChange(key, {isRecorded: true});
  const openRecord = (told: ToldBefore, isAll?: boolean) => {
    const others = isAll && !('material_id' in line) ? goesAlong(db, dictation, told) : [];
    const {to, taken, params} = formToCorrect(db, line, told, seedDeps, isAll);
    const lines = goesOn(told, known, isWholeRoom(dictation, line)) ? [] : [...others, line];
    const leadTo = ({corrects}: ToldLine) => ({corrects: {...corrects, record: params.editId, to}});
    for (const one of lines) onChange(one.key, leadTo(one));
    for (const one of toldOfTaken(dictation, line, taken)) onMaterial?.(one.key, leadTo(one));
    router.push({pathname: told.by_hand ? '/writeoff/new' : '/output/new', params});
  };
  const correct = () => {
    if (isPrice) {
      setDone();
      askOnChange(dictation.object.id, () => setObjectWorkPrice(db, id, spoken, seedDeps));
    } else if (told?.waiting && !change) {
      router.push({pathname: '/confirm/voice/[id]', params: {id: told.id}});
    } else if (told?.waiting) {
      const taken = correctDraft(db, line, told, seedDeps);
      for (const one of toldOfTaken(dictation, line, taken)) {
        onMaterial?.(one.key, {isRecorded: true});
      }
      if (!goesOn(told, known, isWholeRoom(dictation, line))) setDone();
    } else if (told) {
      openRecord(told);
    }
  };
  return (
    <WarnCard when={!isDone}>
      <Title>{isWhole || !name ? 'Исправление записи' : name}</Title>
      {isDone ? (
        <Muted>Исправлено.</Muted>
      ) : (
        <>
          <Warning text={doubt} />
          {isSumKnown && (
            <Muted>{`За все дни записано ${qtyWithUnit(corrects?.was ?? 0, unit)}, вы сказали всего ${said}.`}</Muted>
          )}
          {known.length > 0 ? (
            <Choice
              label="Что вы поправляете?"
              options={[
                ...known.map(one => ({
                  value: keyOf(one),
                  label: placeOf(one, dictation, isWhole ? null : unitOf(one), spoken !== null),
                })),
                ...(isPriceOpen
                  ? [{value: OBJECT_PRICE, label: `Цена на объекте · ${formatRub(price)}`}]
                  : []),
              ]}
              value={isPrice ? OBJECT_PRICE : told && keyOf(told)}
              onChange={choose}
            />
          ) : isPrice ? (
            <Muted>Вы поправляете цену на этом объекте.</Muted>
          ) : (
            <Muted>{`Вы поправляете записанное, но за последние дни этого нет: оно уже исправлено, ещё не разобрано или названо иначе.${isWhole ? '' : ` Исправьте его там: ${right}.`}`}</Muted>
          )}
          {(change || told) && (
            <Button
              title={change ? `Исправить: ${change}` : 'Открыть запись'}
              onPress={() => void attempt(correct)}
            />
          )}
          {told && staying.length > 0 && (
            <Button
              title={`Вместе с остальным: ${staying.map(one => `${one.name} ${qtyWithUnit(one.qty, one.unit)}`).join(', ')}`}
              kind="secondary"
              onPress={() => void attempt(() => openRecord(told, true))}
            />
          )}
          <Button title="Уже исправлено" kind="secondary" onPress={setDone} />
          {!isWhole && (
            <Button
              title={'material_id' in line ? 'Это новый расход' : 'Это новая работа'}
              kind="secondary"
              onPress={() => onChange(key, asNew)}
            />
          )}
        </>
      )}
      {sheet}
    </WarnCard>
  );
}

const OBJECT_PRICE = 'object';

const keyOf = ({id, line}: ToldBefore) => [id, line].join(' ');

function placeOf(
  told: ToldBefore,
  {object}: Dictation,
  unit: string | null,
  isPriced: boolean,
): string {
  const {waiting, day, room, work, qty, price} = told;
  const place = told.object_id === object.id ? null : told.object;
  return inLine(
    waiting && 'черновик',
    dayInWords(day),
    place,
    room,
    work?.name,
    unit !== null && qtyWithUnit(qty, unit),
    isPriced && price && formatRub(price),
  );
}

/** Empty where the record has it all. */
function changeOf(
  {qty, price, room, day, object, is}: ToldBefore,
  unit: string,
  works?: readonly string[],
): string {
  const figures = [qty, is.qty].map(one => qtyWithUnit(one, unit));
  const rooms = [room || 'без зоны', is.room];
  const days = [day, is.day].map(dayInWords);
  const changes = [
    works,
    qty !== is.qty && figures,
    price !== is.price && [price ?? 0, is.price ?? 0].map(formatRub),
    is.object !== object && [object, is.object],
    is.room !== room && rooms,
    is.day !== day && days,
  ];
  return changes.flatMap(change => (change ? change.join(' → ') : [])).join(', ');
}
