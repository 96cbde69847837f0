import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {writtenRows} from '#/db/kept-reading';
import type {Money, Period, ReportLine} from '#/domain';
import {isWorthReminding, localDay, messageOf, placeKey, reportTotals} from '#/domain';
import {Listeners} from '#/domain/waiting/listeners';
import type {ReportPayment} from '#/ledger/bills/billing';
import {knowsEarlierVersion, reportPayments} from '#/ledger/bills/billing';
import {owedOn} from '#/ledger/money/refunds';
import {alreadyPaid} from '#/reports/editor/extras';
import {reportDraft} from '#/reports/lines/draft-lines';
import type {UnsavedEdits} from '#/reports/lines/edited-lines';
import {billedLines, storedForm, withEdited} from '#/reports/lines/edited-lines';
import {inRoomsOfToday} from '#/ledger/bills/moved-rooms';
import {getReportModel, periodZoneCount} from '#/reports/lines/period-model';
import type {ReportChange} from '#/reports/lines/report-changes';
import {changedReports} from '#/reports/lines/report-changes';
import type {OtherBill} from '#/reports/lines/room-prices';
import {takenForPrices} from '#/reports/lines/not-owed';
import {billsOfRooms} from '#/reports/lines/room-prices';
import type {InPrices} from '#/reports/lines/waiting-material';
import {NONE_IN_PRICES} from '#/reports/lines/waiting-material';
import {reportIntro, storeIntro} from '#/reports/records/intro';
import {setObjectMarkup} from '#/ledger/bills/markup';
import type {Report, SentPeriod} from '#/reports/records/records';
import {
  deleteDraft,
  getReportHead,
  overlappingReport,
  readsAsBefore,
  readsAsStored,
  saveDraft,
  saveSentEdits,
  setReportSplitZones,
} from '#/reports/records/records';
import {isBeingWithdrawn, pendingLinkRevocations} from '#/reports/sending/link-revocations';
import type {KeptEdits} from './questions';
import type {ReportSession, SessionEvent, SessionStep, SessionTask} from './transitions';
import {follow, isDraft, isSameBill, openSession} from './transitions';

const SAVE_AFTER_MS = 800;

/** What only the screen can do for the report that it shows. */
export interface DeskScreen {
  /** Runs a write; a refusal is shown and gives false. */
  attempt(write: () => void): boolean;
  askToKeepEdits(edits: KeptEdits): void;
  /** Says that the report has changed since the user saw it. */
  tellChanged(billed: Money): void;
  /** Has the server close the links that reports no longer use. */
  closeLinks(): void;
  leave(): void;
  goBack(): void;
}

/** The report as the user sees it at a press, and the books as they are. */
export interface SeenReport {
  session: ReportSession;
  /** When the lines were read, or last found to hold. */
  readAt: string;
}

export interface ReportDesk {
  session: () => ReportSession;
  tell: (event: SessionEvent) => void;
  /** Reads the report again if anything was written since, by whomever. */
  reload: () => void;
  /** The report to send or to save; null when the user hasn't seen yet how it stands now. */
  press: () => SeenReport | null;
  /** The report has gone out as it was at the press, and with that an earlier link is retired. */
  sent: (pressed: ReportSession) => void;
  /** Has `make` send the report as a link, which finds it stored as it was at the press. */
  linked: <T>(pressed: ReportSession, make: () => Promise<T>) => Promise<T>;
  subscribe: (listener: () => void) => () => void;
  /** The edits as they would come back to a desk that is opened with them. */
  unsaved: () => UnsavedEdits;
  /** Saves a draft without waiting for the timer: the app goes out of sight. */
  saveNow: () => void;
  /** The screen is gone: a draft is saved, or deleted if it was never used. */
  close: () => void;
}

