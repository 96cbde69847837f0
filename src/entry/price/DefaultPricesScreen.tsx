/*
 * Shows the default price list and lets it be changed by typing, by dictation, by bulk selection
 * or through the new-work form. Each route that changes the price of a known work ends in
 * offerDefaults, which receives the old and the new price; adding a new work does not go there.
 * Bulk selection replaces the whole editor while it lasts. Removal first checks whether the work
 * has been used, and that decides between hiding it and deleting it or changing its unit.
 */
import {useState} from 'react';
import {bulkRows} from '#/assistant/prices/bulk-prices';
import {BulkStartButton} from '#/assistant/prices/BulkStartButton';
import {useBulkPrices} from '#/assistant/prices/useBulkPrices';
import {seedDeps} from '#/db/app-db';
import type {Money} from '#/domain';
import {priceDoubt} from '#/domain';
import {addWorkType, applyPriceChanges} from '#/ledger/prices/default-prices';
import {askNewWork, checkNewWork} from '#/ledger/prices/new-work';
import {liveNorms} from '#/ledger/prices/norms';
import type {PriceChange, PriceUpdate} from '#/ledger/prices/work-types';
import {listWorkTypes, setWorkTypePrice} from '#/ledger/prices/work-types';
import {nameableWorks} from '#/ledger/prices/works-by-name';
import {
  deleteWorkType,
  hideWorkType,
  setWorkTypeUnit,
  WORK_IN_OTHER_UNIT,
  workTypeUsed,
} from '#/ledger/trash/deletion';
import {buildPricesContext} from '#/recognition/contexts';
import {VoicePrices} from '#/recognition/prices/VoicePrices';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {NewWorkForm, useNewWorks} from '#/widgets/prices/NewWorkForm';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import {AddPresetCard} from './AddPresetCard';
import type {EditorLine} from './price-lines';
import {PriceDocuments} from './PriceDocuments';
import {PriceEditor} from './PriceEditor';
import {renameWork} from './rename-work';
import {UnitSheet} from './UnitSheet';

