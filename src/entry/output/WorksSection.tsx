/*
 * Draws the works of an output: the rows with their volumes and prices, the search for further
 * works, the total, and the form for a work that the price list lacks. On the user's own object a
 * new work is added to that object's prices; on a crew object it is proposed instead, and no other
 * price is offered. After works are added in the database, the list has to be read again before
 * the new ones can show. Typed values live in the form's state, while the short list's query, the
 * row just picked and the prices already taken are local to this component.
 */
import {router} from 'expo-router';
import {useCallback, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Money} from '#/domain';
import {bookDay, formatRub, parseRuDate} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {memberProposalsEnabled} from '#/ledger/crews/proposals';
import {pricesBefore} from '#/ledger/output/recorded-price';
import {syncObjectPrice} from '#/ledger/prices/object-price-list';
import {proposeWorkGuarded} from '#/team/proposals/propose';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt, showError} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {missingName} from '#/widgets/materials/item-search';
import {LettersMissing} from '#/widgets/materials/LettersMissing';
import type {NewWork} from '#/widgets/prices/NewWorkForm';
import {NewWorkForm, PROPOSAL_FORM} from '#/widgets/prices/NewWorkForm';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import {addTypedWork} from './add-work';
import type {OutputState} from './output-state';
import {
  atListedPrice,
  ofToday,
  pickWork,
  unpickWork,
  withAddedWork,
  withoutAddedWork,
  withTypedWork,
} from './output-state';
import type {WorkList, WorkRow} from './output-works';
import {fewWorks, listedPrice} from './output-works';
import type {ChangeOutput} from './useOutputDraft';
import type {OutputWorks} from './useOutputWorks';
import {WORK_QUERY, WorkSearch} from './WorkSearch';
import type {ChangeWorks} from './WorkVolume';
import {WorkVolume} from './WorkVolume';

type WorksSectionProps = {
  objectId: string;
  isEdit: boolean;
  state: OutputState;
  works: OutputWorks;
  /**
   * Edits the whole state, prices and list included. changeWorks below is for the picked works and
   * their volumes, which the form passes through withVolumes.
   */
  change: ChangeOutput;
  changeWorks: ChangeWorks;
};

const OWN_WORK = {
  hint: 'Работа добавится в прайс этого объекта и сразу в эту выработку.',
  offerDefault: true,
};

