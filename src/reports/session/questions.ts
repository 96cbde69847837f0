import type {Money, Period, ReportLine} from '#/domain';
import {
  formatDate,
  formatMoment,
  formatPeriod,
  formatRub,
  kopecks,
  qtyWithUnit,
  sumKopecks,
} from '#/domain';
import type {ReportPayment} from '#/ledger/bills/billing';
import type {NeverBilled} from '#/reports/lines/never-billed';
import type {ReportChange} from '#/reports/lines/report-changes';
import {billsMore, lateSum} from '#/reports/lines/report-changes';
import type {SentPeriod} from '#/reports/records/records';
import {aheadNote} from '#/reports/records/status-texts';
import type {appAlert} from '#/ui/dialogs/app-alert';

/** Shows a dialog; a screen's own shows nothing once the screen is gone. */
export type Ask = typeof appAlert;

export interface KeptEdits {
  /** The bill reads as it was saved last. */
  isAlike: boolean;
  /** It reads again as the customer has it. */
  isBack?: boolean;
}

export function askToKeepEdits(
  ask: Ask,
  {isAlike, isBack}: KeptEdits,
  answers: {drop: () => void; keep: () => void},
): void {
  const effect = isBack
    ? 'Отчёт уже отправлен. С этими правками он снова такой, как у заказчика, и новая версия из-за них не нужна.'
    : isAlike
      ? 'Отчёт уже отправлен. Эти правки не меняют долг заказчика, и новая версия из-за них не нужна.'
      : 'Отчёт уже отправлен. Сохранённые правки сразу меняют долг заказчика; заказчику нужно будет прислать новую версию.';
  ask('Сохранить изменения?', effect, [
    {text: 'Не сохранять', style: 'destructive', onPress: answers.drop},
    {text: 'Сохранить', onPress: answers.keep},
  ]);
}

/** Who has paid since he was asked has let the rest go himself; one press must not give away what he has just read of. */
export function askToForgive(
  ask: Ask,
  {billed, paid, isUnanswered}: ReportPayment,
  forgive: () => void,
): void {
  if (!isUnanswered) return forgive();
  const rest = formatRub(kopecks(billed - paid));
  ask(`Простить ${rest}?`, 'С тех пор как отчёт отправлен, заказчик ничего не платил.', [
    {text: 'Отмена', style: 'cancel'},
    {text: 'Простить', onPress: forgive},
  ]);
}

export function askToUnaccept(ask: Ask, unaccept: () => void): void {
  ask('Снять приёмку?', 'Отчёт снова «отправлен». Долг заказчика не меняется.', [
    {text: 'Отмена', style: 'cancel'},
    {text: 'Снять', style: 'destructive', onPress: unaccept},
  ]);
}

/** A second report of the same days could never go out beside the first. */
export function askToContinue(
  ask: Ask,
  {period, billed, openSince}: {period: Period; billed: Money; openSince: string | null},
  answers: {goOn: () => void; begin: ((since: string) => void) | null},
): void {
  const {goOn, begin} = answers;
  const goesOn = openSince ? 'Учёт с тех пор войдёт в него, ваши' : 'Ваши';
  ask(
    'Есть неотправленный черновик',
    `${formatPeriod(period)}, ${formatRub(billed)}. ${goesOn} цены и строки останутся.`,
    [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Продолжить черновик', onPress: goOn},
      ...(openSince && begin
        ? [{text: `Новый с ${formatDate(openSince)}`, onPress: () => begin(openSince)}]
        : []),
    ],
  );
}

/** Of many reports the latest are enough: the others follow once these are sent. */
const MOST_VERSIONS = 3;

const sentPeriod = ({id, period}: ReportChange): SentPeriod => ({id, ...period});

/**
 * Late work belongs to the reports of its days: in a bill of its own lines it would be charged twice. What was left out
 * of one can go back there, too.
 */
