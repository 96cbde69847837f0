/*
 * Shows one dictated work as an editable card and ties it to a line of the object's price list.
 * The card keeps no state of its own: the draft line comes in as a prop, edits go back as partial
 * changes through onChange, and the doubt, unit mismatch and price hints are derived anew on each
 * render. A work can be picked from the object's list, taken over from the default list by choose,
 * or created in AddWork, and each path ends in chosenWork. On a crew object a new work is proposed
 * instead, and the price is read-only.
 */
import {memo} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Money} from '#/domain';
import {
  formatRub,
  inLine,
  kopecksToInput,
  LOW_CONFIDENCE,
  parseQty,
  parseRubles,
  pricePerUnit,
} from '#/domain';
import {memberProposalsEnabled} from '#/ledger/crews/proposals';
import {addDoneWorkGuarded} from '#/ledger/prices/new-work';
import {
  addKnownWorkToObject,
  missingObjectWorks,
  objectWorksByIds,
} from '#/ledger/prices/object-price-list';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {cardMeant} from '#/recognition/matching';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt, showError} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import {Row} from '#/ui/kit/Row';
import {Muted, Warning} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {WarnCard} from '#/ui/kit/WarnCard';
import {readQty} from '#/ui/numbers/typed-numbers';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {NewWork} from '#/widgets/prices/NewWorkForm';
import {NewWorkForm, PROPOSAL_FORM} from '#/widgets/prices/NewWorkForm';
import {OfferedPrice} from '#/widgets/prices/OfferedPrice';
import type {Dictation} from './dictation';
import type {PricedWork} from './what-is-meant';
import type {ChangeLine, VoiceWorkLine} from './draft';
import {chosenWork, pricedAs, spokenText, unitToAdd, workToAdd} from './draft';
import {VoiceWorkPicker} from './VoiceWorkPicker';

/** How a work gets into an object's price list, after any questions to the user. */
export type AddWorkGuarded = typeof addDoneWorkGuarded;

/**
 * The earlier price is offered only while line.price still equals line.listed, so it does not
 * compete with a price that was typed or taken from the dictation.
 */
type WorkCardProps = {
  line: VoiceWorkLine;
  works: readonly PricedWork[];
  /** What it cost on the day of the work, if that was another price. */
  earlier: Money | undefined;
  dictation: Pick<Dictation, 'object' | 'isCrewObject'>;
  /**
   * Takes the line's key, so one function can serve all the cards. It has to keep its identity
   * between renders, as do works and dictation, or memo stops sparing the other cards.
   */
  onChange: ChangeLine<VoiceWorkLine>;
  onWorkAdded: () => void;
  proposeWork: AddWorkGuarded;
};

type LineProps = {line: VoiceWorkLine; change: (changed: Partial<VoiceWorkLine>) => void};

/**
 * Returns the first doubt that applies, from what blocks the line most to a mere lack of
 * confidence. A price of 0 in both the list and the field is doubted unless 0 was actually said:
 * spoken null gives the warning, spoken 0 passes on to the confidence check.
 */
function doubtAbout(
  line: VoiceWorkLine,
  work: PricedWork | undefined,
  isCrewObject: boolean,
): string | undefined {
  if (!work) return 'нет в прайсе - выберите работу';
  if (readQty(line.qty).value === 0) return 'объём не назван - впишите';
  // It may have been done for nothing once.
  const isUnpriced = work.price === 0 && parseRubles(line.price) === 0 && line.spoken !== 0;
  // A crew member cannot edit the price on this card, so asking for one would be pointless.
  if (isUnpriced && !isCrewObject) return 'в прайсе 0 ₽ - впишите цену';
  return line.confidence < LOW_CONFIDENCE ? 'не уверен - проверьте' : undefined;
}

