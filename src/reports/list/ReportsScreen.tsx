/*
 * Shows the reports of one object and lets the user begin or continue one. The list is read at
 * once, while the slower search for reports whose books have changed comes in later and is joined
 * to it by id. The button looks for a draft to continue, then for days that were never billed,
 * then for work or expenses since the last report, and otherwise tells that there is nothing new.
 * Creating and continuing both end on the screen of the report.
 */
import {router, Stack} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Period} from '#/domain';
import {toIsoDate} from '#/domain';
import {readReportsInForce} from '#/ledger/bills/billing';
import {workAtRoomPrices} from '#/ledger/bills/room-prices';
import {waitsForOwner} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import {getObject} from '#/ledger/objects/objects';
import {startLines} from '#/reports/lines/draft-lines';
import {unbilledExpenses} from '#/reports/lines/expenses';
import type {ReportChange} from '#/reports/lines/report-changes';
import {changedReports} from '#/reports/lines/report-changes';
import {forgottenDays, linesToBill, neverBilled} from '#/reports/lines/never-billed';
import {
  continueDraft,
  createReport,
  nextReportPeriod,
  openDraft,
  withoutBegunDay,
} from '#/reports/records/records';
import {askToContinue, tellNothingNew} from '#/reports/session/questions';
import {useLinkStatuses} from '#/reports/sending/useLinkStatuses';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import type {ReportListItem} from './object-reports';
import {listObjectReports} from './object-reports';
import {ReportList} from './ReportList';

/**
 * One array for the whole module, so that the placeholder stays the same value from render to
 * render.
 */
const NONE_KNOWN: ReportChange[] = [];

/** The customer's bills of one object. */
export function ReportsScreen({objectId}: {objectId: string}) {
  const db = useWorkspaceDb();
  const {appAlert} = useWorkspaceActions();
  const [{name, reports, ofOwner}] = useDbQuery(
    () => ({
      name: getObject(db, objectId)?.name,
      reports: listObjectReports(db, objectId),
      ofOwner: isBrigadeObject(db, objectId),
    }),
    [db, objectId],
  );
  // It takes three times as long as all the rest.
  const [changes] = useDbQuery(() => changedReports(db, objectId), [db, objectId], {
    untilSettled: NONE_KNOWN,
  });
  // Until the changes are found, or where a report has none, `anew` and `crewsWait` are undefined
  // and the row shows what the books gave at first.
  const listed = reports.map(report => {
    const change = changes.find(({id}) => id === report.id);
    return {...report, anew: change?.now, crewsWait: change?.crewsWait};
  });
  const refreshLinks = useLinkStatuses(objectId);
  const refreshTeam = useScreenRefresh();
  // The links are refreshed only after `refreshTeam` has resolved; if it rejects, `then` skips
  // them.
  const refresh = () => refreshTeam().then(refreshLinks);
  const open = (id: string) =>
    router.push({pathname: '/report/[objectId]/[id]', params: {objectId, id}});
  // Without `days` the report takes the period that `createReport` works out, which is why the
  // lines come from a callback that is given the period.
  const create = useSave(
    (days?: Period) =>
      createReport(db, objectId, period => startLines(db, objectId, period), seedDeps, days),
    open,
  );
  // The id is returned because `open` needs it afterwards.
  const goOn = useSave((id: string) => {
    continueDraft(db, id, seedDeps);
    return id;
  }, open);
  // Apart from `reports` and `ofOwner`, which come from the last render, the answers are read from
  // the books at the moment of the tap. The order matters, as the first branch that fits returns.
  const begin = () => {
    const today = toIsoDate(new Date());
    const draft = openDraft(db, objectId, today);
    // What a crew bills its owner is listed anew, in a returned report too: beside another one that would stay empty.
    if (ofOwner) {
      // No forgotten days means undefined here, so `create` falls back on its usual period.
      return draft ? goOn(draft.id) : create(forgottenDays(db, objectId) ?? undefined);
    }
    if (draft) {
      const billed = reports.find(({id}) => id === draft.id)?.billed ?? 0;
      // `openSince` is the first day after the draft: for one that ends on 31 March it is 1 April.
      // It is null when the draft leaves no such day, and then today alone is looked at.
      const since = {from: draft.openSince ?? today, to: today};
      const later = withoutBegunDay(db, objectId, since, new Date());
      // A second report beside the draft is offered only if the later days have lines to bill;
      // with a null `begin` there is just the draft to go on with.
      const isMore = linesToBill(db, objectId, later).length > 0;
      return askToContinue(
        appAlert,
        {...draft, billed},
        {goOn: () => goOn(draft.id), begin: isMore ? () => create(later) : null},
      );
    }
    const never = neverBilled(db, objectId, today);
    const {next, versions} = never;
    // Without a `next` the start is compared with undefined and fails, so `next.to` isn't read.
    const isNext = ({status, period}: ReportListItem) =>
      status === 'draft' && period.from === next?.from && period.to === next.to;
    // A draft may exist even here, as `openDraft` passes over one whose days went out since. If it
    // has exactly the days that are due, it is opened, or there would be two drafts of the same
    // days.
    const begun = reports.find(isNext);
    if (begun) return open(begun.id);
    const days = nextReportPeriod(db, objectId, today);
    if (next) return create(next);
    // With no days left and no `versions` to tell of, `createReport` is called for its refusal:
    // its message says when the next report is possible.
    if (versions.length === 0 && !days) return create();
    // Some of it may have been done beyond the price.
    const bills = readReportsInForce(db, [objectId]);
    // Null days carry through to `isWorked`, so neither work nor expenses are looked for without a
    // period.
    const ofDays = days && {objectIds: [objectId], period: days};
    const isWorked = ofDays && workAtRoomPrices(db, bills, ofDays).length > 0;
    // Expenses alone are enough for a report, also when no work was done.
    if (isWorked || (days && unbilledExpenses(db, objectId, days, []).length > 0)) return create();
    const told = {...never, crewsWait: waitsForOwner(db, objectId)};
    // The user may still begin a report, as long as there are days for it.
    tellNothingNew(appAlert, told, {open, begin: days ? () => create() : null});
  };
  return (
    <>
      <Stack.Screen options={{title: name ? `Отчёты · ${name}` : 'Отчёты'}} />
      <Screen bottom="stackFab" onRefresh={refresh}>
        {/* The header cuts a long one. */}
        {name && <Title>{name}</Title>}
        {reports.length === 0 ? (
          <Card>
            <Muted>
              Отчётов пока нет. «Новый отчёт» соберёт работы и материал с последнего отчёта по
              сегодня - проверите, поправите и отправите заказчику.
            </Muted>
          </Card>
        ) : (
          <Muted>
            {ofOwner
              ? 'Долгом заказчика отчёт станет, когда он его примет.'
              : 'Отправленный отчёт - долг заказчика. Принят и оплата - отметки в самом отчёте.'}
          </Muted>
        )}
        <ReportList reports={listed} onOpen={open} />
      </Screen>
      <Fab
        inStack
        title="Новый отчёт"
        main={{icon: 'plus', label: 'Новый отчёт', onPress: begin}}
      />
    </>
  );
}
