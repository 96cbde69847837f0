/*
 * Gathers in one list the jobs, drafts and leftovers that wait for the user, and lets the queue be
 * pushed by hand. A single database query reads the items together with the titles and draft texts
 * made from them, and the cards below only draw what they are handed. A tap on a job goes through
 * the action from useJobActions, which recounts attention once the job was sent or is gone. The
 * cards defined here draw nothing for an empty list, so a heading never stands alone.
 */
import {router} from 'expo-router';
import {Fragment} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {DraftPoolList} from '#/entry/drafts/DraftPoolList';
import {toIsoDate} from '#/domain';
import type {LeftBehind} from '#/entry/object/what-waits';
import {changedBills, leftBehind} from '#/entry/object/what-waits';
import {PendingImportCard} from '#/entry/price/PendingImportCard';
import {returnedReports} from '#/ledger/crews/returned-reports';
import {hideFinding} from '#/ledger/dismissed-findings';
import type {Job} from '#/ledger/jobs/jobs';
import {endWaits, unreadRecording} from '#/ledger/jobs/jobs';
import {billedSum} from '#/reports/list/object-reports';
import {liveReport} from '#/reports/records/records';
import type {UnsentReport} from '#/server/attention/attention';
import {attentionCounts, attentionItems, attentionTotal} from '#/server/attention/attention';
import {recountAttention, useAttentionCounts} from '#/server/attention/attention-counts';
import {pendingImportCount} from '#/server/attention/price-imports';
import {hasAiConsent, requireAiConsent} from '#/server/identity/ai-consent';
import {useWorkspaceQueue, useWorkspaceQueueCounts} from '#/server/queue/workspace-queue';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {ListItem} from '#/ui/kit/ListItem';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {RecordingPlayer} from '#/widgets/voice/RecordingPlayer';
import {jobSubtitle, jobTitles, reportDraftTexts} from './job-texts';
import {useJobActions} from './useJobActions';

const RUN_NOW = 'Разобрать сейчас';
/**
 * A constant rather than a fresh [] in the component, so the placeholder keeps its identity from
 * one render to the next.
 */
const NOTHING_LEFT: LeftBehind[] = [];

/** Everything that waits for the user, or that the app still owes the server. */
export function JobsScreen() {
  const db = useWorkspaceDb();
  const queue = useWorkspaceQueue();
  const queueCounts = useWorkspaceQueueCounts();
  const attention = useAttentionCounts();
  // Items and titles come from the same run, so the jobs on the cards and the keys of the title
  // map can't drift apart.
  const [{items, titles, reportDrafts}] = useDbQuery(() => {
    const items = attentionItems(db);
    const returned = returnedReports(db);
    // A draft that was not returned has no entry in the map. The undefined that get gives then
    // makes reportDraftTexts fall back to its own "не отправлен".
    const reportDrafts = items.reportDrafts.map(draft => ({
      ...draft,
      ...reportDraftTexts(draft, billedSum(db, liveReport(db, draft.id)), returned.get(draft.id)),
    }));
    const {confirm, failed, limited, processing, queued} = items;
    // These are the five lists that the JobsCards below show. A list added there must be added
    // here too: the card reads titles with a `!`, so the type checker would not notice the missing
    // text.
    const jobs = [confirm, failed, limited, processing, queued].flat();
    // Called once outside the loop, because each call reads the object names from the database.
    const titleOf = jobTitles(db);
    const titles = Object.fromEntries(jobs.map(job => [job.id, titleOf(job)]));
    return {items, titles, reportDrafts};
  }, [db]);
  // The day is taken when the query runs and is not among its dependencies, so a date change alone
  // does not run it again.
  const [left] = useDbQuery(() => leftBehind(db, toIsoDate(new Date())), [db], {
    untilSettled: NOTHING_LEFT,
  });
  const [changed] = useDbQuery(() => changedBills(db), [db], {untilSettled: NOTHING_LEFT});
  const [hasConsent] = useDbQuery(() => hasAiConsent(appDb));
  const cards = {titles, hasConsent, actionOf: useJobActions(recountAttention)};
  const refreshTeam = useScreenRefresh();
  // Both recounts come last, so that they count what the refresh, the queue run and the import
  // check have left behind.
  const refresh = async () => {
    await refreshTeam();
    // The count is read from the queue itself, after the await. The queueCounts of the render
    // would still hold the number from before the refresh.
    if (queue.getSnapshot().waiting > 0) await queue.runQueue();
    await pendingImportCount(true);
    queue.refreshQueueCounts();
    recountAttention();
  };

  // Consent is required before the waits are ended: if that check throws, endWaits is not reached.
  // The queue is run only when attempt reports success, and attention is recounted after the run
  // is over.
  const runNow = () => {
    const send = () => {
      requireAiConsent(appDb);
      endWaits(db, seedDeps);
    };
    if (attempt(send)) void queue.runQueue().then(recountAttention);
  };
  const askToHide = (key: string) =>
    appAlert('Скрыть напоминание?', 'Вернётся, только если изменится.', [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Скрыть', onPress: () => attempt(() => hideFinding(db, key, seedDeps))},
    ]);
  const isWaiting = queueCounts.waiting > 0;
  // Added to the check for the "all done" note, since attentionTotal is given only the items and
  // the import count and knows nothing of these two lists.
  const onObjects = left.length + changed.length;
  return (
    <>
      <Screen onRefresh={refresh} bottom={isWaiting ? 'stackFab' : undefined}>
        {attentionTotal(attentionCounts(items, attention.imports)) === 0 && onObjects === 0 && (
          <Card>
            <Muted>Всё сделано, ничего не ждёт.</Muted>
          </Card>
        )}
        <JobsCard title="Готово - подтвердите" jobs={items.confirm} {...cards} />
        <DraftPoolList drafts={items.outputDrafts} />
        <ReportDraftsCard drafts={reportDrafts} />
        <LeftBehindCard title="Отчёты ждут исправления" left={changed} />
        <LeftBehindCard title="На закрытых объектах" left={left} onHide={askToHide} />
        <PendingImportCard />
        <JobsCard title="Не разобрано" jobs={items.failed} {...cards} />
        <JobsCard title="Ждёт лимита плана" jobs={items.limited} {...cards} />
        <JobsCard title="Разбирается" jobs={items.processing} {...cards} />
        <JobsCard title="В очереди" jobs={items.queued} {...cards} />
      </Screen>
      {isWaiting && (
        <Fab inStack title={RUN_NOW} main={{icon: 'sparkles', label: RUN_NOW, onPress: runNow}} />
      )}
    </>
  );
}

