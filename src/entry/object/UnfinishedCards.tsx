/*
 * Puts what is unfinished on an object into cards: output drafts, voice recordings not yet worked
 * through, receipts, report drafts and reports whose work has changed. The lists come ready in
 * `data` and don't depend on each other; an empty one adds nothing. A press leads to where the
 * thing is finished, and only an output draft can also be discarded, by a long press. `draftTitle`
 * and `draftNote` choose the words for those drafts by how far they have got.
 */
import {router} from 'expo-router';
import {capitalized, formatPeriod, formatRub} from '#/domain';
import {DRAFT_KIND_LABEL} from '#/entry/drafts/draft-texts';
import {useDiscardOutputDraft, useOpenOutputDraft} from '#/entry/drafts/output-draft-actions';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {draftSavedLabel} from '#/ledger/output/draft-pool';
import type {ReportChange} from '#/reports/lines/report-changes';
import {changeTexts} from '#/reports/lines/report-changes';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {NoticeCard} from './NoticeCard';
import type {ObjectCardData} from './object-card-data';

/** What was begun on the object, and the reports that no longer match its work. */
export function UnfinishedCards({data}: {data: ObjectCardData}) {
  // Both hooks are called once up here, since a hook can't be called inside the loop over the
  // drafts; the functions they return can.
  const openDraft = useOpenOutputDraft();
  const discardDraft = useDiscardOutputDraft();
  // Serves report drafts and changed reports alike: the report gives its own id, and the object's
  // comes from the card.
  const openReport = (id: string) =>
    router.push({pathname: '/report/[objectId]/[id]', params: {objectId: data.object.id, id}});
  // Voice recordings share one card with their count and times, while the other lists give a card
  // to each entry. Receipts are keyed by their text, so two of them must not read the same. A
  // report draft with `returned` set shows that text as its state; with null it is told as not
  // sent.
  return (
    <>
      {data.drafts.map(draft => (
        <NoticeCard
          key={draft.key}
          title={draftTitle(draft)}
          note={draftNote(draft)}
          onPress={() => openDraft(draft)}
          onLongPress={() => discardDraft(draft)}
          hint="Долгое нажатие - удалить черновик"
        />
      ))}
      {data.unheard.length > 0 && (
        <NoticeCard
          title={`Записи голоса не разобраны: ${data.unheard.length}`}
          note={`${data.unheard.map(job => draftSavedLabel(job.created_at)).join(', ')} - работ с них в учёте ещё нет.`}
          onPress={() => router.push('/jobs')}
        />
      )}
      {data.receipts.map(({text, way}) => (
        <NoticeCard
          key={text}
          title={text}
          note="Материала с них в учёте ещё нет - нажмите, чтобы проверить."
          onPress={() => router.push(way.route)}
        />
      ))}
      {data.reportDrafts.map(({id, period, billed, returned}) => (
        <NoticeCard
          key={id}
          title={`${returned ? 'Отчёт вернули' : 'Черновик отчёта'} · ${formatPeriod(period)} · ${formatRub(billed)}`}
          note={`${capitalized(returned ?? 'не отправлен')} - нажмите, чтобы продолжить.`}
          onPress={() => openReport(id)}
        />
      ))}
      {data.changedReports.map(change => (
        <ChangedReport key={change.id} change={change} onOpen={() => openReport(change.id)} />
      ))}
    </>
  );
}

type ChangedReportProps = {change: ReportChange; onOpen: () => void};

/**
 * Here the report opens by a button, and the card itself doesn't react to a press.
 */
function ChangedReport({change, onOpen}: ChangedReportProps) {
  const {title, note} = changeTexts(change);
  return (
    <Card>
      <Body danger>{title}</Body>
      <Muted>{note}</Muted>
      <Button title="Открыть отчёт" kind="secondary" onPress={onOpen} />
    </Card>
  );
}

/**
 * Text in `left` takes the place of the whole title. Otherwise the parts are joined by dots, and a
 * null `total` leaves the sum out: a draft of 5000 ends with that sum, one without a total ends
 * with its label. A total of zero is still printed.
 */
function draftTitle({kind, label, total, left}: OutputDraftEntry): string {
  if (left) return left;
  const sum = total === null ? [] : [formatRub(total)];
  return ['Черновик выработки', DRAFT_KIND_LABEL[kind], label, ...sum].join(' · ');
}

/**
 * The order of the checks matters: `left` goes first because the work of such a draft is already
 * in the books, so calling it not posted would be untrue. `started` is looked at only for drafts
 * that aren't manual.
 */
function draftNote(draft: OutputDraftEntry): string {
  if (draft.left) return 'Работы уже проведены - нажмите, чтобы внести.';
  if (draft.kind === 'manual') return 'Не проведён - нажмите, чтобы продолжить.';
  return draft.started
    ? 'Вы начали проверять и вышли - нажмите, чтобы продолжить и провести.'
    : 'Голос разобран, ждёт проверки - нажмите, чтобы провести.';
}
