import type {DroppedEdit, Money, Period, ReportLine, ReportModel} from '#/domain';
import {
  applyReportLines,
  applySectionMarkup,
  customerText,
  formatDate,
  joinAlike,
  maskRuDate,
  paidLine,
  parseRuDate,
  placeKey,
  reportTotals,
  usedMaterials,
} from '#/domain';
import {followRoomPrices} from '#/reports/editor/line-changes';
import type {DraftLines} from '#/reports/lines/draft-lines';
import type {EditedLine, ReportEditState, UnsavedEdits} from '#/reports/lines/edited-lines';
import {billedLines, renewLines, storedForm, withUid} from '#/reports/lines/edited-lines';
import type {Intro} from '#/reports/records/intro';
import {introNow, NO_INTRO, typedIntro} from '#/reports/records/intro';
import type {MarkupSection} from '#/ledger/bills/markup';
import type {Report} from '#/reports/records/records';
import {periodOf, reportSplitZones} from '#/reports/records/records';
import {sameData} from '#/ui/hooks/query-runs';

/** What the lines on the screen were built for. */
interface Basis {
  period: Period;
  zones: boolean;
}

/** One report while its screen is open. */
export interface ReportSession extends ReportEditState, Pick<DraftLines, 'dropped'> {
  head: Report | null;
  /** What the date fields show. */
  from: string;
  to: string;
  basis: Basis | null;
  model: ReportModel | null;
  /** What comes off the bill for payments. */
  paid: Money;
  /** Why there is no model, when building it failed. */
  failure: string | null;
  intro: Intro;
  /** Whether the lines or the days differ from what is stored. */
  dirty: boolean;
  /** Where lines were edited since they were stored. */
  editedPlaces: ReadonlySet<string>;
  /** Grows with every edit. */
  edits: number;
  /** What the stored lines say of `includeMaterials`. */
  storedMaterials: boolean;
  /** The leave waits for the edits to be saved. */
  leaving: boolean;
  /** Another number makes the editor start afresh. */
  resetKey: number;
}

export type SessionEvent =
  | {type: 'datesTyped'; from?: string; to?: string}
  | {
      type: 'built';
      basis: Basis;
      model: ReportModel;
      draft: DraftLines;
      editedPlaces: ReadonlySet<string>;
      paid: Money;
    }
  | {type: 'buildFailed'; basis: Basis; message: string}
  | {type: 'linesEdited'; lines: readonly EditedLine[]}
  | {type: 'materialsSwitched'; on: boolean}
  | {type: 'markupPicked'; section: MarkupSection; percent: number}
  | {type: 'markupStored'; section: MarkupSection; percent: number}
  /** The markups of the state are stored already. */
  | {type: 'commandsApplied'; state: ReportEditState}
  | {type: 'zonesSwitched'; on: boolean}
  | {type: 'introTyped'; text: string}
  | {type: 'introComposed'}
  /** The text for the customer is to say what he has paid already. */
  | {type: 'paymentNamed'}
  | {type: 'headRead'; head: Report | null}
  /** Others have written: another screen of the report, a record, a sync. */
  | {type: 'booksChanged'; head: Report | null}
  | {type: 'timerFired'}
  /** The books hold the lines of the screen; after a sending, those it had when that began. */
  | {type: 'saved'; as?: ReportSession}
  | {type: 'saveFailed'}
  /** The user saves the edits of a sent report, from its screen or on leaving it. */
  | {type: 'editsKept'; leaving?: boolean}
  | {type: 'editsDropped'}
  /** They were made before the phone ended the app. */
  | {type: 'editsReturned'; edits: UnsavedEdits}
  /** The user wants none of those. */
  | {type: 'startedOver'}
  | {type: 'leaving'}
  /** The screen is gone. */
  | {type: 'closed'}
  | {type: 'deletionConfirmed'}
  | {type: 'deleted'};

export type SessionTask =
  | {do: 'build'; basis: Basis}
  | {do: 'saveDraft'; period: Period; lines: ReportLine[]}
  | {do: 'saveEdits'; lines: ReportLine[]}
  | {do: 'storeMarkup'; section: MarkupSection; percent: number}
  | {do: 'splitZones'; on: boolean}
  | {do: 'storeIntro'; intro: Intro}
  | {do: 'delete'}
  /** Deletes a draft that nobody looks at any more. */
  | {do: 'discard'}
  | {do: 'readHead'}
  /** Starts the timer, anew when it runs already. */
  | {do: 'saveLater'}
  /** Whether the edits of a sent report are kept; the answer is `editsKept` or `editsDropped`. */
  | {do: 'ask'}
  /** Lets the navigation go on that was about to take the screen away. */
  | {do: 'leave'}
  | {do: 'goBack'};