type JobsCardProps = {
  title: string;
  jobs: readonly Job[];
  /**
   * Keyed by job id; there must be an entry for each job in `jobs`.
   */
  titles: Readonly<Record<string, string>>;
  /**
   * Serves only the subtitle. The tap handler reads the consent again, so a stale value here
   * changes the wording but not the action.
   */
  hasConsent: boolean;
  actionOf: ReturnType<typeof useJobActions>;
};

function JobsCard({title, jobs, titles, hasConsent, actionOf}: JobsCardProps) {
  if (jobs.length === 0) return null;
  return (
    <Card>
      <Title>{title}</Title>
      {jobs.map(job => {
        // When there is a recording to hear, its player stands under the row, outside the
        // ListItem, so that playing it does not trigger the row's action.
        const recording = unreadRecording(job);
        return (
          <Fragment key={job.id}>
            <ListItem
              title={titles[job.id]!}
              subtitle={jobSubtitle(job, hasConsent)}
              danger={job.status === 'failed'}
              onPress={actionOf(job)}
            />
            {recording && <RecordingPlayer uri={recording} />}
          </Fragment>
        );
      })}
    </Card>
  );
}

/**
 * The draft's own fields stay in the row beside the title and subtitle, because opening it needs
 * its id and objectId.
 */
type UnsentReportRow = UnsentReport & ReturnType<typeof reportDraftTexts>;

function ReportDraftsCard({drafts}: {drafts: readonly UnsentReportRow[]}) {
  if (drafts.length === 0) return null;
  const open = ({objectId, id}: UnsentReport) =>
    router.push({pathname: '/report/[objectId]/[id]', params: {objectId, id}});
  return (
    <Card>
      <Title>{`Черновики отчётов (${drafts.length})`}</Title>
      {drafts.map(draft => (
        <ListItem
          key={draft.id}
          title={draft.title}
          subtitle={draft.subtitle}
          onPress={() => open(draft)}
        />
      ))}
    </Card>
  );
}

type LeftBehindCardProps = {
  title: string;
  left: readonly LeftBehind[];
  /**
   * Without it the rows get no button for hiding. The reports that wait for correction are shown
   * that way.
   */
  onHide?: (key: string) => void;
};

/** What is still to be done, by object. */
function LeftBehindCard({title: heading, left, onHide}: LeftBehindCardProps) {
  if (left.length === 0) return null;
  // The card's own title was renamed to heading above, because each row brings a title of its own.
  return (
    <Card>
      <Title>{heading}</Title>
      {left.map(({key, title, note, route}) => (
        <Fragment key={key}>
          <ListItem title={title} subtitle={note} onPress={() => router.push(route)} />
          {onHide && <Button title="Скрыть" kind="secondary" onPress={() => onHide(key)} />}
        </Fragment>
      ))}
    </Card>
  );
}
