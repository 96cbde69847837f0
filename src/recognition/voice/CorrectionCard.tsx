/*
 * Matches a spoken correction with the records it may mean and leads the user to the place where
 * the figure can be put right. `toldBefore` gives the candidates; the one chosen, or a clear one,
 * becomes `told`, and the shown change, the refusal, the lines that go along and the buttons all
 * follow from it. No record is altered here: draft lines are marked, and the form that opens does
 * the saving. A price of the object is the exception and is set after its own question. Once
 * `outcomeOf` has an answer, only that is shown.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Money} from '#/domain';
import {dayInWords, formatRub, inLine, isRounding, qtyWithUnit} from '#/domain';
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
import {useCrewRefusal} from '#/widgets/crews/useCrewRefusal';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import type {ToldBefore} from './corrections';
import {
  correctedBesides,
  finishedTarget,
  formToCorrect,
  mayBeObjectPrice,
  movedAlong,
  movedTogether,
  toldBefore,
} from './corrections';
import type {Dictation} from './dictation';
import type {ToldLine} from './told-so-far';
import {outcomeOf} from './put-right';
import {beyondRecorded, correctedQty, namesNoFigure, namesNothing} from './told-so-far';
import type {ChangeLine, VoiceConfirmDraft, VoiceWorkLine, VoiceWriteoffLine} from './draft';

type CorrectionProps = {
  line: ToldLine;
  /** The work that he speaks of, or the material, which the books may not know. */
  card: {id: string; name: string; unit: string; price?: Money} | undefined;
  dictation: Dictation;
  /** Something that he told before waits, and may be what he means. */
  hasEarlier: boolean;
  draft: VoiceConfirmDraft;
  changeWork: ChangeLine<VoiceWorkLine>;
  changeWriteoff: ChangeLine<VoiceWriteoffLine>;
};