export interface SessionStep {
  session: ReportSession;
  todo: SessionTask[];
}

export function isDraft({head}: ReportSession): boolean {
  return head !== null && !head.sent_at;
}

const samePeriod = (a: Period, b: Period) => a.from === b.from && a.to === b.to;

/** A sent report keeps its days, whatever the fields once said. */
function wantedBasis(session: ReportSession, today: string): Basis | null {
  const {head} = session;
  if (!head) return null;
  const zones = reportSplitZones(head);
  if (head.sent_at) return {period: periodOf(head), zones};
  const from = parseRuDate(session.from);
  const to = parseRuDate(session.to);
  return from && to && from <= to && to <= today ? {period: {from, to}, zones} : null;
}

function isBuiltFor(session: ReportSession, wanted: Basis | null): boolean {
  const {basis} = session;
  if (!wanted || !basis) return wanted === basis;
  return wanted.zones === basis.zones && samePeriod(wanted.period, basis.period);
}

/** The days that the report bills as it stands on the screen; null while the dates give none. */
export function reportPeriod(session: ReportSession, today: string): Period | null {
  const {basis} = session;
  return basis && isBuiltFor(session, wantedBasis(session, today)) ? basis.period : null;
}

/** The report as the customer gets it. */
export function billedModel(session: ReportSession): ReportModel | null {
  const {model, lines, includeMaterials, intro, paid} = session;
  if (!model) return null;
  const billed = applyReportLines(model, billedLines(session));
  return {
    ...billed,
    rows: joinAlike(billed.rows),
    intro: introNow(intro, () => customerText(billed, paid)).trim() || null,
    used_materials: joinAlike(usedMaterials(lines, includeMaterials)),
  };
}

/** Whether the user would still send what he saw. */
export function isSameBill(seen: ReportSession, now: ReportSession): boolean {
  const billOf = (session: ReportSession) => {
    const {period, rows, used_materials} = billedModel(session) ?? {};
    return [isDraft(session), period, rows, used_materials];
  };
  return sameData(billOf(seen), billOf(now));
}

/** What the field of the customer's text shows. */
export function introText(session: ReportSession): string {
  return introNow(session.intro, () => composedText(session));
}

function composedText(session: ReportSession): string {
  const billed = billedModel(session);
  return billed ? customerText(billed, session.paid) : '';
}

const lineOfPayment = (session: ReportSession) =>
  paidLine(billedModel(session)?.total ?? 0, session.paid);

/** What the text for the customer leaves out of his payments: he would pay an advance twice. */
export function unnamedPayment(session: ReportSession): string | null {
  const line = lineOfPayment(session);
  return line && !introText(session).split('\n').includes(line) ? line : null;
}

/** How much of the bill it calls paid. */
export function namedPayment(session: ReportSession): Money | undefined {
  const isNamed = lineOfPayment(session) && !unnamedPayment(session);
  return isNamed ? Math.min(session.paid, billedModel(session)!.total) : undefined;
}

/** Sums beyond all money can be typed, but neither shown nor stored. */
function canBeCounted(state: ReportEditState): boolean {
  try {
    reportTotals(state.lines);
    reportTotals(billedLines(state));
    return true;
  } catch {
    return false;
  }
}

export function openSession(
  head: Report | null,
  today: string,
  intro: Intro = NO_INTRO,
): SessionStep {
  const period = head ? periodOf(head) : {from: today, to: today};
  const session: ReportSession = {
    head,
    from: formatDate(period.from),
    to: formatDate(period.to),
    basis: null,
    model: null,
    paid: 0,
    failure: null,
    lines: [],
    markup: {work: 0, material: 0},
    includeMaterials: false,
    dropped: [],
    intro,
    dirty: false,
    editedPlaces: new Set(),
    edits: 0,
    storedMaterials: false,
    leaving: false,
    resetKey: 0,
  };
  return settled(session, today);
}

