/*
 * Shows one material with its stock, its editable fields and its movements, and offers to merge or
 * delete it. The outer component finds the material and reads its card; the inner one draws it and
 * asks the questions that come before a write. Editing, deleting and merging all go through one
 * save, which is handed on to the merge card as well. Nothing is written until the questions have
 * been answered.
 */
import {seedDeps} from '#/db/app-db';
import {formatRub, qtyWithUnit, roundQty} from '#/domain';
import {FeedDays} from '#/entry/feed/FeedDays';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {Material, MaterialCard as MaterialInput} from '#/ledger/stock/materials';
import {updateMaterial} from '#/ledger/stock/materials';
import {findNow} from '#/ledger/successors';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import type {MaterialFields} from '#/widgets/materials/material-fields';
import {fieldsOf} from '#/widgets/materials/material-fields';
import {MaterialForm} from '#/widgets/materials/MaterialForm';
import type {MaterialCardData} from './material-card';
import {
  findMaterial,
  namesakesOf,
  readMaterialCard,
  stockedName,
  unitDoubts,
} from './material-card';
import {MergeMaterial} from './MergeMaterial';

export function MaterialScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  // findNow may look under another id than the one asked for, so the material found need not carry
  // the id of the route. `start` keeps the fields as they were at opening.
  const form = useFollowedForm(() => {
    const material = findNow(id, at => findMaterial(db, at));
    return material && {material, start: fieldsOf(material)};
  });
  // The card is read under the id that the form has found, so that both speak of the same
  // material. The route's id serves only while there is no form.
  const now = form?.opened.material.id ?? id;
  const [data] = useDbQuery(() => readMaterialCard(db, now), [db, now]);
  return form && data ? (
    <MaterialCard form={form} data={data} />
  ) : (
    <EmptyScreen title="Материал не найден" hint="Возможно, он удалён." />
  );
}

type MaterialCardProps = {
  form: FollowedForm<{material: Material; start: MaterialFields}>;
  data: MaterialCardData;
};

function MaterialCard({form, data}: MaterialCardProps) {
  const db = useWorkspaceDb();
  const refresh = useScreenRefresh();
  // Takes the write as a closure, so that one save can serve different operations.
  const save = useSave((write: () => void) => write());
  const {material, feed, hasMovements} = data;
  const {id, name} = material;

  const askToSave = (card: MaterialInput) => {
    // Namesakes matter only for a new name: saving other fields under the old one must not ask
    // about them each time.
    const others = card.name === name ? [] : namesakesOf({...card, id}, nameableMaterials(db));
    const text = 'Сохранить всё равно';
    const write = () => save(() => updateMaterial(db, id, card, seedDeps));
    // The second question of two. It is opened by the button of the first, and updateMaterial is
    // reached only through the button here, so both doubts have been put to the user before the
    // card changes.
    const askAboutUnit = () =>
      askDespite('Сменить единицу?', unitDoubts(data, card.unit), {text, onPress: write});
    // Asked first, since a namesake may mean that merging is the better way than saving; the
    // advice points to it.
    askDespite(
      'Такой материал уже есть',
      others.map(stockedName),
      {text, onPress: askAboutUnit},
      {advice: 'Если это он и есть, вернитесь и нажмите «Объединить с другим материалом».'},
    );
  };
  // Offered only while hasMovements is false, which is what lets the text promise that there are
  // no movements. The norms go with the material, so the question names them.
  const askToDelete = () =>
    askBeforeLoss(
      'Удалить материал?',
      `${name}\n\nДвижений по нему нет - удалится вместе с нормами расхода.`,
      'Удалить',
      () => save(() => deleteMaterial(db, id, seedDeps)),
    );
  return (
    <FeedDays
      days={feed}
      objectId={null}
      onRefresh={refresh}
      foot={
        <>
          {/* An unused card may have the norm that the other one lacks. */}
          <MergeMaterial material={material} save={save} />
          {!hasMovements && (
            <MenuGroup
              rows={[
                {
                  icon: 'trash-2',
                  title: 'Удалить материал',
                  hint: 'Движений нет - удалится вместе с нормами',
                  onPress: askToDelete,
                },
              ]}
            />
          )}
        </>
      }
    >
      <StockCard data={data} />
      <MaterialForm initial={material} form={form} submitTitle="Сохранить" onSubmit={askToSave} />
      <Title>Движения</Title>
      <Muted>
        {feed.length > 0
          ? 'Приходы, списания и перемещения по всем местам. Нажмите на запись, чтобы поправить или удалить её.'
          : 'Движений пока нет.'}
      </Muted>
    </FeedDays>
  );
}

function StockCard({data: {material, wear}}: {data: MaterialCardData}) {
  const {stock_qty, customer_qty, unit, avg_price} = material;
  // The stock includes what belongs to the customer: of 10 in stock with 4 of the customer's, 6
  // are own. The rounding removes the tails of binary fractions, as in 0.3 - 0.1 =
  // 0.19999999999999998.
  const own = roundQty(stock_qty - customer_qty);
  // The line without the customer's material appears only when there is some; otherwise it would
  // repeat the stock above it.
  return (
    <Card>
      <Row label="Остаток" value={qtyWithUnit(stock_qty, unit)} />
      {customer_qty !== 0 && <Row label="Без материала заказчика" value={qtyWithUnit(own, unit)} />}
      <Row label="Средняя цена" value={formatRub(avg_price)} />
      {wear && <Row label="Использован на объектах" value={`${wear.used} из ${wear.capacity}`} />}
      {wear?.worn && (
        <Muted>
          Ресурс выбран - дальше объектам себестоимость 0. Спишите по износу или купите новую.
        </Muted>
      )}
    </Card>
  );
}
