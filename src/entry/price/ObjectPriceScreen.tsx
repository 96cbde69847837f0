/*
 * Shows the prices of one object: an empty screen if the object is not found, a read-only list if
 * it is a brigade object, and an editor otherwise. In the editor, typed and dictated prices both
 * pass through changePrices, which hands the write to askOnChange as a callback, while bulk
 * changes and new works reach the question about old prices by askTogether and askAfter. Lines are
 * identified by object_work_id, the work within this object, but a rename goes to the work type
 * and so reaches beyond the object.
 */
import {useMemo} from 'react';
import {objectBulkRows} from '#/assistant/prices/bulk-prices';
import {BulkStartButton} from '#/assistant/prices/BulkStartButton';
import {useBulkPrices} from '#/assistant/prices/useBulkPrices';
import {seedDeps} from '#/db/app-db';
import type {Money} from '#/domain';
import {pricePerUnit} from '#/domain';
import {isBrigadeObject, OWNER_PRICES} from '#/ledger/crews/links';
import {getObject} from '#/ledger/objects/objects';
import {addObjectWorkGuarded} from '#/ledger/prices/new-work';
import {
  listObjectPrice,
  listRestorableObjectWorks,
  removeObjectWork,
  restoreObjectWork,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {renameWorkType} from '#/ledger/prices/work-types';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt, showError} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {ListItem} from '#/ui/kit/ListItem';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Screen} from '#/ui/kit/Screen';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {ObjectName} from '#/widgets/places/ObjectName';
import {NewWorkForm, useNewWorks} from '#/widgets/prices/NewWorkForm';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import {ObjectVoicePrices} from './ObjectVoicePrices';
import type {EditorLine} from './price-lines';
import {objectPriceDoubt, priceLines} from './price-lines';
import {PriceEditor} from './PriceEditor';
import {useWorkPull} from './useWorkPull';

type ObjectPriceScreenProps = {
  id: string;
  /** The assistant's proposal to take works over from the default price list. */
  pull?: string;
};

/**
 * Only chooses between the variants. Each has its own component with its own hooks, so the early
 * return here cannot upset their order. The pull proposal reaches the editable variant alone.
 */
export function ObjectPriceScreen({id, pull}: ObjectPriceScreenProps) {
  const db = useWorkspaceDb();
  if (!getObject(db, id)) {
    return <EmptyScreen title="Объект не найден" hint="Возможно, он удалён." />;
  }
  return isBrigadeObject(db, id) ? (
    <OwnersPrices id={id} />
  ) : (
    <EditablePrices id={id} pull={pull} />
  );
}

/** On a crew member's phone: the prices are the object owner's to set. */
function OwnersPrices({id}: {id: string}) {
  const db = useWorkspaceDb();
  const [rows] = useDbQuery(() => listObjectPrice(db, id), [db, id]);
  const refresh = useScreenRefresh();
  // The rows get no press handler, so nothing on this screen writes a price; refreshing is the
  // only action.
  return (
    <Screen onRefresh={refresh}>
      <ObjectName id={id} />
      <Muted>
        {`${OWNER_PRICES}. Новые ставки приходят сами при связи; ещё не принятые записи пересчитаются.`}
      </Muted>
      <Card>
        {rows.map(row => (
          <ListItem key={row.object_work_id} title={row.name} subtitle={pricePerUnit(row)} />
        ))}
      </Card>
    </Screen>
  );
}