/** One of many: a keystroke in one must not draw the others. */
export const WorkCard = memo(function WorkCard({
  line,
  works,
  earlier,
  dictation: {object, isCrewObject},
  onChange,
  onWorkAdded,
  proposeWork,
}: WorkCardProps) {
  const db = useWorkspaceDb();
  const work = works.find(({id}) => id === line.work_match);
  // The default price list is consulted only for an unmatched work on an own object; otherwise the
  // query returns an empty list without touching the database.
  const isMissing = work === undefined && !isCrewObject;
  // Added to the default price list after the object had been made.
  const [known] = useDbQuery(
    () => (isMissing ? missingObjectWorks(db, object.id) : []),
    [db, object.id, isMissing, works],
    {still: true},
  );
  // These ids are work type ids, while those in works belong to lines of the object's price list.
  // choose has to convert them before they reach the draft.
  const listed = known.map(({work_type_id: id, ...other}) => {
    return {id, ...other, label: `${other.name} · ${pricePerUnit(other)} · из прайса по умолчанию`};
  });
  // A work from the default list is first added to the object, and the id of the new line, not the
  // one tapped, goes into the draft. The id must come from works or listed, as the non-null
  // assertion relies on it. Callers wrap this in attempt, so a failed insert leaves the line
  // unchanged.
  const choose = (id: string) => {
    const other = listed.find(one => one.id === id);
    const {price} = other ?? works.find(one => one.id === id)!;
    const lineId = other ? addKnownWorkToObject(db, object.id, id, price, seedDeps) : id;
    if (other) onWorkAdded();
    change(chosenWork(line, {id: lineId, price}));
  };
  // When the default list already has the work that was said, the add button takes it over through
  // choose and the form stays closed, which avoids entering the same work twice.
  const same = cardMeant(null, line.said, listed);
  const doubt = doubtAbout(line, work, isCrewObject);
  // Typing a quantity also sets line.unit to the unit of the matched work, since the field is
  // labelled with it; from then on both units compared here are the same.
  const unit = work && unitDoubt(line.unit, work.unit, 'вы сказали', 'в прайсе');
  // choose uses this const above its declaration, which works because it runs from event handlers,
  // after the render has finished.
  const change: LineProps['change'] = changed => onChange(line.key, changed);
  return (
    <WarnCard when={doubt !== undefined}>
      <Toggle
        label={line.said}
        hint={inLine(doubt, line.asSaid)}
        bold
        value={line.include}
        onChange={include => change({include})}
      />
      {line.include && (
        <>
          <VoiceWorkPicker
            said={line.said}
            works={[...works, ...listed]}
            value={work?.id ?? null}
            onChange={id => void attempt(() => choose(id))}
          />
          {work && !isCrewObject && <PriceUpdate line={line} change={change} listed={work.price} />}
          {(!work || unit) && (
            <AddWork
              // The price is that of the other work.
              line={{...line, ...(work && {price: ''}), adding: line.adding && !same}}
              change={change}
              objectId={object.id}
              onOpen={() => (same ? attempt(() => choose(same.id)) : change({adding: true}))}
              onAdded={onWorkAdded}
              propose={isCrewObject ? proposeWork : null}
            />
          )}
          <Warning text={unit} />
          <Field
            label={work ? `Объём, ${work.unit}` : 'Объём'}
            value={line.qty}
            onChangeText={qty => change({qty, unit: work?.unit ?? line.unit})}
            parse={parseQty}
            calc
          />
          {line.room !== undefined && (
            <Field label="Зона" value={line.room} onChangeText={room => change({room})} />
          )}
          {isCrewObject ? (
            work && <Row label="Цена" value={formatRub(work.price)} />
          ) : (
            <Field
              label="Цена, ₽"
              value={line.price}
              onChangeText={price => change({price})}
              parse={parseRubles}
            />
          )}
          {work && earlier !== undefined && line.price === line.listed && (
            <OfferedPrice
              price={earlier}
              unit={work.unit}
              onTake={() => change({price: kopecksToInput(earlier)})}
            />
          )}
        </>
      )}
    </WarnCard>
  );
});