/** What each change comes down to: lines for other days, or a draft that saves itself. */
function settled(session: ReportSession, today: string): SessionStep {
  const wanted = wantedBasis(session, today);
  if (isBuiltFor(session, wanted)) {
    return {session, todo: session.dirty && isDraft(session) ? [{do: 'saveLater'}] : []};
  }
  // Edits go into the books before other lines take their place; until then they stay.
  if (session.dirty) return {session, todo: isDraft(session) ? saveDraftNow(session) : []};
  if (wanted) return {session, todo: [{do: 'build', basis: wanted}]};
  return {session: withoutLines(session, null), todo: []};
}

function withoutLines(session: ReportSession, basis: Basis | null): ReportSession {
  const resetKey = session.resetKey + 1;
  const none = {model: null, failure: null, lines: [], dropped: [], dirty: false};
  return {...session, ...none, editedPlaces: new Set(), basis, resetKey};
}

function saveDraftNow(session: ReportSession): SessionTask[] {
  const {basis} = session;
  if (!basis) return [];
  return [{do: 'saveDraft', period: basis.period, lines: storedForm(session)}];
}

function saveChangedDraft(session: ReportSession): SessionTask[] {
  return session.dirty && isDraft(session) ? saveDraftNow(session) : [];
}

function edited(
  session: ReportSession,
  change: Partial<ReportSession>,
  today: string,
): SessionStep {
  const next = {...session, ...change, dirty: true, edits: session.edits + 1};
  if (!canBeCounted(next)) return {session, todo: []};
  return settled(next, today);
}

/** The lines as the user has changed them, and which he has; what was said of those is settled. */
function byHand(
  session: ReportSession,
  changedLines: readonly EditedLine[],
): Pick<ReportSession, 'lines' | 'editedPlaces' | 'dropped'> {
  const lines = followRoomPrices(session.lines, changedLines);
  const [before, after] = [new Set(session.lines), new Set(lines)];
  const changed = [
    ...session.lines.filter(line => !after.has(line)),
    ...lines.filter(line => !before.has(line)),
  ];
  const isSettled = (told: DroppedEdit) =>
    changed.some(({name, unit}) => name === told.name && unit === told.unit);
  return {
    lines,
    editedPlaces: new Set([...session.editedPlaces, ...changed.map(placeKey)]),
    dropped: session.dropped.filter(told => !isSettled(told)),
  };
}

/** The date fields of a draft follow the stored days, unless others are typed in them. */
function storedDates(session: ReportSession, head: Report | null): Partial<ReportSession> {
  const isTyped =
    !session.head ||
    parseRuDate(session.from) !== session.head.period_from ||
    parseRuDate(session.to) !== session.head.period_to;
  return isTyped || !head
    ? {}
    : {from: formatDate(head.period_from), to: formatDate(head.period_to)};
}

/** The same days read again: what the user has typed stays, and all else is as the books have it. */
function renewed(
  session: ReportSession,
  {model, draft, editedPlaces, paid}: Extract<SessionEvent, {type: 'built'}>,
): ReportSession {
  const {includeMaterials: storedMaterials, markup, dropped} = draft;
  const isSwitched = !session.dirty && storedMaterials !== session.storedMaterials;
  return {
    ...session,
    ...{model, paid, markup, dropped, storedMaterials, editedPlaces, failure: null},
    lines: renewLines(session.lines, draft.lines),
    includeMaterials: isSwitched ? storedMaterials : session.includeMaterials,
  };
}

