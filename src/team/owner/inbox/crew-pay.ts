import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {formatRub} from '#/domain';
import {recordOrigins} from '#/ledger/crews/origins';
import {isAccepted} from '#/ledger/crews/revisions';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {crewsShare} from '#/team/owner/apply/labor';
import {inboxViews} from './stored-requests';

/** What a crew has coming for a record of the owner's books that was made from its request. */
interface CrewPay {
  requestId: string;
  crew: string;
  amount: Money;
  /** A report of the crew lists it: only the server knows whether that is accepted already. */
  inReport: boolean;
  isWork: boolean;
}

/** From which a record of the owner's books was made; null for his own records. */
export function acceptedRequest(db: Database, recordId: string): OwnerRequest | null {
  const origin = recordOrigins(db, [recordId]).get(recordId);
  const [request] = origin?.member_id ? inboxViews(db, {requestId: origin.request_id}) : [];
  return request && isAccepted(request) ? request : null;
}

export function crewPay(db: Database, recordId: string): CrewPay | null {
  const request = acceptedRequest(db, recordId);
  if (!request) return null;
  const crew = request.brigade ? `бригада «${request.brigade}»` : 'бригада';
  const inReport = Boolean(request.report_id);
  const isWork = request.kind === 'work';
  return {requestId: request.id, crew, amount: crewsShare(request), inReport, isWork};
}

const NOT_CHANGED_HERE = 'Правка и удаление здесь этого не меняют.';
const WRONG_OBJECT = 'Не тот объект? Его можно поправить прямо здесь.';
const WRONG_ZONE = 'Не тот объект или зона? Их можно поправить прямо здесь.';
const TO_UNDO = 'Чтобы изменить и оплату, отмените приёмку в записи бригады.';
const BILLED =
  'Ошибка в объёме? Запись уже в отчёте бригады: сначала откройте запись бригады, там сказано, что можно.';

/** To be read before the record is changed. */
export function crewPayText({crew, amount, inReport, isWork}: CrewPay): string {
  if (amount === 0 && !isWork) return `Запись прислала ${crew}.`;
  const place = isWork ? WRONG_ZONE : WRONG_OBJECT;
  const advice = inReport ? BILLED : TO_UNDO;
  return `Запись прислала ${crew} и получит за неё ${formatRub(amount)}. ${NOT_CHANGED_HERE} ${place} ${advice}`;
}
