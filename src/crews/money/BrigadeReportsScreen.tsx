/*
 * Shows the owner his crews' reports, his debt to them and his payouts on one long screen. The
 * outer component waits for a team space and a session, and the keyed inner one holds the state of
 * the desk. Reports come from `useReportsDesk` and payouts from the local database; `readMoney`
 * joins the two into debts and into what is left on accepted reports. An open payout form works on
 * a target derived from those figures. Saving a form closes it and loads the reports again.
 */
import {useMemo, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import type {OwnerSession} from '#/crews/requests/owner-session';
import {ownerSession} from '#/crews/requests/owner-session';
import {formatDate, tellApart} from '#/domain';
import {listObjects} from '#/ledger/objects/objects';
import type {OwnerReport, ReportStatus} from '#/server/formats/team/crew-reports';
import {payoutsEnabled, teamSpace} from '#/sync/capture/state';
import type {Doubts} from '#/team/owner/inbox/report-doubts';
import {reportDoubts} from '#/team/owner/inbox/report-doubts';
import type {Payment} from '#/team/owner/payouts/payments';
import {listPayments} from '#/team/owner/payouts/payments';
import {listPayouts, paidLines} from '#/team/owner/payouts/payouts';
import {unbilledWork} from '#/team/owner/payouts/unbilled-work';
import {useClosing} from '#/ui/hooks/useClosing';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Screen} from '#/ui/kit/Screen';
import {ScrolledTo} from '#/ui/kit/ScrolledTo';
import {Body, Muted} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import {useWorkspace} from '#/ui/workspace/context';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {useRemarks} from '#/widgets/forms/useRemarks';
import {whereabouts} from '#/widgets/places/place-options';
import {debtRows, nothingOwed, paidOn, withTotals} from './debts';
import {DebtsCard} from './DebtsCard';
import type {PayoutTarget} from './payout-target';
import {leftOnReports, payoutChoices} from './payout-target';
import {PayoutEditForm, PayoutForm} from './PayoutForm';
import {payoutsList} from './PayoutsList';
import type {Crew} from './people';
import {isOneOfCrews} from './people';
import {reportCard} from './ReportCard';
import {useReportsDesk} from './useReportsDesk';

/**
 * The order here is the order of the buttons. `as const` keeps the statuses literal, so they can
 * be passed on as `ReportStatus`.
 */
const TABS = [
  ['submitted', 'Ждут'],
  ['accepted', 'Приняты'],
  ['returned', 'Возвращены'],
] as const;

/**
 * One shared empty map, so a card without doubts gets the same object on each render.
 */
const NO_DOUBTS: Doubts = new Map();

/** Whom the open form pays, and for which report if it is for one. */
interface Paying {
  crew: Crew;
  report?: OwnerReport;
}

/** The parameters of the route: beside the object, a payout that was told or begun elsewhere. */
export interface ReportsParams {
  object?: string;
  crew?: string;
  amount?: string;
  date?: string;
}

/** The crews' reports, the owner's debt and his payouts: of all objects, or of one. */
export function BrigadeReportsScreen({object, ...begun}: ReportsParams) {
  const workspace = useWorkspace();
  const [space] = useDbQuery(() => teamSpace(workspace.db), [workspace.db]);
  // A session is made only when there is a space, and made anew when the space changes.
  const session = useMemo(() => space && ownerSession(workspace), [workspace, space]);
  // A sum that came with the route counts as something to lose while there is no desk to enter it
  // on.
  useLossQuestion(!session && Boolean(begun.amount));
  if (session) {
    // Another account, space or object gives another key and mounts the desk afresh, so an open
    // form, a remark or a chosen tab can't pass from one to the other. A missing object joins as
    // an empty string: `['a', 's', undefined]` gives `a,s,`.
    const key = [session.account, space, object].join();
    // An empty `object` becomes undefined, so it means all objects, just as a missing one does.
    return <ReportsDesk key={key} session={session} object={object || undefined} begun={begun} />;
  }
  return (
    <Screen>
      <Card>
        <Muted>
          Отчёты бригад появятся здесь, когда вы войдёте в аккаунт и пройдёт первая синхронизация.
        </Muted>
      </Card>
    </Screen>
  );
}

type DeskProps = {session: OwnerSession; object?: string; begun: ReportsParams};