/** What becomes of the report when something happens, and what there is to do about it, in order. */
export function follow(session: ReportSession, event: SessionEvent, today: string): SessionStep {
  const only = (...todo: SessionTask[]): SessionStep => ({session, todo});
  switch (event.type) {
    case 'datesTyped': {
      const {from = session.from, to = session.to} = event;
      return settled({...session, from: maskRuDate(from), to: maskRuDate(to)}, today);
    }
    case 'built': {
      const {basis, model, draft, paid} = event;
      const {head} = session;
      if (session.model && basis === session.basis)
        return {session: renewed(session, event), todo: []};
      const next = {
        ...withoutLines(session, basis),
        ...draft,
        model,
        paid,
        lines: draft.lines.map(withUid),
        storedMaterials: draft.includeMaterials,
        dirty: head !== null && !samePeriod(basis.period, periodOf(head)),
      };
      return settled(next, today);
    }
    case 'buildFailed':
      return {
        session: {...withoutLines(session, event.basis), failure: event.message},
        todo: [],
      };
    case 'linesEdited':
      return edited(session, byHand(session, event.lines), today);
    case 'materialsSwitched':
      return edited(session, {includeMaterials: event.on}, today);
    case 'markupPicked': {
      const {section, percent} = event;
      return withMarkup(session, section, percent)
        ? only({do: 'storeMarkup', section, percent})
        : only();
    }
    case 'markupStored': {
      const change = withMarkup(session, event.section, event.percent);
      return change ? edited(session, change, today) : only();
    }
    case 'commandsApplied':
      return edited(session, {...event.state, ...byHand(session, event.state.lines)}, today);
    case 'zonesSwitched':
      return only({do: 'splitZones', on: event.on});
    case 'introTyped':
      return withIntro(
        session,
        typedIntro(session.intro, event.text, () => composedText(session)),
      );
    case 'introComposed':
      return withIntro(session, 'composed');
    case 'paymentNamed': {
      const text = [introText(session), unnamedPayment(session)].filter(Boolean).join('\n');
      return withIntro(session, {typed: text, over: composedText(session)});
    }
    case 'headRead': {
      const {head} = event;
      return settled({...session, head, dirty: head !== null && session.dirty}, today);
    }
    case 'booksChanged': {
      const {head} = event;
      const next = {...session, ...storedDates(session, head), head};
      if (!head || !session.basis || !isBuiltFor(next, wantedBasis(next, today))) {
        return settled({...next, dirty: head !== null && session.dirty}, today);
      }
      // A timer that runs already is left alone, or a long sync would keep a draft from being saved.
      const isTakenBack = session.dirty && isDraft(next) && !isDraft(session);
      const build = {do: 'build', basis: session.basis} as const;
      return {session: next, todo: isTakenBack ? [build, {do: 'saveLater'}] : [build]};
    }
    case 'timerFired':
      return only(...saveChangedDraft(session));
    case 'saved': {
      const dirty = isEditedSince(session, event.as);
      const editedPlaces = dirty ? session.editedPlaces : new Set<string>();
      return {
        session: {...session, dirty, editedPlaces, leaving: false},
        todo: [{do: 'readHead'}, ...(session.leaving ? [{do: 'leave'} as const] : [])],
      };
    }
    case 'saveFailed':
      return {session: {...session, leaving: false}, todo: []};
    case 'editsKept':
      return {
        session: {...session, leaving: event.leaving ?? false},
        todo: [{do: 'saveEdits', lines: storedForm(session)}],
      };
    case 'editsDropped':
      return {session: {...session, dirty: false}, todo: [{do: 'leave'}]};
    case 'editsReturned': {
      const {basis} = session;
      if (!basis || !session.model) return only();
      const {markup, includeMaterials, ...edits} = event.edits;
      const lines = edits.lines.map(withUid);
      const editedPlaces = new Set(edits.editedPlaces);
      const step = edited(session, {lines, markup, includeMaterials, editedPlaces}, today);
      return {...step, todo: [{do: 'build', basis}, ...step.todo]};
    }
    case 'startedOver':
      return settled(withoutLines(session, null), today);
    case 'leaving':
      if (!session.dirty) return only({do: 'leave'});
      return isDraft(session) ? only(...saveDraftNow(session), {do: 'leave'}) : only({do: 'ask'});
    case 'closed':
      return isUnused(session) ? only({do: 'discard'}) : only();
    case 'deletionConfirmed':
      return only({do: 'delete'});
    case 'deleted':
      return {session: {...session, dirty: false}, todo: [{do: 'goBack'}]};
  }
}

function withIntro(session: ReportSession, intro: Intro): SessionStep {
  return {session: {...session, intro}, todo: [{do: 'storeIntro', intro}]};
}

/** A draft that holds nothing and that nobody has changed since it was begun. */
function isUnused(session: ReportSession): boolean {
  const {head, model, lines, intro} = session;
  const isUnchanged = head?.updated_at === head?.created_at;
  const hasIntro = intro === 'composed' || intro.typed !== '';
  return isDraft(session) && isUnchanged && model !== null && lines.length === 0 && !hasIntro;
}

function isEditedSince(session: ReportSession, earlier = session): boolean {
  return session.basis === earlier.basis && session.edits !== earlier.edits;
}

function withMarkup(
  session: ReportSession,
  section: MarkupSection,
  percent: number,
): Pick<ReportEditState, 'lines' | 'markup'> | null {
  try {
    const lines = applySectionMarkup(session.lines, section, percent);
    const markup = {...session.markup, [section]: percent};
    return canBeCounted({...session, lines}) ? {lines, markup} : null;
  } catch {
    return null;
  }
}
