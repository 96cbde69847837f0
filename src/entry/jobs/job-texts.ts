import type {Money} from '#/domain';
import {formatDate, formatRub, toIsoDate} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {isBareDate, jobContext} from '#/ledger/jobs/jobs';
import type {UnsentReport} from '#/server/attention/attention';
import {jobWait} from '#/server/queue/job-wait';

const KIND_LABELS: Record<Job['kind'], string> = {
  voice_output: 'Голос',
  receipt: 'Чек / накладная',
  voice_receipt: 'Приход голосом',
  report_text: 'Текст отчёта',
};

const UNDER_WAY: Record<Job['kind'], string> = {
  voice_output: 'запись принята, расшифровываю · обычно до минуты',
  receipt: 'документ принят, модель читает позиции и суммы · обычно до минуты',
  voice_receipt: 'запись принята, расшифровываю приход · обычно до минуты',
  report_text: 'отправлено на разбор, обычно до минуты',
};

function isPackage(job: Job): boolean {
  const context = jobContext(job);
  const told = context?.ctx as {mode?: unknown} | null | undefined;
  return context?.kind === 'receipt' && told?.mode === 'package';
}

export function jobTitle(job: Job): string {
  const label = isPackage(job) ? 'Упаковка' : KIND_LABELS[job.kind];
  return `${label} · ${formatDate(toIsoDate(new Date(job.created_at)))}`;
}

/** When the usage limit lets the job through. */
export function limitEnd(waitUntil: string): string {
  return isBareDate(waitUntil) ? `после ${formatDate(waitUntil)}` : 'через ~30 мин';
}

export function jobSubtitle(job: Job, hasConsent: boolean): string {
  const {status, kind, error, wait_until} = job;
  if (status === 'done') return 'нажмите, чтобы проверить и провести';
  if (status === 'failed') return error || 'модель не справилась';
  if (status === 'processing') return UNDER_WAY[kind];
  if (wait_until) return `разберу ${limitEnd(wait_until)} · ручной ввод работает всегда`;
  const wait = jobWait(job, hasConsent);
  if (wait === 'consent')
    return 'сохранено на телефоне · нужно согласие на распознавание - нажмите';
  if (wait === 'server') return `сервер не справился (${error}) · скоро повторю сам`;
  return error && job.error_kind !== 'consent'
    ? `не отправилось (${error}) · повторю сам, когда будет связь`
    : 'сохранено на телефоне · отправлю на разбор, как только будет связь';
}

export function reportDraftTexts({objectName, from, to}: UnsentReport, billed: Money) {
  const dayAndMonth = (date: string) => formatDate(date).slice(0, 5);
  return {
    title: `${objectName} · ${dayAndMonth(from)} - ${dayAndMonth(to)}`,
    subtitle: `${formatRub(billed)} · не отправлен - нажмите, чтобы продолжить`,
  };
}