function ReportsDesk({session, object, begun: {crew: named, ...start}}: DeskProps) {
  const {db, space} = session;
  const [tab, setTab] = useState<ReportStatus>('submitted');
  // The sum and date from the route serve one form only: closing a form empties them, so the next
  // one doesn't start from an old sum.
  const [begun, setBegun] = useState(start);
  // A crew named by the route has its form chosen from the start. Only its id is known here;
  // `targetOf` looks for its debt row later.
  const [paying, setPaying] = useState<Paying | null>(
    named ? {crew: {member_id: named, brigade: null}} : null,
  );
  const [edited, setEdited] = useState<Payment | null>(null);
  const [allPayouts, setAllPayouts] = useState(false);
  // By report id; a report that has no entry is drawn closed.
  const [open, setOpen] = useState<Record<string, boolean>>({});
  const reason = useRemarks();
  const screen = useClosing();
  const desk = useReportsDesk(session, object);
  const {accounts, loaded, error, busy} = desk;
  // Done and archived objects are listed too, as an old report or payout can belong to one.
  const names = useMemo(() => {
    const objects = listObjects(db, ['active', 'done', 'archived']);
    return new Map(tellApart(objects, whereabouts).map(({id, name}) => [id, name]));
  }, [db]);
  const version = useTableVersion(['_team_payouts', '_team_inbox']);
  // Reads the payouts at each call instead of taking them from the render, so the open form can
  // also call it for figures newer than those drawn. Until the reports are loaded there are no
  // debts.
  function readMoney() {
    const payouts = listPayouts(db);
    const unbilledOn = (crews: readonly string[], id: string) => unbilledWork(db, crews, [id]);
    const ofObject = loaded ? debtRows(loaded, paidOn(payouts, object), unbilledOn) : [];
    // For one object, its own rows are joined with rows reckoned over all payouts. Until
    // `accounts` is there, the object's rows stand alone.
    const debts =
      object && accounts ? withTotals(ofObject, debtRows(accounts, payouts, unbilledOn)) : ofObject;
    // The loaded answer decides whether payouts are on; the value kept in the local database
    // serves only until there is one.
    return {
      payments: listPayments(db, object),
      debts,
      left: leftOnReports(loaded?.accepted ?? [], debts, members => paidLines(db, members)),
      payoutsOn: loaded?.settlement.payouts_enabled ?? payoutsEnabled(db),
    };
  }
  // Read with each answer, so that the debts are drawn with it: later they would push the lists away
  // from under a finger.
  // eslint-disable-next-line react-hooks/exhaustive-deps -- the last says when to read again
  const money = useMemo(readMoney, [db, object, accounts, loaded, version]);
  const {payments, debts, left, payoutsOn} = money;

  // Only reports that wait for a decision are checked. The others have no entry here and get
  // `NO_DOUBTS` when drawn.
  const [doubts] = useDbQuery(() => {
    const waiting = (loaded?.reports ?? []).filter(({status}) => status === 'submitted');
    return new Map(waiting.map(({id, lines}) => [id, reportDoubts(db, lines)]));
  }, [db, loaded]);

  // Saved, one form would let the screen go with what is typed in the other.
  const isFormOpen = paying !== null || edited !== null;
  // While this is false, neither the debts nor the accepted reports get a handler for paying, so a
  // second form can't be opened over the first.
  const mayPay = payoutsOn && !isFormOpen;
  const choicesOf = (crews: readonly Crew[]) => payoutChoices(loaded, crews, names, object);
  /** As it is by now: the cabinet or another phone may pay the crew while the form is open. */
  function targetOf({crew, report}: Paying, {debts, left} = money): PayoutTarget {
    // A crew without a debt row still gets a target, with nothing owed, so it can be paid in
    // advance.
    const owed = debts.find(row => isOneOfCrews(row.crews)(crew)) ?? nothingOwed(crew);
    const target = {...owed, space, ...choicesOf(owed.crews)};
    if (!report) return target;
    // For one report, the debt narrows to what is left on it. With a total of 50 000 and 20 000
    // left, both the preset and the debt are 20 000, and work without a report is kept out. A
    // report missing from `left` counts in full.
    const {id: report_id, object_id, total} = report;
    const amount = left.get(report_id) ?? total;
    return {...target, preset: {object_id, report_id, amount}, debt: amount, unbilled: []};
  }
  // `paying` keeps the choice while the form can't be drawn yet, so the form appears by itself
  // once the reports are loaded and payouts are on.
  const payTo = loaded && payoutsOn ? paying : null;
  // It can't be entered until the crews were loaded for the first time.
  useLossQuestion(Boolean(begun.amount) && payTo === null);
  // Serves both forms, as it needs only a setter that takes null. Either way out clears the form
  // and the begun values, but only a saved payout also ends the screen and loads the reports
  // again.
  const closing = (set: (nothing: null) => void) => ({
    onCancel() {
      set(null);
      setBegun({});
    },
    onDone() {
      set(null);
      setBegun({});
      // It stays, with whatever else is typed on it.
      screen.end();
      void desk.load();
    },
  });

  // The list switches at once to what is already loaded, while a new load runs beside it.
  function openTab(status: ReportStatus): void {
    setTab(status);
    void desk.load();
  }
  const reports = (loaded?.reports ?? []).filter(({status}) => status === tab);
  // One flat list: payouts, tabs, then the cards of the chosen status. The builders return several
  // rows each, so they are spread in, not nested.
  const lists = [
    ...payoutsList({
      ...{names, busy, onCancel: desk.cancel, onRetry: desk.retry},
      rows: payoutsOn ? payments : [],
      all: allPayouts,
      onAll: () => setAllPayouts(true),
      onEdit: isFormOpen ? undefined : setEdited,
    }),
    <Tabs key="tabs" tab={tab} onChange={openTab} />,
    ...reports.flatMap(r =>
      reportCard({
        r,
        left: left.get(r.id) ?? r.total,
        doubts: doubts.get(r.id) ?? NO_DOUBTS,
        busy: busy || (r.status === 'submitted' && !desk.mayDecide),
        open: open[r.id] ?? false,
        onToggle: () => setOpen({...open, [r.id]: !open[r.id]}),
        // A press can come before what it shows is read again.
        onAccept: () => desk.accept(r, reportDoubts(db, r.lines)),
        reason: reason(r.id),
        // The remark's `close` is handed over instead of being called here, so the press itself
        // doesn't close what was typed.
        onReturn: text => desk.sendBack(r, text, reason(r.id).close),
        onPay:
          mayPay && r.status === 'accepted' ? () => setPaying({crew: r, report: r}) : undefined,
      }),
    ),
  ];
  // Once loaded, the foot speaks only of an empty tab. Before that it says that loading is under
  // way, unless there is an error, which has its own card above.
  const foot = loaded
    ? reports.length === 0 && <NoReports tab={tab} />
    : !error && <Muted>Загружаем...</Muted>;

  // After a failed first load the lists are drawn all the same, since the payouts come from the
  // local database. Before the first answer they are held back.
  return (
    <LongScreen rows={loaded || error ? lists : []} foot={foot} onRefresh={desk.refresh}>
      {error !== '' && (
        <Card>
          <Body danger>{error}</Body>
          {loaded && <Muted>{`Загружено ${formatDate(loaded.day)}.`}</Muted>}
          <Button title="Повторить" kind="secondary" onPress={() => void desk.load()} />
        </Card>
      )}
      {debts.length > 0 && (
        <DebtsCard
          object={object && names.get(object)}
          rows={debts}
          payoutsOn={payoutsOn}
          onPay={mayPay ? crew => setPaying({crew}) : undefined}
        />
      )}
      {payTo && (
        <ScrolledTo>
          <PayoutForm
            db={db}
            target={targetOf(payTo)}
            present={() => desk.hearPayouts().then(() => targetOf(payTo, readMoney()))}
            begun={payTo.report ? {} : begun}
            {...closing(setPaying)}
          />
        </ScrolledTo>
      )}
      {edited && (
        <ScrolledTo>
          <PayoutEditForm db={db} id={edited.id} {...choicesOf([edited])} {...closing(setEdited)} />
        </ScrolledTo>
      )}
    </LongScreen>
  );
}

/**
 * Keeps no state of its own. A press on the tab already chosen is passed on too, and so loads the
 * reports again.
 */
function Tabs({tab, onChange}: {tab: ReportStatus; onChange: (tab: ReportStatus) => void}) {
  return (
    <View style={styles.tabs}>
      {TABS.map(([status, title]) => (
        <View key={status} style={styles.tab}>
          <Button
            title={title}
            kind={status === tab ? 'primary' : 'secondary'}
            onPress={() => onChange(status)}
          />
        </View>
      ))}
    </View>
  );
}

function NoReports({tab}: {tab: ReportStatus}) {
  return (
    <Card>
      <Muted>{tab === 'submitted' ? 'Отчётов, которые ждут приёмки, нет.' : 'Пока пусто.'}</Muted>
    </Card>
  );
}

const styles = StyleSheet.create({
  tabs: {flexDirection: 'row', flexWrap: 'wrap', gap: spacing.xs, marginBottom: spacing.md},
  // Equal thirds of a phone would break the longest title in the middle of the word.
  tab: {flexGrow: 1},
});