export function tellNothingNew(
  ask: Ask,
  {
    versions,
    takenOut,
    changes,
    ahead,
    crewsWait,
  }: Pick<NeverBilled, 'versions' | 'takenOut' | 'changes' | 'ahead'> & {crewsWait: boolean},
  answers: {open: (id: string) => void; begin: (() => void) | null},
): void {
  const late = changes.filter(billsMore);
  const isLate = late.length > 0;
  const isWaiting = takenOut.length > 0 && answers.begin !== null;
  const toSend = [late.map(sentPeriod), versions, changes.map(sentPeriod)];
  if (!isWaiting) toSend.push(takenOut);
  const latest = (toSend.find(({length}) => length > 0) ?? []).slice(-MOST_VERSIONS);
  const named = latest.map(formatPeriod).join(' и ');
  const entered = crewsWait
    ? 'Записи бригад ждут приёмки: примите их на объекте, «От бригад», и они войдут в отчёт.'
    : 'С последнего отчёта ничего не записано.';
  const nothing = ahead ? aheadNote(ahead) : entered;
  const changed =
    changes.length > 0
      ? ` Но отчёт за ${named} ждёт новой версии: отправьте её.`
      : named && ` Работы, убранные из отчёта за ${named}, можно вернуть в нём.`;
  const left = takenOut.slice(-MOST_VERSIONS).map(formatPeriod).join(' и ');
  const waiting = isWaiting ? ` Убранное из отчёта за ${left} новый отчёт предложит добавить.` : '';
  const message = isLate
    ? `За ${named} записано ещё на ${formatRub(sumKopecks(late.map(lateSum)))}. Откройте отчёт и отправьте новую версию: что он уже оплатил, в ней зачтётся.`
    : versions.length > 0
      ? `Невыставленное относится к отправленному отчёту за ${named}: откройте его, проверьте и отправьте новую версию.${waiting}`
      : `${nothing}${changed}${waiting || ' Отчёт можно составить из своих строк.'}`;
  const begin = isWaiting ? 'Новый отчёт' : 'Отчёт из своих строк';
  ask(isLate ? 'Новое - за дни отправленного отчёта' : 'Новых работ и материала нет', message, [
    {text: 'Отмена', style: 'cancel'},
    ...latest.map(version => ({
      text: `Открыть за ${formatPeriod(version)}`,
      onPress: () => answers.open(version.id),
    })),
    ...(answers.begin ? [{text: isLate ? 'Отчёт на другое' : begin, onPress: answers.begin}] : []),
  ]);
}

export function askToDelete(ask: Ask, period: Period | null, remove: () => void): void {
  const kept = period && `${formatPeriod(period)}. Работы и материалы в учёте останутся.`;
  ask('Удалить черновик?', kept ?? undefined, [
    {text: 'Отмена', style: 'cancel'},
    {text: 'Удалить', style: 'destructive', onPress: remove},
  ]);
}

export function tellChanged(ask: Ask, billed: Money): void {
  ask(
    'Отчёт изменился',
    `В учёте появились изменения: теперь в отчёте ${formatRub(billed)}. Проверьте его и нажмите ещё раз.`,
  );
}

/** What was entered late for the days of a sent report can only go out in a new version of it. */
export const LATE_WORK = 'Записанное позже за его дни отправьте новой версией того отчёта.';

export const openOther = (other: SentPeriod) => `Открыть отчёт за ${formatPeriod(other)}`;

export function tellOverlap(ask: Ask, other: SentPeriod, open: (id: string) => void): void {
  ask(
    'Период пересекается',
    `Уже есть отчёт за ${formatPeriod(other)}. Отчёты идут подряд: поменяйте период. ${LATE_WORK}`,
    [
      {text: 'Отмена', style: 'cancel'},
      {text: openOther(other), onPress: () => open(other.id)},
    ],
  );
}

/** What is doubted is hardly ever right, and the customer would read it. */
export function askAboutDoubts(ask: Ask, doubts: string, send: () => void): void {
  const answers = [
    {text: 'Исправить'},
    {text: 'Всё верно', style: 'destructive', onPress: send},
  ] as const;
  ask('Проверьте отчёт', doubts, answers, {cancelable: true});
}

export function askWhetherSent(
  ask: Ask,
  warnings: readonly string[],
  answers: {sent: () => void; kept: () => void},
): void {
  ask(
    'Отправили заказчику?',
    `${warnings.map(text => `\u26A0\uFE0F ${text}\n\n`).join('')}Если да - отчёт станет «отправлен» и войдёт в долг заказчика. «Принят» отметите, когда заказчик согласится.`,
    [
      {text: 'Да', onPress: answers.sent},
      {text: 'Нет', onPress: answers.kept},
    ],
    // One gesture too many on the way back from the messenger is no answer: it is asked again.
    {cancelable: true},
  );
}