/** The prices that new objects begin with. */
export function DefaultPricesScreen() {
  const db = useWorkspaceDb();
  const [works] = useDbQuery(() => listWorkTypes(db), [db]);
  const refresh = useScreenRefresh();
  const {offerDefaults, sheet} = useOldPriceQuestion(db);
  const [toSelect] = useDbQuery(() => bulkRows(db, null), [db]);
  // A null objectId stands for the default list; ObjectPriceScreen passes the id of its object in
  // the same place.
  const bulk = useBulkPrices({db, objectId: null, rows: toSelect, onApplied: offerDefaults});
  const [unitOf, setUnitOf] = useState<string | null>(null);
  // Looked up anew on each render, so the unit sheet gets the current row, and it disappears by
  // itself once the work is no longer in the list.
  const changedWork = works.find(work => work.id === unitOf);

  const setPrice = (id: string, price: Money): boolean => {
    // Comes from the list this render shows, so it still holds the price that the write replaces:
    // a change from 500 to 600 gives old_price 500 and price 600.
    const work = works.find(known => known.id === id);
    const isSet = attempt(() => setWorkTypePrice(db, id, price, seedDeps));
    // A failed write or an unchanged price raises no question. A work that is not in the rendered
    // list has no old price to compare, so it is written without a question too.
    if (isSet && work && work.default_price !== price) {
      offerDefaults([{work_type_id: id, name: work.name, old_price: work.default_price, price}]);
    }
    return isSet;
  };
  // The changes are what is written; the updates only feed the question about old prices, and that
  // must wait until the write has succeeded. The result tells VoicePrices whether the dictated
  // prices were stored.
  const saveDictated = (changes: readonly PriceChange[], updates: readonly PriceUpdate[]) => {
    const isSaved = attempt(() => applyPriceChanges(db, changes, seedDeps));
    if (isSaved) offerDefaults(updates);
    return isSaved;
  };
  // There are three ways out: a cancel writes nothing and gives false, taking the match puts the
  // entered price on that work and drops the entered name and unit, and the rest adds a new work.
  // The match has a ref to read only when its kind is not 'none', hence the second condition.
  const newWorks = useNewWorks(async ({name, unit, price}) => {
    const match = checkNewWork(nameableWorks(db), name, unit);
    const answer = await askNewWork(appAlert, match, {blockSame: true, price});
    if (answer === 'cancel') return false;
    return answer === 'take' && match.kind !== 'none'
      ? setPrice(match.ref.id, price)
      : attempt(() => addWorkType(db, {name, unit, default_price: price}, seedDeps));
  });
  // Usage is read from the database at the press, not from the rendered list. A used work can only
  // be hidden here, since recorded output refers to it; an unused one may be deleted or given
  // another unit.
  const askToRemove = ({id, name}: EditorLine) => {
    if (workTypeUsed(db, id)) {
      appAlert(
        `Скрыть «${name}»?`,
        `По работе есть выработка - удалить нельзя. Скрытая работа не попадёт в новые объекты; в текущих объектах и прошлых выработках останется.\n\nЕдиницу тоже не сменить. ${WORK_IN_OTHER_UNIT} и внесите к ней нормы, а эту скройте.`,
        [
          {text: 'Отмена', style: 'cancel'},
          {text: 'Скрыть', onPress: () => attempt(() => hideWorkType(db, id, seedDeps))},
        ],
      );
    } else {
      appAlert(
        name,
        'Выработки по работе нет - можно удалить (из прайса, объектов и норм) или сменить единицу.',
        [
          {text: 'Сменить единицу', onPress: () => setUnitOf(id)},
          {
            text: 'Удалить',
            style: 'destructive',
            // The press deletes at once, so this dialog is the only confirmation that the screen
            // asks for.
            onPress: () => attempt(() => deleteWorkType(db, id, seedDeps)),
          },
          {text: 'Отмена', style: 'cancel'},
        ],
      );
    }
  };

  // Must stay below the hooks above, because React needs the same hooks in the same order on each
  // render.
  if (bulk.selecting) {
    return (
      <>
        {bulk.list}
        {bulk.bar}
      </>
    );
  }
  // Starting a bulk selection unmounts VoicePrices with whatever state it keeps, so the button is
  // withheld while dictated prices are held. A list with a single work offers nothing to choose
  // from either.
  const intro = (mayChoose: boolean) => (
    <SpacedRow key="intro">
      <Muted>
        Тап по цене или названию - правка, корзина или долгое нажатие - удалить, скрыть или сменить
        единицу. Новые работы попадут в объекты при создании или по кнопке «Подтянуть» в прайсе
        объекта.
      </Muted>
      {mayChoose && works.length > 1 && <BulkStartButton onPress={bulk.start} />}
    </SpacedRow>
  );
  return (
    <>
      <VoicePrices
        hint="Например: «розетка шестьсот, точка света семьсот, кабель по сто за метр». Знакомые работы получат новую цену, новые - добавятся."
        buildContext={() => buildPricesContext(db)}
        onSave={saveDictated}
      >
        {({controls, review, holdsDictated}) => (
          <PriceEditor
            above={[...review, intro(!holdsDictated)]}
            lines={works.map(({id, name, unit, default_price: price}) => ({id, name, unit, price}))}
            onSave={setPrice}
            doubtOf={priceDoubt}
            onRename={(id, name) => renameWork(db, id, name, attempt, seedDeps)}
            renameHint="Название общее: поменяется во всех объектах и прошлых выработках. Отправленные отчёты останутся как были."
            onRemove={askToRemove}
            onRefresh={refresh}
            foot={
              <>
                <NewWorkForm {...newWorks} />
                <AddPresetCard />
              </>
            }
          >
            <PriceDocuments />
            {controls}
            {changedWork && (
              <UnitSheet
                work={changedWork}
                hasNorms={liveNorms(db).some(norm => norm.work_type_id === changedWork.id)}
                onChange={unit => {
                  // The sheet closes only after a successful write; a refused unit leaves it open
                  // for another choice.
                  if (attempt(() => setWorkTypeUnit(db, changedWork.id, unit, seedDeps)))
                    setUnitOf(null);
                }}
                onClose={() => setUnitOf(null)}
              />
            )}
          </PriceEditor>
        )}
      </VoicePrices>
      {/* Inside the price list, a browser would not let the sheet's own list scroll. */}
      {sheet}
    </>
  );
}