/** Keeps the session of one report and does in the books what it asks for. */
export function openReportDesk(
  db: Database,
  {objectId, id, returned}: {objectId: string; id: string; returned?: UnsavedEdits | null},
  deps: ServiceDeps,
  screen: DeskScreen,
): ReportDesk {
  const listeners = new Listeners();
  const today = () => localDay(deps.now());
  let timer: ReturnType<typeof setTimeout> | undefined;
  let session: ReportSession;
  /** The state of the books that the lines show, and when it last held. */
  let read = {rows: -1, at: ''};

  function take(step: SessionStep): void {
    session = step.session;
    listeners.tell();
    for (const task of step.todo) carryOut(task);
  }

  const tell = (event: SessionEvent) => take(follow(session, event, today()));

  function reload(): void {
    const at = deps.now();
    if (writtenRows(db) === read.rows) read.at = at;
    else tell({type: 'booksChanged', head: getReportHead(db, id)});
  }

  /** What the screen itself writes is no news to it. */
  function store(write: () => void): boolean {
    const isCurrent = writtenRows(db) === read.rows;
    const isStored = screen.attempt(write);
    if (isCurrent) read.rows = writtenRows(db);
    return isStored;
  }

  const save = (write: () => void) => tell({type: store(write) ? 'saved' : 'saveFailed'});

  /** Edits that aren't stored yet go along with a room that was corrected since they were made. */
  function editsToday(period: Period): Pick<ReportSession, 'lines' | 'editedPlaces'> {
    const {lines, editedPlaces} = session;
    if (editedPlaces.size === 0) return session;
    const today = inRoomsOfToday(db, lines, {objectId, period, at: read.at});
    const edited = today.filter((_, i) => editedPlaces.has(placeKey(lines[i]!)));
    return {lines: today, editedPlaces: new Set([...editedPlaces, ...edited.map(placeKey)])};
  }

  function build(basis: Extract<SessionTask, {do: 'build'}>['basis']): SessionEvent {
    const {period, zones} = basis;
    const {markup, dirty} = session;
    const {lines, editedPlaces} = editsToday(period);
    const unsaved = {
      change: (stored: ReportLine[]) => withEdited(stored, lines, editedPlaces),
      ...(dirty && !isDraft(session) && {markup}),
    };
    read = {rows: writtenRows(db), at: deps.now()};
    try {
      const model = getReportModel(db, objectId, period, deps.now(), null, {zones});
      return {
        type: 'built',
        basis,
        model,
        editedPlaces,
        draft: reportDraft(db, objectId, period, model.rows, id, unsaved),
        paid: alreadyPaid(db, {id, object_id: objectId}),
      };
    } catch (error) {
      const message = messageOf(error);
      return {type: 'buildFailed', basis, message};
    }
  }

  function carryOut(task: SessionTask): void {
    switch (task.do) {
      case 'build':
        return tell(build(task.basis));
      case 'saveDraft':
        return save(() => saveDraft(db, id, task, deps));
      case 'saveEdits':
        save(() => saveSentEdits(db, id, task.lines, deps, {readAt: read.at}));
        return screen.closeLinks();
      case 'storeMarkup': {
        const {section, percent} = task;
        const write = () => setObjectMarkup(db, objectId, section, percent, deps);
        if (screen.attempt(write)) tell({type: 'markupStored', section, percent});
        return;
      }
      case 'splitZones':
        if (screen.attempt(() => setReportSplitZones(db, id, task.on, deps))) reload();
        return;
      case 'storeIntro':
        return void store(() => storeIntro(db, id, task.intro, deps));
      case 'delete':
        if (screen.attempt(() => deleteDraft(db, id, deps))) tell({type: 'deleted'});
        return;
      case 'discard':
        return void screen.attempt(() => deleteDraft(db, id, deps));
      case 'readHead':
        return tell({type: 'headRead', head: getReportHead(db, id)});
      case 'saveLater':
        clearTimeout(timer);
        timer = setTimeout(() => tell({type: 'timerFired'}), SAVE_AFTER_MS);
        return;
      case 'ask': {
        const lines = storedForm(session);
        const isBack = readsAsBefore(db, id, lines);
        const isAlike = readsAsStored(db, id, lines);
        return screen.askToKeepEdits({isAlike, ...(isBack && {isBack})});
      }
      case 'leave':
        return screen.leave();
      case 'goBack':
        return screen.goBack();
    }
  }

  function saveNow(): void {
    clearTimeout(timer);
    tell({type: 'timerFired'});
  }

  take(openSession(getReportHead(db, id), today(), reportIntro(db, id)));
  if (returned) {
    read.at = returned.readAt;
    tell({type: 'editsReturned', edits: returned});
  }
  return {
    session: () => session,
    tell,
    reload,
    press() {
      const shown = session;
      reload();
      if (isSameBill(shown, session)) return {session, readAt: read.at};
      if (session.head) screen.tellChanged(reportTotals(billedLines(session)).billed);
      return null;
    },
    sent(pressed) {
      tell({type: 'saved', as: pressed});
      screen.closeLinks();
    },
    async linked(pressed, make) {
      saveNow();
      try {
        const made = await make();
        tell({type: 'saved', as: pressed});
        return made;
      } finally {
        screen.closeLinks();
      }
    },
    subscribe: listeners.add,
    unsaved() {
      const {lines, markup, includeMaterials, editedPlaces} = session;
      const state = {lines, markup, includeMaterials};
      return {...state, editedPlaces: [...editedPlaces], readAt: read.at};
    },
    saveNow,
    close() {
      saveNow();
      if (session.dirty) return;
      reload();
      tell({type: 'closed'});
    },
  };
}