/** There is no way out: the version has reached the customer. */
export function askToKeepAcceptance(ask: Ask, decide: (keepAccepted: boolean) => void): void {
  ask(
    'Заказчик принял прошлую версию',
    'Новая версия - оставить отчёт принятым или пусть заказчик примет заново?',
    [
      {text: 'Пусть примет заново', onPress: () => decide(false)},
      {text: 'Оставить принятым', onPress: () => decide(true)},
    ],
  );
}

export function askToLinkAnew(ask: Ask, send: () => void): void {
  ask('Отчёт уже принят', 'Новая ссылка - новая версия: заказчик примет её по ссылке заново.', [
    {text: 'Отмена', style: 'cancel'},
    {text: 'Отправить новую версию', onPress: send},
  ]);
}

/** The user has thought better of it, and needs no message. */
export class Declined extends Error {}

/** Asks whether the report may go without these photos, which can't be read; fails if it may not. */
export type GoWithout = (uris: readonly string[]) => Promise<void>;

/** `days` are those of the work that the photos show. */
export function askToGoWithoutPhotos(ask: Ask, days: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    ask(
      'Не все фото открываются',
      `В отчёт не попадут фото за ${days.map(formatDate).join(', ')}: здесь их не прочитать.`,
      [
        {text: 'Отмена', style: 'cancel', onPress: () => reject(new Declined())},
        {text: 'Отправить без них', onPress: resolve},
      ],
    );
  });
}

export function tellLinkStaysOpen(ask: Ask): void {
  ask(
    'Отзыв ожидает подключения',
    'Старая ссылка пока доступна. Приложение повторит отзыв при появлении связи.',
  );
}

export function tellLinkLost(ask: Ask): void {
  ask(
    'Ссылку отправил другой телефон',
    'Закрыть её отсюда нельзя, поэтому отправка пока не отменена. Предупредите заказчика и отмените её ещё раз.',
  );
}

export function tellAcceptedMeanwhile(ask: Ask, by: string | null, at: string): void {
  ask(
    'Заказчик уже принял отчёт',
    `${by ? `${by}, ` : ''}${formatMoment(at)}. Отправка не отменена: отчёт остаётся принятым. Если в нём ошибка, исправьте её и отправьте новую версию.`,
  );
}

export function askToWithdraw(
  ask: Ask,
  {period, isLink, isVerbal}: {period: Period; isLink: boolean; isVerbal: boolean},
  withdraw: () => void,
): void {
  const file = isVerbal
    ? ''
    : ' Файл, который уже ушёл заказчику, у него останется - предупредите.';
  const link = isLink
    ? ', ссылка будет отозвана после подключения к серверу; без сети она пока доступна'
    : '';
  ask(
    'Отозвать отчёт?',
    `${formatPeriod(period)}. Отчёт вернётся в черновик со всеми правками${link}.${file}`,
    [
      {text: 'Не отзывать', style: 'cancel'},
      {text: 'Отозвать', style: 'destructive', onPress: withdraw},
    ],
  );
}

export function askToRemoveWork(ask: Ask, {name}: ReportLine, remove: () => void): void {
  ask(
    'Убрать работу?',
    `Добавленная здесь работа «${name}» уйдёт из отчёта и из учёта (выработка - в корзину).`,
    [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Убрать', style: 'destructive', onPress: remove},
    ],
  );
}

export function askToReturnMaterial(
  ask: Ask,
  {name, unit, qty_fact}: ReportLine,
  remove: () => void,
): void {
  ask(
    'Убрать материал из отчёта?',
    `${qtyWithUnit(qty_fact, unit)} «${name}» вернётся на склад, списание на объект отменится.`,
    [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Убрать и вернуть', style: 'destructive', onPress: remove},
    ],
  );
}

/** Billing less than was used is a discount, and a mistyped quantity is not: only the user knows. */
export function askToWriteOffAsBilled(
  ask: Ask,
  {name, unit, qty_fact, qty_billed}: ReportLine,
  correct: () => void,
): void {
  const [used, billed] = [qty_fact, qty_billed].map(qty => qtyWithUnit(qty, unit));
  ask('Исправить и списание?', `«${name}»: в отчёте ${billed}, на объект списано ${used}.`, [
    {text: `Оставить ${used}`, style: 'cancel'},
    {text: `Списать ${billed}`, onPress: correct},
  ]);
}
