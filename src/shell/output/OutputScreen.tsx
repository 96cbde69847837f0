/*
 * Shows the work journal of one month as a feed of days, with tabs for kind and object, the pooled
 * drafts, a calendar and a total. The month, day, object and kind held in state steer everything:
 * month, object and kind go into the database query, while the day only filters what the query has
 * returned. The calendar reports turns and taps back through two callbacks that write the same
 * state, so a new choice flows down again as a new query or a narrower list.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {formatDate, formatRub} from '#/domain';
import {DraftPoolList} from '#/entry/drafts/DraftPoolList';
import {FeedDays} from '#/entry/feed/FeedDays';
import {useDaysLeft} from '#/entry/feed/useDaysLeft';
import type {JournalQuery} from '#/ledger/feeds/journal';
import {
  getJournal,
  journalDays,
  journalObjects,
  journalTotals,
  workedDays,
} from '#/ledger/feeds/journal';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import type {MonthView} from '#/ui/dates/calendar-month';
import {laterMonths, monthOf, monthRange, monthsAround} from '#/ui/dates/calendar-month';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {FolderTabs} from '#/ui/kit/FolderTabs';
import {Row} from '#/ui/kit/Row';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {WorkCalendar} from './WorkCalendar';

type Kind = JournalQuery['kind'];

const KINDS: readonly {value: Kind; label: string}[] = [
  {value: 'all', label: 'Всё'},
  {value: 'output', label: 'Работы'},
  {value: 'material', label: 'Материалы'},
];

/**
 * Stands in the tabs for no particular object, since a tab's value is a string here; the queries
 * get null instead.
 */
const ALL_OBJECTS = '__all__';

export function OutputScreen() {
  const db = useWorkspaceDb();
  // Until the user turns to a month or a day, it is whichever is current.
  const [chosen, setChosen] = useState<MonthView | null>(null);
  const today = new Date();
  const view = chosen ?? monthOf(today);
  const [day, setDay] = useState<string | null>(null);
  const [place, setPlace] = useState(ALL_OBJECTS);
  const [kind, setKind] = useState<Kind>('all');
  const objectId = place === ALL_OBJECTS ? null : place;

  // The month enters the dependencies as two numbers because `monthOf` is called anew on each
  // render while nothing is chosen. The later months are read separately so that `monthsAround`
  // learns which days ahead hold records.
  const [{objects, journal, later, worked}] = useDbQuery(
    () => ({
      objects: journalObjects(db),
      journal: getJournal(db, {objectId, kind, ...monthRange(view)}),
      later: getJournal(db, {objectId, kind, ...laterMonths(new Date())}),
      worked: [...workedDays(db)].sort(),
    }),
    [db, view.year, view.month, objectId, kind],
  );
  const month = useDaysLeft(journal);
  // The chosen object may be gone since, and with it the tabs to choose another one.
  const offered = objects.length > 1 ? objects : [];
  // Setting state while rendering makes React render again at once, and the condition is false by
  // then, so it can't loop. With one object left there are no tabs, so a choice of that object is
  // dropped too.
  if (place !== ALL_OBJECTS && !offered.some(({id}) => id === place)) setPlace(ALL_OBJECTS);
  const [drafts] = useDbQuery(() => outputDraftPool(db, objectId), [db, objectId]);
  const refresh = useScreenRefresh();

  // The day narrows the feed and the total, but the calendar's dots are taken from `month`, so
  // they stay when a day is chosen.
  const shown = day === null ? month : month.filter(({date}) => date === day);
  return (
    <>
      <FeedDays
        days={shown}
        objectId={objectId}
        showPlace={objectId === null}
        bottom="fab"
        onRefresh={refresh}
      >
        <FolderTabs options={KINDS} value={kind} onChange={setKind} />
        {offered.length > 0 && (
          <FolderTabs
            options={[
              {value: ALL_OBJECTS, label: 'Все объекты'},
              ...offered.map(({id, name}) => ({value: id, label: name})),
            ]}
            value={place}
            onChange={setPlace}
          />
        )}
        <DraftPoolList drafts={drafts} />
        <WorkCalendar
          view={view}
          onView={setChosen}
          around={monthsAround(view, today, [...journalDays(later)])}
          selected={day}
          onSelect={date => {
            // Pins the month along with the day. Were it still null, midnight on the last of the
            // month would turn the view to the next one, and the filter by the old day would find
            // nothing.
            setChosen(view);
            setDay(date);
          }}
          marked={journalDays(month)}
          workedDates={new Set(worked)}
          firstEver={worked[0] ?? null}
        />
        <Card>
          <Summary kind={kind} day={day} {...journalTotals(shown)} />
        </Card>
      </FeedDays>
      <Fab
        main={{icon: 'mic', label: 'Надиктовать выработку', onPress: () => router.push('/voice')}}
      />
    </>
  );
}

type SummaryProps = {kind: Kind; day: string | null; work: number; count: number};

function Summary({kind, day, work, count}: SummaryProps) {
  const scope = day === null ? 'за месяц' : formatDate(day);
  return (
    <>
      {kind === 'material' ? (
        <Row strong label={`Записей ${scope}`} value={String(count)} />
      ) : (
        <Row strong label={`Выработка ${scope}`} value={formatRub(work)} />
      )}
      {count === 0 && <Muted>{nothingShown(kind, day)}</Muted>}
    </>
  );
}

/**
 * The day is checked first, so an empty day gets its own hint under each of the kinds, also under
 * materials.
 */
function nothingShown(kind: Kind, day: string | null): string {
  if (day !== null) return 'В этот день записей нет. Ещё тап по дню - весь месяц.';
  if (kind === 'material') return 'Движений материала в этом месяце нет.';
  return 'Записей в этом месяце нет. Запишите, что сделали за день, - материал спишется по нормам.';
}
