/*
 * Turns an opened import plan into a review of prices, materials and consumption norms, and
 * applies it on saving. The plan lives in the parent: edits travel up through `onChange` and
 * return as a new `opened`. `PriceReview` handles the price rows, while the two hooks below build
 * the foldable lists of materials and norms that are put above them. A save may leave a rest,
 * which the parent opens again as a smaller plan.
 */
import type {Dispatch, ReactElement, SetStateAction} from 'react';
import {useCallback} from 'react';
import {seedDeps} from '#/db/app-db';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {markImportConsumed} from '#/server/attention/price-imports';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Card} from '#/ui/kit/Card';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Muted, Title} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {Toggle} from '#/ui/kit/Toggle';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {DraftNote} from '#/widgets/forms/DraftNote';
import {SimilarHint} from '#/widgets/materials/SimilarHint';
import type {ImportOutcome} from './apply-import';
import {applyImport, changedNorms} from './apply-import';
import type {OpenImport} from './kept-import';
import type {ImportMaterial, ImportPlan} from './price-import';
import {asIt, cardsInUnit} from './price-import';
import {PriceReview} from './PriceReview';
import {normLine} from './review-texts';
import {useFoldedList} from './useFoldedList';

type ImportReviewProps = {
  opened: OpenImport;
  onChange: Dispatch<SetStateAction<OpenImport | null>>;
  onSaved: (outcome: ImportOutcome) => void;
  onCancel: () => void;
};

/** Shows what a price list would change, and saves what the user accepts. */
export function ImportReview({opened, onChange, onSaved, onCancel}: ImportReviewProps) {
  const db = useWorkspaceDb();
  const {plan, pendingId, saved, isAnswered, savedAt} = opened;
  const {rows, materials} = plan;
  // Something was saved from this import already, so what is shown now is only the remainder.
  const isRest = saved.length > 0;

  // Each edit is applied to the newest plan, not to the rendered one, so quick edits of rows build
  // on each other. It also sets `isAnswered`, which makes `cancel` ask before dropping the list.
  // After the import is closed the state is null and stays so.
  const change = useCallback(
    (edit: (old: ImportPlan) => Partial<ImportPlan>) =>
      onChange(old => old && {...old, isAnswered: true, plan: {...old.plan, ...edit(old.plan)}}),
    [onChange],
  );
  const changeRows = useCallback(
    (edit: (old: ImportPlan['rows']) => ImportPlan['rows']) =>
      change(old => ({rows: edit(old.rows)})),
    [change],
  );
  // Only an import with a `pendingId` has a record to mark; without one this does nothing.
  const consume = () => {
    if (pendingId !== undefined) attempt(() => markImportConsumed(pendingId));
  };
  // With a rest the pending import isn't marked consumed, since its remaining questions are still
  // to be answered. The outcome goes on to `onSaved`, which deals with the rest.
  const save = useSave(() => {
    const outcome = applyImport(db, plan, seedDeps);
    if (!outcome.rest) consume();
    return outcome;
  }, onSaved);
  const giveUp = () => {
    consume();
    onCancel();
  };
  // Asks only when answers would be lost: an untouched list, or the remainder after a save, is
  // given up at once.
  const cancel = () => {
    if (isRest || !isAnswered) return giveUp();
    appAlert('Отбросить этот список?', 'Ваши ответы и правки в нём пропадут.', [
      {text: 'Остаться', style: 'cancel'},
      {text: 'Отбросить', style: 'destructive', onPress: giveUp},
    ]);
  };
  // Replaces the materials and leaves the price rows alone. With no price rows the list starts
  // unfolded, however long it is.
  const materialRows = useMaterialRows(
    materials,
    own => change(() => ({materials: own})),
    rows.length === 0,
  );
  const normRows = useNormRows(plan);
  // Included materials count as `extraCount`, so saving is possible even with no price accepted;
  // the number on the button still counts price rows only.
  return (
    <PriceReview
      rows={rows}
      onChange={changeRows}
      onSave={save}
      onCancel={cancel}
      files={plan.files}
      extraCount={materials.filter(({include}) => include).length}
      pinSave
      saveTitle="Сохранить в прайс"
      cancelTitle={
        isRest
          ? 'Закончить без них'
          : pendingId === undefined
            ? 'Загрузить другие файлы'
            : 'Отклонить'
      }
    >
      {(review, scroller) => (
        <LongScreen scroller={scroller} rows={[...materialRows, ...normRows, ...review]}>
          <Title>Проверьте, что изменится</Title>
          {savedAt && <DraftNote savedAt={savedAt} onDrop={isRest ? undefined : onCancel} />}
          {plan.warnings.length > 0 && (
            <Card>
              {plan.warnings.map((warning, index) => (
                <Muted key={index}>{warning}</Muted>
              ))}
            </Card>
          )}
        </LongScreen>
      )}
    </PriceReview>
  );
}