/** What stands around a report in the books and shows on its screen. */
export interface ReportSurroundings {
  payment: ReportPayment | null;
  /** A sent report whose days this one would bill again. */
  overlap: SentPeriod | null;
  zones: number;
  /** Links that the customer may still open. */
  openLinks: number;
  withdrawing: boolean;
  /** The books have changed since it went out. */
  change: ReportChange | null;
  /** Records of crews wait on the days of what the customer has to be sent anew. */
  crewsWait: boolean;
  /** The customer has paid beyond all that he is asked for on the object. */
  isPaidAhead: boolean;
  /** Those that may charge a room twice with this one. */
  others: readonly OtherBill[];
  inPrices: InPrices;
}

/** Whether the customer has yet to get it, or another version. */
export const mayChange = (head: Report, {change, payment}: ReportSurroundings): boolean =>
  !head.sent_at || change !== null || knowsEarlierVersion(head, payment);

/**
 * What was forgotten the first time can still go into that version. Who has paid the one before needs none, but some of his
 * money may be for just this.
 */
export const mayGrow = (head: Report, around: ReportSurroundings): boolean =>
  mayChange(head, around) || (around.isPaidAhead && knowsEarlierVersion(head));

export function reportSurroundings(
  db: Database,
  head: Report | null,
  period: Period | null,
  hasRoomPrice = false,
): ReportSurroundings {
  if (!head) {
    const none = {payment: null, overlap: null, change: null, others: []};
    const no = {crewsWait: false, isPaidAhead: false, withdrawing: false};
    return {...none, ...no, zones: 0, openLinks: 0, inPrices: NONE_IN_PRICES};
  }
  const {id, object_id} = head;
  const changes = changedReports(db, object_id, id);
  return {
    payment: reportPayments(db, object_id).get(id) ?? null,
    overlap: period && overlappingReport(db, object_id, period, id),
    zones: period ? periodZoneCount(db, object_id, period) : 0,
    openLinks: pendingLinkRevocations(db, id),
    withdrawing: isBeingWithdrawn(db, head),
    change: changes.find(({isSaved}) => !isSaved) ?? null,
    crewsWait: changes.some(change => change.crewsWait),
    isPaidAhead: head.edited_at !== null && isWorthReminding(-owedOn(db, object_id)),
    others: billsOfRooms(db, object_id, {reportId: id, hasPrice: hasRoomPrice}),
    inPrices: takenForPrices(db, id),
  };
}
