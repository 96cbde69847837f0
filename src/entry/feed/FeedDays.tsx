/*
 * Turns days of events into the flat rows of a long screen, drawn as one card a day. Record
 * statuses are read from the database in the same render as the rows, and each event finds its own
 * by key. A new table version leads to a fresh read, and the new statuses rebuild the rows.
 * Scroll, header and foot are left to the screen component, which gets the remaining props
 * untouched.
 */
import type {ReactElement, ReactNode} from 'react';
import {useMemo} from 'react';
import {View} from 'react-native';
import {RECORD_STATUS_TABLES} from '#/crews/records/BrigadeRecordStatus';
import {formatDate, formatRub} from '#/domain';
import type {FeedDay} from '#/ledger/feeds/events';
import {journalTotals} from '#/ledger/feeds/journal';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {cardSlices} from '#/ui/kit/Card';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Row} from '#/ui/kit/Row';
import type {ScreenOptions} from '#/ui/kit/ScreenFrame';
import {Body, Muted} from '#/ui/kit/Text';
import {useFlushOnBlur} from '#/ui/undo/usePendingDelete';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {EditableEvent} from './EditableEvent';
import {eventKey, placeAbove} from './feed-days';
import type {RecordStates} from './record-states';
import {recordStates} from './record-states';
import {useDaysLeft} from './useDaysLeft';

type FeedDaysProps = ScreenOptions & {
  days: readonly FeedDay[];
  /** The object that the screen is about. */
  objectId: string | null;
  /**
   * Puts the place above each event that has one, for feeds that aren't about a single object.
   */
  showPlace?: boolean;
  /** Stands above the days. */
  children?: ReactNode;
  foot?: ReactNode;
  onEnd?: () => void;
};

/** A screen with a feed: a card a day, however many there are. */
export function FeedDays({days, objectId, showPlace = false, ...screen}: FeedDaysProps) {
  // Rows are built from this result but statuses are read for `days`, so a change in `left` alone
  // rebuilds the rows without another database read.
  const left = useDaysLeft(days);
  useFlushOnBlur();
  const db = useWorkspaceDb();
  const version = useTableVersion(RECORD_STATUS_TABLES);
  // Read with the days: a chip that came later would move the lines below it from under the finger.
  const states = useMemo(
    () => recordStates(db, days),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the last says when to read again
    [db, days, version],
  );
  // Each day adds several rows to one list, so a day isn't a single element of the list.
  const rows = useMemo(
    () => left.flatMap(day => dayRows(day, states, {objectId, showPlace})),
    [left, states, objectId, showPlace],
  );
  return <LongScreen rows={rows} {...screen} />;
}

type DayOptions = Pick<FeedDaysProps, 'objectId' | 'showPlace'>;

/**
 * The head and the events are handed over together, to be cut as parts of one card. An event's key
 * serves both React and the status lookup, so `states` has to be keyed by the same `eventKey`. An
 * event with its own `at` passes on that object; the screen's object is used only when `at` is
 * missing.
 */
function dayRows(
  day: FeedDay,
  states: RecordStates,
  {objectId, showPlace}: DayOptions,
): ReactElement[] {
  return cardSlices([
    <DayHead key={day.date} day={day} />,
    ...day.events.map(event => {
      // Either false or an empty place ends in null below, so no bare text reaches the View.
      const place = showPlace && placeAbove(event);
      return (
        <View key={eventKey(event)}>
          {place ? <Muted>{place}</Muted> : null}
          <EditableEvent
            e={event}
            state={states[eventKey(event)]}
            objectId={event.at ? event.at.objectId : objectId}
          />
        </View>
      );
    }),
  ]);
}

function DayHead({day}: {day: FeedDay}) {
  // The totals helper takes a list of days, so the one day is wrapped in an array. A day without
  // paid work shows its date alone instead of a zero sum.
  const {work} = journalTotals([day]);
  const date = formatDate(day.date);
  return work > 0 ? <Row strong label={date} value={formatRub(work)} /> : <Body bold>{date}</Body>;
}