function PriceUpdate({line, change, listed}: LineProps & {listed: Money}) {
  // A sum told for everything and partly booked comes first: with 5000 rubles said and 2000
  // already booked, the card states both figures and offers no price update.
  const {spoken, spokenSum, bookedSum, updatePrice, price} = line;
  // The rest of a sum is no price for other work.
  if (spokenSum && bookedSum) {
    const [all, there] = [spokenSum, bookedSum].map(formatRub);
    return <Muted>{`Вы сказали ${all} за всё, уже записано ${there}.`}</Muted>;
  }
  // Skips null and 0 alike, so work done once for nothing does not lead to an offer to set the
  // list price to 0.
  if (!spoken || spoken === listed) return null;
  // Decides what the hint promises for the unticked state. With 60 rubles listed and 70 said, a
  // field holding 60 or a ticked toggle means the list price would apply; an unticked toggle with
  // 70 in the field means 70 counts for this line alone.
  const isByList = updatePrice || price === kopecksToInput(listed);
  return (
    <Toggle
      label={`В прайсе ${formatRub(listed)}, вы сказали ${spokenText(line)} - обновить расценку объекта`}
      hint={isByList ? 'Без галки - по цене прайса.' : 'Без галки - эта цена только здесь.'}
      value={updatePrice}
      onChange={on => change(pricedAs(line, kopecksToInput(listed), on))}
    />
  );
}

type AddWorkProps = LineProps & {
  objectId: string;
  /** Opens the form, or adds at once what the default price list has by that name. */
  onOpen: () => void;
  /**
   * Called once the work has been added and before the line changes, so the owner of the list can
   * reload it.
   */
  onAdded: () => void;
  /** On an owner's object a crew member can only propose a work. */
  propose: AddWorkGuarded | null;
};

function AddWork({line, change, objectId, onOpen, onAdded, propose}: AddWorkProps) {
  const db = useWorkspaceDb();
  const {said, spoken} = line;
  const unit = unitToAdd(line);
  // Until the form is edited its values are derived from the line. The first edit stores the whole
  // set in line.newWork, and later changes to the line no longer alter them.
  const typed = line.newWork ?? workToAdd(line, propose !== null);
  const add = async (work: NewWork) => {
    const addGuarded = propose ?? addDoneWorkGuarded;
    const id = await addGuarded(appAlert, db, objectId, work, seedDeps, showError);
    // Null means nothing was added; the line keeps its adding flag, so the form stays open with
    // what was typed.
    if (id === null) return;
    onAdded();
    // An own work is read back from the object's list, because the price there may differ from the
    // typed one. If the list holds 60 and 70 was typed, chosenWork gets 60 and the line's price is
    // then set to 70. A proposal uses the typed price for both.
    const {price} = propose ? work : objectWorksByIds(db, [id])[0]!;
    change({...chosenWork(line, {id, price}), price: kopecksToInput(work.price)});
  };
  if (propose && !memberProposalsEnabled(db)) return null;
  if (!line.adding) {
    return (
      <Button
        title={propose ? `Предложить «${said}» заказчику` : `Добавить «${said}» в прайс объекта`}
        kind="secondary"
        onPress={onOpen}
      />
    );
  }
  // The test is against null, so a told price of 0 still appears in the title; an empty unit drops
  // the slash as well.
  const ownWork = {
    title:
      spoken !== null
        ? `Новая работа · ${formatRub(spoken)}${unit && `/${unit}`} - добавить в прайс объекта?`
        : 'Новая работа в прайс объекта',
    hint: 'Без этого позицию не провести: в выработку идут только работы из прайса. Цену можно поправить.',
    offerDefault: true,
  };
  return (
    <NewWorkForm
      {...(propose ? {title: 'Предложить работу заказчику', ...PROPOSAL_FORM} : ownWork)}
      typed={typed}
      onType={changed => change({newWork: {...typed, ...changed}})}
      onAdd={add}
    />
  );
}