/** So many lines are read sooner than unfolded. */
const FEW = 5;

/**
 * Builds the rows of the materials list. The head switch is on when at least one material is
 * included, and flipping it sets them all. Materials with a question come first: of 7 with 2
 * asked, those 2 lead, and the list starts folded because 7 is over `FEW`.
 */
function useMaterialRows(
  materials: ImportPlan['materials'],
  onChange: (materials: ImportPlan['materials']) => void,
  isAll: boolean,
): ReactElement[] {
  const db = useWorkspaceDb();
  const [cards] = useDbQuery(() => nameableMaterials(db), [db], {still: true});
  // Finds the edited material by its key, since the lines are shown in another order than the
  // plan's.
  const change = (changed: ImportMaterial) =>
    onChange(materials.map(material => (material.key === changed.key ? changed : material)));
  const asked = materials.filter(({isAsked}) => isAsked);
  return useFoldedList({
    title: 'Материалы',
    initiallyOpen: isAll || materials.length <= FEW,
    head: (
      <Toggle
        bold
        label="Добавить материалы"
        hint={
          materials.every(({existingId}) => existingId)
            ? 'Все уже на складе'
            : 'Без цен: цену материала даст первая закупка'
        }
        value={materials.some(material => material.include)}
        onChange={include => onChange(materials.map(material => ({...material, include})))}
      />
    ),
    asking: asked.length,
    lines: [...asked, ...materials.filter(({isAsked}) => !isAsked)].map(material => (
      <MaterialRow
        key={`material:${material.key}`}
        material={material}
        cards={cards}
        onChange={change}
      />
    )),
  });
}

type MaterialRowProps = {
  material: ImportMaterial;
  cards: readonly ListedMaterial[];
  onChange: (material: ImportMaterial) => void;
};

/**
 * A question shows only for an included material. Without an `existingId` it offers similar cards
 * of a fitting unit, and picking one ties the material to it; with one, the link undoes the tie
 * through `asIt(material, null)`. The link quotes `recognised.name`, the name as it was read.
 */
function MaterialRow({material, cards, onChange}: MaterialRowProps) {
  const {name, unit, include, isAsked, existingId, recognised} = material;
  return (
    <>
      <Toggle
        label={`${name}, ${unit}`}
        hint={existingId ? 'уже на складе' : 'новый материал'}
        value={include}
        onChange={own => onChange({...material, include: own})}
      />
      {isAsked && include && !existingId && (
        <SimilarHint
          name={name}
          existing={cardsInUnit(cards, material)}
          onPick={card => onChange(asIt(material, card))}
        />
      )}
      {isAsked && include && existingId && (
        <TextLink
          title={`Нет, «${recognised.name}» - другой материал`}
          onPress={() => onChange(asIt(material, null))}
        />
      )}
    </>
  );
}

/**
 * Lists the norms, those that would change first. With 6 norms of which only index 4 changes, the
 * order is 4, 0, 1, 2, 3, 5, and the list starts folded.
 */
function useNormRows(plan: ImportPlan): ReactElement[] {
  const db = useWorkspaceDb();
  // Keyed by position in `plan.norms`. The lines are therefore built in plan order and regrouped
  // only afterwards; sorting the norms earlier would pair them with the wrong changes.
  const [changed] = useDbQuery(() => changedNorms(db, plan), [db, plan], {still: true});
  const lines = plan.norms.map((norm, index) => (
    <Muted key={`norm:${index}`}>{normLine(norm, changed.get(index))}</Muted>
  ));
  return useFoldedList({
    title: 'Нормы расхода',
    initiallyOpen: lines.length <= FEW,
    asking: changed.size,
    lines: [
      ...lines.filter((_, index) => changed.has(index)),
      ...lines.filter((_, index) => !changed.has(index)),
    ],
  });
}
