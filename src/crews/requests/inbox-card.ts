import {earlierPay} from '#/crews/rates/changed-rates';
import {formatRub} from '#/domain';
import {hasOpenUndo} from '#/ledger/crews/chips';
import {isAccepted} from '#/ledger/crews/revisions';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {isUnsupportedRequest} from '#/server/formats/team/requests';
import {isUnposted} from '#/team/owner/apply/outcomes';
import {entersBooks, isRepaid, unratedWorks} from '#/team/owner/apply/request-terms';
import {canConsent, termsNote} from '#/team/owner/inbox/inbox-row';
import {acceptedUnrated} from '#/team/owner/inbox/report-doubts';
import {openProposals} from '#/team/proposals/proposal';

export const IN_CREW_REPORT =
  'В отправленном отчёте бригады - принимается вместе с отчётом; править - после возврата отчёта.';

export const PROPOSALS_FIRST =
  'Сначала решите по предложенной бригадой работе - добавьте её или отклоните строку.';

export const AS_CHOSEN_BEFORE = 'Материал бригады - как вы выбрали раньше:';

const TERMS_FIXED = '. Условие зафиксировано при приёмке';
const UNTIL_BILLED = ' - изменить можно через «Отменить приёмку»';

/** What the state of a request lets the owner do with it. */
export function inboxFlags(req: OwnerRequest) {
  const pending = req.status === 'pending';
  const unsupported = isUnsupportedRequest(req);
  const accepted = isAccepted(req);
  const asked = Boolean(req.unaccept_requested_at) && !req.unaccept_answer;
  return {
    pending,
    unsupported,
    accepted,
    editable: pending && !req.report_id && !unsupported,
    /** The report that lists it decides about it. */
    inReport: pending && Boolean(req.report_id),
    consentOffered: pending && canConsent(req),
    proposalsOpen: openProposals(req).length > 0,
    /** The crew waits for an answer to its request to undo the acceptance. */
    asked: accepted && asked,
    undoOpen: accepted && hasOpenUndo(req),
    /** The owner may undo the acceptance by himself, unless the crew's report has been accepted. */
    undoable: accepted && !unsupported && !hasOpenUndo(req),
    fixing: accepted && req.fix_pending === true && req.unaccept_phase === 'requested',
    postable: isUnposted(req) && !req.unaccept_phase && !unsupported,
  };
}

/** What an acceptance will enter in the owner's books; the terms tell what stays out of them. */
export function bookingNote(req: OwnerRequest): string | null {
  const {pending, unsupported} = inboxFlags(req);
  if (!pending || unsupported || !entersBooks(req)) return null;
  if (req.kind === 'purchase' || !termsNote(req)) return 'В учёт и итоги войдёт после приёмки.';
  return req.kind === 'work'
    ? 'Работа войдёт в учёт и итоги после приёмки.'
    : 'Списание вашего материала войдёт в учёт после приёмки.';
}

/** Who paid a purchase, or what the crew earns by a work. */
export function crewMoneyNote(req: OwnerRequest): string | null {
  if (req.kind === 'work') {
    const earlier = earlierPay(req);
    const choice = earlier && `, по прежней - ${earlier}: выберете при приёмке`;
    return `бригаде по её ставке: ${formatRub(req.total ?? 0)}${choice ?? ''}`;
  }
  if (req.kind !== 'purchase' || req.paid_by !== 'member') return null;
  return isRepaid(req)
    ? 'Оплатила бригада - войдёт в отчёт бригады к компенсации'
    : 'Оплатила бригада';
}

/** An acceptance freezes the rates, and the lack of one, too. */
export function missingRateNote(req: OwnerRequest): string | null {
  const works = inboxFlags(req).pending && unratedWorks(req);
  if (!works) return acceptedUnrated(req);
  return `Ставка бригады не задана: ${works}. Если принять сейчас, за это ей ничего не начислится.`;
}