/** «Вчера было не 22, а 12»: the figure belongs where the first one stands, and is no work or use of its own. */
export function CorrectionCard({
  line,
  card,
  dictation,
  hasEarlier,
  draft,
  changeWork,
  changeWriteoff,
}: CorrectionProps) {
  const {corrects, spoken = null, spokenSum = 0} = line;
  // Without a card the spoken words and unit stand in. The empty id never reaches the price list:
  // with no price the choice of the object's price is closed, and with no record either the button
  // that runs `correct` isn't shown.
  const {id, name, unit, price} = card ?? {id: '', name: line.said, unit: line.unit};
  const db = useWorkspaceDb();
  const {askOnChange, sheet} = useOldPriceQuestion(db);
  // Its record may be one that is just being deleted.
  const deleting = usePendingDelete();
  // `deleting` is among the dependencies so that the candidates are read anew when a deletion
  // starts or is undone.
  const [{known, clear, site, booked = 0}] = useDbQuery(
    () => toldBefore(db, dictation, line),
    [db, dictation, line, deleting],
  );
  // Empty means that nothing is chosen yet. It can't equal a candidate's key, which has at least
  // the space between its two parts.
  const [chosen, choose] = useState('');
  const isPriceOpen = price !== undefined && mayBeObjectPrice(db, dictation, line);
  // The price is that of all work on the object only if he says so.
  const isPrice = isPriceOpen && (chosen === OBJECT_PRICE || known.length === 0);
  // While something told earlier waits, a clear candidate is not taken for granted unless it is
  // near, and the user has to choose.
  const likely = hasEarlier && !clear?.isNear ? undefined : clear;
  // The object's price rules out a record, and a choice goes before a guess. If the chosen record
  // is gone from the list, the guess applies again.
  const told = isPrice ? undefined : (known.find(one => keyOf(one) === chosen) ?? likely);
  // When the units disagree, the figure below keeps the unit that was spoken; otherwise it is
  // shown in the card's.
  const doubt = unitDoubt(line.unit, unit, 'вы сказали', price ? 'в прайсе' : undefined);
  const isWhole = namesNothing(line);
  const said = qtyWithUnit(correctedQty(line), doubt ? line.unit : unit);
  // A spoken price is the figure being corrected, and a quantity counts only where no price was
  // said.
  const figure = spoken === null ? said : formatRub(spoken);
  const isPlace = namesNoFigure(line);
  // For the text shown when no record is found: the room if only the place was wrong, or else the
  // figure.
  const right = isPlace ? corrects?.room && line.room : figure;
  // An empty result means that there is nothing to name in advance, and the button then reads
  // «Открыть запись».
  const changes = isPrice ? `${formatRub(price)} → ${figure}` : told && changeOf(told, unit);
  const entity = told?.by_hand ? 'writeoffs' : 'outputs';
  const refusal = useCrewRefusal(told ? {entity, id: told.id} : null, null);
  // A record closed to the user counts as not open: nothing is worked out about what moves with
  // it, and no target is looked for. `told` still holds it, so that it can be viewed.
  const open = refusal ? undefined : told;
  const [along] = useDbQuery(
    () => movedAlong(db, dictation, line, open),
    [db, dictation, line, open],
  );
  const [target] = useDbQuery(
    () => finishedTarget(db, dictation, line, open),
    [db, dictation, line, open],
  );
  const [outcome] = useDbQuery(() => outcomeOf(db, line), [db, line, deleting]);
  // What only another object has is to be chosen here. Of what stands nowhere, the total is new as a whole.
  const asNew = {
    ...{corrects: undefined, include: true, follows: undefined},
    ...(!doubt && known.length > 0 && beyondRecorded(line)),
    ...(!card && {work_match: null}),
  };
  // Only write-offs have `material_id`, and that decides which of the two change functions gets
  // the line.
  const change = (one: ToldLine, changed: Partial<ToldLine>) =>
    'material_id' in one ? changeWriteoff(one.key, changed) : changeWork(one.key, changed);
  const setDone = () => change(line, {isRecorded: true});
  // Also done with, but `isLeft` tells a correction that was given up from one that was made.
  const leave = () => change(line, {isRecorded: true, corrects: {...corrects, isLeft: true}});
  const correct = () => {
    if (told) {
      // Several spoken lines may belong to the same record, and one visit to its form should
      // settle them all.
      const together = movedTogether(db, dictation, line, told);
      // Nobody can save another figure in a record that isn't open to him.
      const besides = refusal ? [] : correctedBesides(db, dictation, draft, line, told);
      // The marks are set before leaving, so the draft already knows the record when the user
      // comes back from its form.
      for (const one of [...together, ...besides.map(({line}) => line)]) {
        change(one, {corrects: {...one.corrects, record: told.id}});
      }
      // The record is opened as a whole if no line of it was named, or if more than one line moves
      // and nothing else would stay behind. Otherwise `lineId` points the form to the single line.
      const isAll = isWhole || (together.length > 1 && along.length === 0);
      const pathname = told.by_hand ? '/writeoff/new' : '/output/new';
      // Where the user may not save the change himself, the form gets it in words.
      const toChange = refusal && changes ? `${name} - ${changes}` : undefined;
      // `lineId` is taken out so that it can be withheld below. Route parameters are text, hence
      // the JSON for the other lines.
      const {lineId, ...form} = formToCorrect(told);
      // Where all of it was wrong, nothing is asked to stay.
      const also = besides.length > 0 && {
        besides: JSON.stringify(besides.map(one => formToCorrect(one.told))),
      };
      router.push({pathname, params: {...form, ...(!isAll && {lineId}), ...also, toChange}});
    } else if (spoken !== null) {
      // Marked first, then asked. The sheet is rendered outside the outcome branch, so the
      // question still shows after the card has folded into its outcome.
      setDone();
      askOnChange(dictation.object.id, () => setObjectWorkPrice(db, id, spoken, seedDeps));
    }
  };
  // With candidates there is a choice, with only the price open a plain statement, and with
  // neither a hint on where to correct by hand. A line that names no figure can't be called new,
  // as there would be nothing to book.
  return (
    <WarnCard when={outcome === null}>
      <Title>{name || 'Исправление записи'}</Title>
      {outcome ? (
        <Muted>{outcome}</Muted>
      ) : (
        <>
          <Warning text={doubt} />
          {line.isTotal && known.length > 0 && Boolean(corrects?.was) && (
            <Muted>{`За все дни записано ${qtyWithUnit(corrects?.was ?? 0, unit)}, вы сказали всего ${said}.`}</Muted>
          )}
          {booked > 0 && !isRounding(booked - spokenSum) && (
            <Muted>{`Всего записано на ${formatRub(booked)}, вы сказали ${formatRub(spokenSum)} за всё. Исправьте одну из записей, чтобы вышло столько.`}</Muted>
          )}
          {known.length > 0 ? (
            <Choice
              label="Что вы поправляете?"
              options={[
                ...known.map(one => ({
                  value: keyOf(one),
                  label: inLine(
                    !card && !isWhole && one.work,
                    placeOf(one, dictation, isWhole ? null : unit, spoken !== null),
                  ),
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
            <Muted>{`Вы поправляете записанное, но за последние дни этого нет: оно уже исправлено, ещё не разобрано или названо иначе.${right ? ` Исправьте его там: ${right}.` : ''}`}</Muted>
          )}
          {open && open.object_id !== site.id && (
            <Muted>{`Запись стоит на «${open.object}», а не на «${site.name}». Если объект там неверный, смените его в ней.`}</Muted>
          )}
          {target && (
            <>
              <Muted>{`«${target.name}» завершён. Чтобы перенести туда запись, сначала верните его в работу.`}</Muted>
              <Button
                title={`Открыть «${target.name}»`}
                kind="secondary"
                onPress={() => router.push({pathname: '/object/[id]', params: {id: target.id}})}
              />
            </>
          )}
          {along.length > 0 && (
            <Muted>{`В этой записи есть и другие работы: ${along.join(', ')}. Чтобы они остались как есть, уберите из неё «${name}» и сохраните: эта работа останется здесь, проведёте её отдельно.`}</Muted>
          )}
          {refusal && <Muted>{`${refusal}.`}</Muted>}
          {(changes || told) && (
            <Button
              title={changes && !refusal ? `Исправить: ${changes}` : 'Открыть запись'}
              onPress={() => void attempt(correct)}
            />
          )}
          {refusal ? (
            <Button title="Оставить как есть" kind="secondary" onPress={leave} />
          ) : (
            <Button title="Уже исправлено" kind="secondary" onPress={setDone} />
          )}
          {!isPlace && (
            <Button
              title={'material_id' in line ? 'Это новый расход' : 'Это новая работа'}
              kind="secondary"
              onPress={() => change(line, asNew)}
            />
          )}
        </>
      )}
      {sheet}
    </WarnCard>
  );
}

/**
 * Has no space in it, so it can't clash with a key from `keyOf`.
 */
const OBJECT_PRICE = 'object';

/**
 * The line is part of the key because two lines of one record are separate candidates.
 */
const keyOf = ({id, line}: ToldBefore) => [id, line].join(' ');

function placeOf(
  {day, room, qty, price, ...told}: ToldBefore,
  {object}: Dictation,
  unit: string | null,
  isPriced: boolean,
): string {
  // The object is named only if it is not the dictation's own. A null unit, passed when the whole
  // record is meant, leaves the quantity out.
  return inLine(
    dayInWords(day),
    told.object_id === object.id ? null : told.object,
    room,
    unit !== null && qtyWithUnit(qty, unit),
    isPriced && price && formatRub(price),
  );
}

/** Empty where the record has it all, or only he can tell. */
function changeOf({qty, price, is}: ToldBefore, unit: string): string {
  // Each pair runs from what is recorded to what it should be: 22 recorded and 12 meant gives 22 →
  // 12 with the unit. An equal pair gives false and is dropped below. A missing price is shown as
  // zero.
  const changes = [
    qty !== is.qty && [qty, is.qty].map(one => qtyWithUnit(one, unit)),
    price !== is.price && [price ?? 0, is.price ?? 0].map(formatRub),
  ];
  return changes.flatMap(change => (change ? change.join(' → ') : [])).join(', ');
}
