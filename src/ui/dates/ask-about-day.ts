import {daysSince, formatDate, isYearDoubtful, localNoon, toIsoDate} from '#/domain';
import {askDespite} from '#/ui/dialogs/ask-despite';

const EFFECTS = {
  record: 'Запись войдёт в отчёты только с указанного дня.',
  payment:
    'В «Деньги» сумма войдёт указанным днём, а долг, если это его оплата, уменьшится уже сейчас.',
};

/** A receipt is photographed within weeks: one that seems older was mostly misread. */
const OLDEST_PAPER = 31;

interface DayOnObject {
  /** When the paper was that the day was read on. */
  photographed?: string | null;
  /** Long before what else was entered there. */
  isEarly?: boolean;
}

/** For the button that books what was done or paid on a day: one to come, or a year ago, is mostly a slip. */
export function askAboutDay(
  day: string | null | undefined,
  book: () => void,
  booked: keyof typeof EFFECTS = 'record',
  {photographed, isEarly = false}: DayOnObject = {},
): void {
  if (!day) return book();
  const now = new Date();
  const today = toIsoDate(now);
  const ask = (title: string, effect: string) =>
    askDespite(
      title,
      [`Указано ${formatDate(day)}, а сегодня ${formatDate(today)}. ${effect}`],
      {text: 'Сохранить всё равно', onPress: book},
      {mend: 'Исправить дату'},
    );
  if (day > today) ask('Этот день ещё не наступил', EFFECTS[booked]);
  else if (photographed && daysSince(day, localNoon(photographed)) > OLDEST_PAPER)
    ask('Дата чека верная?', 'Расход войдёт в «Деньги» указанным днём.');
  else if (isYearDoubtful(day, now)) ask('Год верный?', 'Запись войдёт в прошлый год.');
  else if (isEarly) ask('Дата верная?', 'Запись войдёт в тот месяц.');
  else book();
}