function EditablePrices({id, pull}: ObjectPriceScreenProps) {
  const db = useWorkspaceDb();
  // Both lists come from one query, so a work that is removed or restored changes sides within a
  // single render.
  const [{rows, removed}] = useDbQuery(
    () => ({rows: listObjectPrice(db, id), removed: listRestorableObjectWorks(db, id)}),
    [db, id],
  );
  const refresh = useScreenRefresh();
  const {pullAll, sheet} = useWorkPull({objectId: id, proposal: pull});
  // Keeps the same array until the query returns new rows, so other renders do not hand the bulk
  // selection a new list.
  const toSelect = useMemo(() => objectBulkRows(rows), [rows]);
  const {askTogether, askOnChange, askAfter, sheet: offerSheet} = useOldPriceQuestion(db);
  // The bulk write happens inside useBulkPrices and cannot be wrapped like the writes below, so
  // the question gets the object's id and the rows of this render instead.
  const onApplied = () => askTogether(id, rows);
  const bulk = useBulkPrices({db, objectId: id, rows: toSelect, onApplied});

  /** However a price was entered, the old one may still stand elsewhere. */
  const changePrices = (write: () => void) => askOnChange(id, () => attempt(write));
  // The boolean travels back to PriceEditor, which keeps the field open when it is false.
  const setPrice = (lineId: string, price: Money) =>
    changePrices(() => setObjectWorkPrice(db, lineId, price, seedDeps));
  // The editor knows a line by its place in the object, while the name belongs to the work type,
  // so the id is translated first. A line that has left the rows in the meantime is ignored.
  const rename = (lineId: string, name: string) => {
    const row = rows.find(({object_work_id}) => object_work_id === lineId);
    if (row) attempt(() => renameWorkType(db, row.work_type_id, name, seedDeps));
  };
  // The guarded call receives the dialog and the error display as arguments, which is why no
  // attempt surrounds it here. A null line means that nothing was added, and the form is told
  // false.
  const newWorks = useNewWorks(async work => {
    const line = await askAfter(id, () =>
      addObjectWorkGuarded(appAlert, db, id, work, seedDeps, showError),
    );
    return line !== null;
  });
  // A removal can be undone: the work then turns up among the removed ones, and the card at the
  // foot of the editor restores it by the same object_work_id.
  const askToRemove = (line: EditorLine) =>
    askBeforeLoss(
      `Убрать «${line.name}» из объекта?`,
      'Новые выработки её не увидят. Прошлые выработки и отчёты остаются как были, их можно править. Вернуть - ниже.',
      'Убрать',
      () => attempt(() => removeObjectWork(db, line.id, seedDeps)),
    );

  // Stands after the hooks, as their order must not change. While selecting, the editor and both
  // question sheets are off the screen.
  if (bulk.selecting) {
    return (
      <>
        {bulk.list}
        {bulk.bar}
      </>
    );
  }
  // The key is needed because the element is passed to the editor inside an array.
  const bulkStart = (
    <SpacedRow key="bulk">
      <BulkStartButton onPress={bulk.start} />
    </SpacedRow>
  );
  // The review rows and the bulk button take turns at the top. With five works and nothing
  // dictated the button is there; held dictation, or fewer than two works, puts the review rows in
  // its place. Dictated prices are saved through changePrices, so they raise the same question as
  // typed ones.
  return (
    <>
      <ObjectVoicePrices id={id} save={changePrices}>
        {({controls, review, holdsDictated}) => (
          <PriceEditor
            above={holdsDictated || rows.length < 2 ? review : [bulkStart]}
            lines={priceLines(rows, setPrice)}
            onSave={setPrice}
            doubtOf={(line, price) => objectPriceDoubt(db, line, price)}
            onRename={rename}
            renameHint="Название общее: поменяется во всех объектах с этой работой и в прошлых выработках. Отправленные отчёты останутся как были."
            onRemove={askToRemove}
            onRefresh={refresh}
            foot={
              <>
                {removed.length > 0 && (
                  <Card>
                    <Title>Убранные из объекта</Title>
                    {removed.map(row => (
                      <ListItem
                        key={row.object_work_id}
                        title={row.name}
                        subtitle={pricePerUnit(row)}
                        right="вернуть"
                        onPress={() =>
                          attempt(() => restoreObjectWork(db, row.object_work_id, seedDeps))
                        }
                      />
                    ))}
                  </Card>
                )}
                <NewWorkForm hint="Работа появится в этом объекте." offerDefault {...newWorks} />
              </>
            }
          >
            <ObjectName id={id} />
            <Muted>
              Тап по цене или названию - правка, корзина или долгое нажатие - убрать из объекта.
              Цены объекта не меняются, когда вы правите прайс по умолчанию.
            </Muted>
            <MenuGroup
              rows={[
                {
                  icon: 'download',
                  title: 'Подтянуть новые работы',
                  hint: 'Из прайса по умолчанию',
                  onPress: pullAll,
                },
              ]}
            />
            {controls}
          </PriceEditor>
        )}
      </ObjectVoicePrices>
      {/* Inside the price list, a browser would not let the sheet's own list scroll. */}
      {sheet}
      {offerSheet}
    </>
  );
}
