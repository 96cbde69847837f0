/*
 * Edits how much of a material one unit of work uses up, or adds such a norm. NormScreen opens the
 * entry and NormForm turns it into a norm by readNorm, which also decides whether it can be saved.
 * A new norm is first compared with those already there for the work, since two norms would both
 * write material off. After a change to a stored norm, askAboutTaken gets the old and the new one.
 */
import {router} from 'expo-router';
import {useMemo} from 'react';
import {seedDeps} from '#/db/app-db';
import {parseQty, tellApart} from '#/domain';
import {byFrequency, workFrequency} from '#/ledger/output/usage-frequency';
import type {ListedNorm, Norm} from '#/ledger/prices/norms';
import {deleteNorm, normOfAlike} from '#/ledger/prices/norms';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {listMaterials} from '#/ledger/stock/materials';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Muted} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {ItemPicker} from '#/widgets/materials/ItemPicker';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import type {NormParams, OpenedNorm} from './norm-form';
import {normText, qtyLabel, readNorm, readNormForm, saveNorm} from './norm-form';
import {askAboutTaken} from './old-norm';

const WORK_TEXTS = {
  placeholder: 'прокладка, штроба, монтаж…',
  all: 'Все работы',
  empty: 'прайс пока пуст',
  notFound: 'Не нашлось - проверьте название или добавьте работу в прайс.',
};

export function NormScreen(params: NormParams) {
  const db = useWorkspaceDb();
  // The hook gets what readNormForm returns for these parameters; without a form to show, the
  // empty screen stands in.
  const form = useFollowedForm(readNormForm(db, params));
  return form ? (
    <NormForm form={form} />
  ) : (
    <EmptyScreen title="Норма недоступна" hint="Запись уже удалена." />
  );
}

function NormForm({form}: {form: FollowedForm<OpenedNorm>}) {
  const db = useWorkspaceDb();
  const {fields: entry, opened, enter} = form;
  // Null for a new norm. This one value decides whether saving replaces, whether a similar norm is
  // looked for and whether there is a button to delete.
  const {stored} = opened;
  const [materials] = useDbQuery(() => listMaterials(db), [db, opened], {still: true});
  const [works] = useDbQuery(() => listWorkTypes(db), [db, opened], {still: true});
  // Sorted by use first and told apart by unit after that, so the list keeps the order of
  // frequency. It is worked out again only when the works are read anew, not on each typed
  // character.
  const frequentFirst = useMemo(
    () =>
      tellApart(
        byFrequency(works, workFrequency(db, null), ({id}) => id),
        work => work.unit,
      ),
    [db, works],
  );
  const norm = readNorm(entry);
  const save = useSave(
    (changed: Norm, instead: ListedNorm | null = stored) => {
      saveNorm(db, instead, changed, seedDeps);
      // Handed on to the step after saving, which needs the norm as it was saved.
      return changed;
    },
    changed => {
      // The form is left first, so the question about what was already taken doesn't wait on it.
      // For a new norm there is no former one to compare with, even if it replaced another.
      leave('/');
      if (stored) askAboutTaken(db, stored, changed, {deps: seedDeps, attempt, open: router.push});
    },
  );
  const askToSave = (entered: Norm) => {
    // An edited norm is not checked, as it already has its place among the others.
    const other = stored ? undefined : normOfAlike(db, entered);
    if (!other) return save(entered);
    const {material_name: name} = other;
    // The work would use up both materials, so the user decides: replace the other norm, keep
    // both, or cancel, which saves nothing and leaves the entry as it is.
    appAlert(
      `Вместо «${name}»?`,
      `По норме эта работа уже списывает «${name}», ${normText(other)}. С двумя нормами спишется и то, и другое.`,
      [
        {text: 'Да, вместо', onPress: () => save(entered, other)},
        {text: 'Нет, списывать оба', onPress: () => save(entered)},
        {text: 'Отмена', style: 'cancel'},
      ],
    );
  };
  const remove = useSave((id: string) => deleteNorm(db, id, seedDeps));

  // Looked up for their units alone, which the label of the quantity shows; either is undefined
  // until it is chosen.
  const material = materials.find(({id}) => id === entry.materialId);
  const work = works.find(({id}) => id === entry.workId);
  return (
    <Screen>
      <Card>
        <ItemPicker
          items={frequentFirst}
          value={entry.workId}
          onChange={workId => enter({workId})}
          label="Работа"
          texts={WORK_TEXTS}
        />
      </Card>
      <Card>
        <MaterialPicker
          materials={materials}
          value={entry.materialId}
          onChange={materialId => enter({materialId})}
        />
        <Field
          label={qtyLabel(material?.unit, work?.unit)}
          value={entry.qty}
          onChangeText={qty => enter({qty})}
          placeholder="1,05"
          parse={parseQty}
          autoFocus={stored !== null}
        />
        <Muted>При проведении выработки материал спишется сам: объём работы × расход.</Muted>
      </Card>
      <Button title="Сохранить" disabled={!norm} onPress={() => norm && askToSave(norm)} />
      {stored && (
        <Button
          title="Удалить норму"
          icon="trash-2"
          kind="danger"
          onPress={() =>
            askBeforeLoss(
              'Удалить норму?',
              `${stored.work_name} → ${stored.material_name}`,
              'Удалить',
              () => remove(stored.id),
            )
          }
        />
      )}
    </Screen>
  );
}
