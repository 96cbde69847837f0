/*
 * Lists the workspace's objects under status tabs, with money totals for the rows on show and a
 * button that adds a new one. A filter and a sort flag form one view state; the query reads
 * objects of every status, narrows them by the filter, and only then joins finances and owners to
 * what is left. Rows and totals both come from that one result, so the card adds up exactly the
 * objects listed beneath it. The route parameters can force the view over to debts.
 */
import {router} from 'expo-router';
import {useEffect, useState} from 'react';
import type {Database} from '#/db/database';
import {OBJECT_STATUSES} from '#/domain';
import {objectOwners} from '#/ledger/crews/links';
import {OBJECT_STATUS_LABEL} from '#/ledger/labels';
import {getObjectsFinance} from '#/ledger/objects/object-finance';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjects} from '#/ledger/objects/objects';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {TEAM_LIVE_SLOW_MS} from '#/team/passes/live-schedule';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {FolderTabs} from '#/ui/kit/FolderTabs';
import {LongScreen} from '#/ui/kit/LongScreen';
import {StatGrid} from '#/ui/kit/StatGrid';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useMemberMarks} from '#/widgets/crews/member-marks';
import {useBrigadeMap} from '#/widgets/crews/useBrigadeMap';
import {useTeamAvailable} from '#/widgets/crews/useTeamAvailable';
import {MemberObjectsSection} from './MemberObjectsSection';
import type {ObjectFilter} from './object-totals';
import {largestDebtsFirst, ofStatus, totalCells} from './object-totals';
import {ObjectRow} from './ObjectRow';

/**
 * The order here is the order of the tabs. Labels of real statuses come from the shared table;
 * only «Все», which is no status, is worded here.
 */
const FILTERS: readonly {value: ObjectFilter; label: string}[] = [
  {value: 'active', label: OBJECT_STATUS_LABEL.active},
  {value: 'all', label: 'Все'},
  {value: 'done', label: OBJECT_STATUS_LABEL.done},
  {value: 'archived', label: OBJECT_STATUS_LABEL.archived},
];

/** The money of all objects there ever were is only added up when they are shown. */
function withFinance(db: Database, objects: readonly BuildingObject[]) {
  // Finances are fetched for all rows in one call and then looked up by id, instead of one call
  // for each row.
  const finances = getObjectsFinance(
    db,
    objects.map(object => object.id),
  );
  const owners = objectOwners(db);
  return objects.map(object => {
    // The ! counts on an entry for each id passed above. Spreading undefined would not throw: it
    // would leave a finance holding nothing but the owner, and the totals and the sort by debt
    // would work on undefined. An object without an entry in owners gets an undefined owner.
    const finance = {...finances.get(object.id)!, owner: owners.get(object.id)};
    return {...object, finance};
  });
}

/**
 * Both fields are set together, so that choosing a tab also drops the order by debt.
 */
type ObjectsView = {filter: ObjectFilter; byDebt: boolean};

const IN_WORK: ObjectsView = {filter: 'active', byDebt: false};
/**
 * Debts are looked for under all statuses, since a finished or archived object can still have one.
 */
const DEBTS: ObjectsView = {filter: 'all', byDebt: true};

type ObjectsScreenProps = {
  /** "debts" shows all objects, those with open debts first. */
  show?: string;
  /** Changes with every opening, so that the same way here works twice. */
  at?: string;
};

export function ObjectsScreen({show, at}: ObjectsScreenProps) {
  const db = useWorkspaceDb();
  const [{filter, byDebt}, setView] = useState<ObjectsView>(show === 'debts' ? DEBTS : IN_WORK);
  // The initial state covers the first opening only; this covers a screen that is already mounted.
  // With any other show the view stays as the user left it.
  useEffect(() => {
    if (show === 'debts') setView(DEBTS);
  }, [show, at]);
  // The full list is returned beside the rows because the tabs count every status, whichever is
  // chosen. The filter travels with its rows, so that showing the status on a row depends on the
  // filter those rows were read with.
  const [{objects, shown}] = useDbQuery(() => {
    const listed = listObjects(db, OBJECT_STATUSES);
    const rows = withFinance(db, ofStatus(listed, filter));
    return {objects: listed, shown: {filter, rows: byDebt ? largestDebtsFirst(rows) : rows}};
  }, [db, filter, byDebt]);
  const refresh = useTeamLive({every: TEAM_LIVE_SLOW_MS});
  const teamAvailable = useTeamAvailable();
  const memberMarks = useMemberMarks();
  const crews = useBrigadeMap();

  return (
    <>
      <LongScreen
        bottom="fab"
        onRefresh={refresh}
        foot={<MemberObjectsSection />}
        rows={shown.rows.map(object => (
          <ObjectRow
            key={object.id}
            object={object}
            showStatus={shown.filter === 'all'}
            teamAvailable={teamAvailable}
            hasCrews={(crews.get(object.id)?.length ?? 0) > 0}
            mark={memberMarks.get(object.id)}
          />
        ))}
      >
        <FolderTabs
          options={FILTERS.map(option => ({
            ...option,
            count: ofStatus(objects, option.value).length,
          }))}
          value={filter}
          onChange={chosen => setView({filter: chosen, byDebt: false})}
        />
        <Card>
          {shown.rows.length > 0 ? (
            <StatGrid cells={totalCells(shown.rows.map(object => object.finance))} />
          ) : (
            <Muted>
              Здесь пусто. Новый объект - кнопка «+» внизу; он получит копию вашего прайса, цены на
              нём правятся отдельно.
            </Muted>
          )}
        </Card>
      </LongScreen>
      <Fab
        main={{icon: 'plus', label: 'Новый объект', onPress: () => router.push('/object/new')}}
      />
    </>
  );
}
