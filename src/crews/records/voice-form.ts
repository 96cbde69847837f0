import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {formatQty, roundQty} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, confirmJob, jobResult, namedDay} from '#/ledger/jobs/jobs';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {requireVolumes} from '#/ledger/output/outputs';
import {saveDraftTx} from '#/team/member/drafts/free-drafts';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import {memberObject} from '#/team/member/mirror/member-objects';
import {draftNames} from '#/team/member/routing/targets';
import type {CrewWork, DraftLine, UnmatchedItem} from '#/team/member/routing/work-lines';
import {
  mergeLines,
  unmatchedNote,
  voiceToMemberDraft,
  workLine,
  worksOf,
} from '#/team/member/routing/work-lines';
import {FormError} from '#/ui/errors/form-error';
import {requireSendable, typedNumber} from './draft-form';

export interface UnmatchedEntry extends UnmatchedItem {
  /** The work chosen for it; null while it goes into the note. */
  ref: string | null;
  typed: string;
}

/** What is typed into the form of a dictated record for the owner, but for its date. */
export interface VoiceEntry {
  transcript: string;
  lines: (DraftLine & {typed: string})[];
  unmatched: UnmatchedEntry[];
  note: string;
  /** Of what he has recorded before, some was corrected: that is no new work. */
  isCorrecting: boolean;
}

export interface VoiceRecord {
  date: string;
  items: DraftLine[];
  note: string;
}

export function voiceEntry(object: Pick<MemberObject, 'view'>, result: unknown): VoiceEntry {
  const heard = VoiceOutputResultSchema.safeParse(result).data ?? {
    items: [],
    transcript: '',
    room: null,
  };
  // The owner gets one record, which has one room.
  const rooms = new Set([...heard.items.map(({room}) => room), heard.room]);
  const items = heard.items.filter(line => !line.is_correction);
  const isCorrecting = items.length < heard.items.length;
  const {lines, unmatched, transcript} = voiceToMemberDraft(object, {...heard, items});
  const correction = isCorrecting && `Поправка к записанному раньше: «${transcript}»`;
  const typed = (qty: number) => (qty === 0 ? '' : formatQty(qty));
  return {
    transcript,
    lines: lines.map(line => ({...line, typed: typed(line.qty)})),
    unmatched: unmatched.map(item => ({...item, ref: null, typed: typed(item.qty)})),
    note: [[...rooms].filter(Boolean).join(', '), correction].filter(Boolean).join('. '),
    isCorrecting,
  };
}

/** The day with which the form opens. */
export function voiceDay(job: Job): string {
  const {data: heard} = VoiceOutputResultSchema.safeParse(jobResult(job));
  return namedDay(heard?.work_date, capturedOn(job));
}

function listedWork(works: readonly CrewWork[], ref: string): CrewWork {
  const work = works.find(({id}) => id === ref);
  if (!work) throw new FormError('Этой работы уже нет в прайсе объекта - выберите другую');
  return work;
}

/** `date` is null while its field names no day. */
export function voiceRecord(
  date: string | null,
  {lines, unmatched, note, isCorrecting}: VoiceEntry,
  works: readonly CrewWork[],
): VoiceRecord {
  if (!date) throw new FormError('Проверьте дату');
  const worked = [...lines, ...unmatched].flatMap(line => {
    if (!line.ref) return [];
    // A heard work goes by clearing its volume; one that was chosen for what he said is meant.
    const isMeant = line.typed.trim() !== '' || 'said' in line;
    const qty = roundQty(typedNumber(line.typed) ?? 0);
    return isMeant ? {work: listedWork(works, line.ref), qty} : [];
  });
  requireVolumes(worked.flatMap(({work, qty}) => (qty > 0 ? [] : work.name)));
  const items = mergeLines(worked.map(({work, qty}) => workLine(work, qty)));
  if (items.length === 0) {
    throw new FormError(
      isCorrecting
        ? 'Новых работ не названо. Поправку внесите в свою прежнюю запись, а эту отбросьте'
        : 'Нет работ из прайса объекта: выберите работу для сказанного',
    );
  }
  requireSendable(items);
  const noted = unmatched.filter(item => item.ref === null);
  return {date, items, note: unmatchedNote(noted, note)};
}

export function sendQuestion(objectName: string, {items, note}: VoiceRecord): string {
  return [
    objectName,
    items.map(({label, qty}) => `${label}: ${formatQty(qty)}`).join('\n'),
    note,
    'В ваш учёт запись не попадёт. Без связи - уйдёт, когда связь появится.',
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Saves the draft in place of the job, once. */
export function sendVoiceRecord(
  db: Database,
  jobId: string,
  object: MemberObject,
  record: VoiceRecord,
  deps: ServiceDeps,
): void {
  const {space, object_id} = object;
  // The price list may have changed while the question stood open.
  const works = worksOf(memberObject(db, space, object_id));
  record.items.forEach(({ref}) => listedWork(works, ref));
  const body = {...record, customer: false, files: [], ...draftNames(object)};
  confirmJob(db, jobId, tx => saveDraftTx(tx, {space, object_id, kind: 'work', body}, deps), deps);
}
