import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {rehearse} from '#/db/immediately';
import {paidOnDayBeside} from '#/ledger/bills/sent-report-warning';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {isBeforeLastWork} from '#/ledger/objects/objects';
import {beyondStockText} from '#/ledger/output/corrected-material';
import {onOtherObject} from '#/ledger/output/on-other-object';
import type {NewWork, RecordedWork, Repeat} from '#/ledger/output/recorded-work';
import {recordedWork, repeatOf} from '#/ledger/output/recorded-work';
import {volumeDoubts} from '#/ledger/output/unlikely-volumes';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {askAboutDay} from '#/ui/dates/ask-about-day';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import type {Help, Proceeding} from '#/ui/dialogs/ask-despite';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {useClosing} from '#/ui/hooks/useClosing';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {askAboutCount} from './ask-about-count';

interface Booking {
  /** On which the work was done. */
  day: string | null;
  /** By room; none where a record is corrected. */
  work: readonly NewWork[];
  /** What was said in another unit than it is counted in. */
  doubts?: readonly string[];
  /** Of the write-offs. */
  warnings: readonly string[];
  /** What can be done about them. */
  advice: string;
  /** The work that has taken the same material already. */
  record?: string;
  /** What was written off by hand before, and would be taken twice. */
  spent?: readonly WriteoffLine[];
  /** What the norms ask for beyond what there is. */
  lacking?: readonly WriteoffLine[];
  /** What `book` writes. */
  write: (tx: Database) => void;
  /** Writes off that much less. */
  book: (less?: readonly WriteoffLine[]) => void;
  /** Takes what stands in the books out of the form. */
  leaveOut?: (repeat: Repeat) => void;
}

/**
 * For the button that books work. That it stands in the books already is a question of its own: whoever goes on
 * although material is short has said nothing of it.
 */
export function useWorkQuestion(): (booking: Booking) => void {
  const db = useWorkspaceDb();
  const closing = useClosing();
  const askToBook = (booking: Booking) => {
    const {
      work,
      doubts = [],
      warnings,
      advice,
      record,
      spent = [],
      lacking = [],
      write,
      book,
      leaveOut,
    } = booking;
    const refusal = {rehearse: () => rehearse(db, write)};
    const askAboutMaterial = (bookIt: Booking['book']) => {
      const onlyRest = {text: 'Провести без уже списанного', onPress: () => bookIt(spent)};
      const onlyThere = {text: 'Хватило того, что есть', onPress: () => bookIt(lacking)};
      const isGuessed = spent.length === 0 && lacking.length > 0;
      const ways = spent.length > 0 ? [onlyRest] : isGuessed ? [onlyThere] : [];
      askDespite(
        'Проверьте списание',
        // What was left out with the work, no receipt writes off later.
        isGuessed ? [...warnings, beyondStockText(db, lacking)] : warnings,
        {text: 'Провести всё равно', onPress: () => bookIt(), ...refusal},
        record ? correctRecord(record) : {advice, ways},
      );
    };
    const askAboutFigures = (bookIt: Booking['book']) =>
      askAboutCount([...doubts, ...work.flatMap(volumeDoubts(db))], {
        text: 'Провести всё равно',
        onPress: () => askAboutMaterial(bookIt),
        ...refusal,
      });
    // The second of two quick presses would find what the first has booked.
    const askAboutRepeats = (
      [entered, ...others]: readonly NewWork[],
      bookIt: Booking['book'],
    ): void => {
      if (!entered) return askAboutFigures(bookIt);
      const recorded = recordedWork(db, entered);
      if (!recorded) return askAboutRepeats(others, bookIt);
      const bookAgain: Booking['book'] = taken => {
        bookIt(taken);
        const {object_id, work_date: date} = entered;
        acceptRepeated(db, {date, object_id, amount: recorded.total}, seedDeps);
      };
      askAboutRecorded(
        recorded,
        {text: 'Провести ещё раз', onPress: () => askAboutRepeats(others, bookAgain), ...refusal},
        leaveOut && {
          advice: `«Убрать повтор» ${whatIsLeft(recorded)}.`,
          ways: [{text: 'Убрать повтор', onPress: () => leaveOut(recorded)}],
        },
      );
    };
    const rooms = work.filter(one => !one.is_further);
    const entered = work.map(one => ({...one, is_part: rooms.length > 1}));
    if (closing.isBegun()) return askAboutRepeats([], book);
    const there = rooms.flatMap(one => {
      const found = onOtherObject(db, one);
      return found ? {...found, repeat: repeatOf(one)} : [];
    });
    const dropIt = {
      text: 'Убрать повтор',
      onPress: () => there.forEach(({repeat}) => leaveOut?.(repeat)),
    };
    const orHere = leaveOut ? ' Если ошибка здесь, нажмите «Убрать повтор».' : '';
    askDespite(
      'То же самое на другом объекте',
      there.map(({text}) => text),
      {text: 'Провести и здесь', onPress: () => askAboutRepeats(entered, book), ...refusal},
      {
        advice: `${there[0]?.advice}${orHere}`,
        ways: [openRecord(there[0]?.id), ...(leaveOut ? [dropIt] : [])],
      },
    );
  };
  return booking => {
    const isEarly = booking.work.some(({object_id, work_date}) =>
      isBeforeLastWork(db, object_id, work_date),
    );
    const [entered] = booking.work;
    const paid = entered && paidOnDayBeside(db, entered.object_id, entered.work_date);
    const ask = () =>
      askDespite(
        'Дата верная?',
        paid ? [paid] : [],
        {text: 'Сохранить всё равно', onPress: () => askToBook(booking)},
        {mend: 'Исправить дату'},
      );
    askAboutDay(booking.day, ask, 'record', {isEarly});
  };
}

function whatIsLeft({growth, isLess}: RecordedWork): string {
  if (growth.length > 0) return `оставит здесь только разницу: ${growth.join('; ')}`;
  const stays = '; записанное останется, а если верно новое, откройте запись и исправьте её';
  return `уберёт это отсюда${isLess ? stays : ''}`;
}

const openRecord = (editId: string | undefined): DialogButton => ({
  text: 'Открыть запись',
  onPress: () => router.push({pathname: '/output/new', params: {editId}}),
});

/** Where the norm was written off with the work, what was really used belongs there. */
export function correctRecord(record: string | undefined): Help {
  if (!record) return {};
  const advice =
    'Если на работу ушло другое количество, исправьте его в её записи, а здесь не списывайте.';
  return {advice, ways: [openRecord(record)]};
}

/** Nobody can know whether a day is told anew or what was done since. */
export function askAboutRecorded(
  {records, text}: RecordedWork,
  proceed: Proceeding,
  {advice, ways = []}: Help = {},
): void {
  const besides = `Если это сделано сверх записанного, нажмите «${proceed.text}».`;
  askDespite('Эта работа уже записана', [text], proceed, {
    advice: [advice, besides].filter(Boolean).join(' '),
    ways: [...ways, openRecord(records[0])],
  });
}