export function termsLine(req: OwnerRequest): string | null {
  const note = termsNote(req);
  if (!note || !inboxFlags(req).accepted) return note;
  return note + TERMS_FIXED + (req.report_id ? '' : UNTIL_BILLED);
}

export interface UndoTexts {
  heading: string;
  reason: string | null;
  failure: string | null;
  progress: string | null;
}

const TO_CORRECT =
  'Ошибка в записи? Отмените приёмку, поправьте запись и примите снова: изменится и то, что получит бригада.';

const IN_SENT_REPORT =
  'Запись в отчёте бригады, который ждёт приёмки. Чтобы её поправить, отмените приёмку и верните отчёт.';

const FORGOTTEN_RATE =
  'Забыли ставку? Задайте её и отмените приёмку: когда запись примется снова, оплата начислится.';

const BILLED =
  'Запись в принятом отчёте бригады: её сумма - ваш долг, приёмку уже не отменить, и в приложении этот долг не уменьшить.';

// The crew's pay comes right by its next record, and the customer's bill only by the owner's own books.
const NEXT_WORK =
  'Записано лишнее? Вычтите его из следующей записи бригады с той же работой, пока та ждёт приёмки: сойдётся оплата. Лишнего больше, чем в ней есть? Оставьте в ней 0,01, остальное вычтите из следующих. Приняв, поправьте эти работы у себя на объекте, как они сделаны: оплату это уже не изменит, а заказчик получит верный счёт. Такой работы больше не будет - договоритесь с бригадой и заплатите меньше, разница останется в долге. Начислено мало или ничего? Пусть бригада внесёт недостающее ещё раз: примите и удалите повтор у себя на объекте.';

const PAY_LESS =
  'Записано лишнее? Договоритесь с бригадой и заплатите меньше, разница останется в долге.';

// No step on the crew's record changes where it stands, and none is needed.
const WRONG_OBJECT =
  'Не тот объект? Поправьте его в своей записи на объекте: оплаты бригады это не меняет.';
const WRONG_ZONE =
  'Не тот объект или зона? Поправьте их в своей выработке на объекте: оплаты бригады это не меняет.';

/** What the owner may do about a mistake in an accepted record. */
export function correctionNote(req: OwnerRequest, isBilled: boolean): string {
  const isWork = req.kind === 'work';
  const place = isWork ? WRONG_ZONE : WRONG_OBJECT;
  if (isBilled) return `${BILLED} ${place} ${isWork ? NEXT_WORK : PAY_LESS}`;
  const rate = acceptedUnrated(req) ? `${FORGOTTEN_RATE} ` : '';
  return `${rate}${req.report_id ? IN_SENT_REPORT : TO_CORRECT} ${place}`;
}

/** Null while nobody wants the acceptance undone. */
export function undoTexts(req: OwnerRequest): UndoTexts | null {
  const {undoOpen, fixing, asked} = inboxFlags(req);
  if (!undoOpen) return null;
  const reason = req.unaccept_reason && !req.unaccept_answer ? `«${req.unaccept_reason}»` : null;
  if (fixing) {
    const progress =
      'Исправление применяется, подождите: телефон откатит прежние записи и проведёт исправленную.';
    return {heading: 'Исправление записи', reason, failure: null, progress};
  }
  return {
    heading: asked ? 'Бригада просит отменить приёмку' : 'Отмена приёмки',
    reason,
    failure: req.unaccept_phase === 'failed' ? undoFailure(req) : null,
    progress:
      req.unaccept_phase === 'requested'
        ? 'Отмена начата (например, в кабинете) - нажмите «Отменить приёмку», чтобы этот телефон откатил записи.'
        : null,
  };
}

function undoFailure({fix_failed, unaccept_error}: OwnerRequest): string {
  const error = unaccept_error ?? '';
  return fix_failed
    ? `Исправить не вышло: ${error} - повторите исправление в кабинете`
    : `Отменить не вышло: ${error}`;
}