export function WorksSection({
  objectId,
  isEdit,
  state,
  works,
  change,
  changeWorks,
}: WorksSectionProps) {
  const db = useWorkspaceDb();
  // The work opened last from the search; its row gets the focus.
  const [justPicked, setJustPicked] = useState<string | null>(null);
  const [query, setQuery] = useState('');
  const {entry, prices, list} = state;
  const {newWork} = entry;
  const isCrewObject = isBrigadeObject(db, objectId);
  // Adding is always open on the user's own object; on a crew object the button shows only while
  // member proposals are enabled.
  const mayAdd = !isCrewObject || memberProposalsEnabled(db);
  const isLong = !fewWorks(works.count);
  // The full list has a mode of its own only when there are many works. For a short list showAll
  // may be set, but the filter field and the collapse button stay away.
  const showsAll = isLong && list.showAll;
  // Merges into the latest list state, so setting showAll alone keeps the filter.
  const changeList = (changed: Partial<WorkList>) =>
    change(old => ({...old, list: {...old.list, ...changed}}));

  // Null while the typed date doesn't parse; no earlier prices are looked up then, nor on a crew
  // object.
  const day = parseRuDate(entry.date);
  const [before] = useDbQuery(
    () => (day && !isCrewObject ? pricesBefore(db, objectId, day) : null),
    [db, objectId, day, isCrewObject],
  );
  /** For which day the user took the price of a work: the one before isn't offered back to him. */
  const [takenFor, setTakenFor] = useState<Readonly<Record<string, string>>>({});
  const takePrice = useCallback(
    (id: string, price: Money) => {
      // Only this output's price for the work changes here, not the object's price list.
      change(old => ({...old, prices: {...old.prices, [id]: price}}));
      // Remembers the date as typed. Once the date is changed, the mark no longer matches and a
      // price may be offered again.
      setTakenFor(old => ({...old, [id]: entry.date}));
    },
    [change, entry.date],
  );
  // Picks the other price for a row. Say the list has 100, the user has set none and the earlier
  // price is 80: 80 is offered. Taking it marks the date, so nothing more is offered for that
  // date. After a change of date, the chosen 80 differs from 100, so the earlier price is passed
  // over and listedPrice decides. It also decides when there is no earlier price or that price is
  // zero.
  const offeredFor = (row: WorkRow) => {
    if (takenFor[row.object_work_id] === entry.date) return null;
    const earlier = before?.get(row.object_work_id);
    // Once the user has a price of his own, that of the list is the other one.
    const isOpen =
      prices[row.object_work_id] === undefined || prices[row.object_work_id] === row.price;
    return (isOpen && earlier) || listedPrice(row, prices);
  };
  /** A wrong work is taken out of a record as it is out of a new one. */
  const isRemovable = (id: string) =>
    entry.picked.includes(id) || (isEdit && entry.qty[id] !== undefined);
  // Rows get this when the user picked them, or in an edit when they have a volume entry, even an
  // empty one. The work is first unpicked from the volumes, then taken out of the added works in
  // the state left by that.
  const remove = useCallback(
    (id: string) => {
      changeWorks(old => unpickWork(old, id));
      change(old => ofToday(withoutAddedWork(old, id), bookDay(new Date())));
    },
    [change, changeWorks],
  );

  // Brings missing works from the default price list into the object's own. The list is read again
  // only after the sync, otherwise the new rows wouldn't be there when it opens in full. If the
  // sync throws, the list stays as it was and no count is announced.
  const pullWorks = () =>
    attempt(() => {
      const count = syncObjectPrice(db, objectId, seedDeps);
      works.readAgain();
      changeList({showAll: true});
      appAlert(
        'Прайс объекта',
        count > 0
          ? `Добавлено работ: ${count}. Введите объёмы в списке выше.`
          : 'Новых работ нет. Все работы объекта показаны выше.',
      );
    });
  // The sheet for the question about old prices is drawn at the end of the section; without it
  // askAfter would have nowhere to ask.
  const {askAfter, sheet} = useOldPriceQuestion(db);
  // Proposes the work on a crew object, or adds it to the object's prices otherwise. Both ways
  // give the id of the work, or null when nothing was added.
  const addWork = async (work: NewWork) => {
    const id = isCrewObject
      ? await proposeWorkGuarded(appAlert, db, objectId, work, seedDeps, showError)
      : await askAfter(objectId, () =>
          addTypedWork(appAlert, db, objectId, work, seedDeps, showError),
        );
    // With null the state isn't touched, so the typed form stays open with its contents.
    if (id === null) return;
    works.readAgain();
    // An edited record may have the work at an older price.
    change(old => withAddedWork(isCrewObject ? old : atListedPrice(old, id), id));
    // Comes after the work is in the list and in the state, and carries over the volume typed in
    // the new work form.
    changeWorks(old => pickWork(old, id, work.qty));
  };
  // Opens the new work form, with the searched name filled in if no listed work has it. The text
  // comes from the field on screen: the filter of the full list, or else the short search. Shown
  // and hidden works are both compared, so a work that is merely out of sight isn't taken for a
  // missing one.
  const startNewWork = () => {
    const searched = showsAll ? list.filter : query;
    const name = missingName([...works.shown, ...works.hidden], searched);
    change(old => withTypedWork(old, name ? {name} : {}));
    // The query is cleared only when its text went into the form; otherwise the search stays as
    // typed.
    if (name) setQuery('');
  };
  return (
    <>
      <Card>
        <Title>Работы</Title>
        {isLong && !list.showAll && (
          <Button
            title="Добавить работу из прайса"
            icon="plus"
            kind="secondary"
            onPress={() => changeList({showAll: true})}
          />
        )}
        {showsAll && (
          <>
            <Field
              {...WORK_QUERY}
              value={list.filter}
              onChangeText={filter => changeList({filter})}
            />
            <LettersMissing query={list.filter} promise="отфильтрую список" />
          </>
        )}
        {works.count > 0 && works.shown.length === 0 && (
          <Muted>
            {list.showAll
              ? 'Не нашлось - уточните запрос или добавьте работу кнопкой ниже.'
              : 'Найдите работу ниже или выберите из частых.'}
          </Muted>
        )}
        {works.shown.map(row => (
          <WorkVolume
            key={row.object_work_id}
            work={row}
            price={prices[row.object_work_id] ?? row.price}
            // An owner's prices hold on his object, whatever the record had.
            offered={isCrewObject ? null : offeredFor(row)}
            volume={entry.qty[row.object_work_id] ?? ''}
            isProposed={works.proposed.has(row.object_work_id)}
            isJustPicked={row.object_work_id === justPicked}
            changeWorks={changeWorks}
            takePrice={takePrice}
            remove={isRemovable(row.object_work_id) ? remove : null}
          />
        ))}
        {isEdit && !isCrewObject && (
          <TextLink
            title="Цена не та? Поправьте в прайсе объекта"
            onPress={() => router.push({pathname: '/object/[id]/price', params: {id: objectId}})}
          />
        )}
        {showsAll ? (
          <Button
            title="Свернуть список"
            kind="secondary"
            onPress={() => changeList({showAll: false, filter: ''})}
          />
        ) : (
          <WorkSearch
            works={works.hidden}
            query={query}
            onSearch={setQuery}
            onOpen={id => {
              // Set in the same press that picks the work, so the row is already marked when it
              // first appears; autofocus works on mounting, not later.
              setJustPicked(id);
              changeWorks(old => pickWork(old, id));
            }}
            onShowAll={() => changeList({showAll: true})}
          />
        )}
        {!isCrewObject && (
          <Button
            title="Подтянуть работы из прайса по умолчанию"
            kind="secondary"
            onPress={pullWorks}
          />
        )}
        <Row
          label="Итого выработка"
          value={works.total === null ? '-' : formatRub(works.total)}
          strong
        />
        {!newWork && mayAdd && (
          <Button
            title={isCrewObject ? 'Предложить работу' : 'Работа, которой нет в прайсе'}
            icon="plus"
            kind="secondary"
            onPress={startNewWork}
          />
        )}
      </Card>
      {newWork && (
        <NewWorkForm
          {...(isCrewObject ? {title: 'Предложить работу', ...PROPOSAL_FORM} : OWN_WORK)}
          typed={newWork}
          onType={changed => change(old => withTypedWork(old, changed))}
          onAdd={addWork}
          qtyField
        />
      )}
      {sheet}
    </>
  );
}
