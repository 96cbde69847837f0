import type {BillLines, Period, ReportLine, ReportModel} from '#/domain';
import {billDoubts} from '#/reports/lines/bill-doubts';
import {billedLines, billWarnings, storedForm} from '#/reports/lines/edited-lines';
import type {InPrices} from '#/reports/lines/waiting-material';
import type {HandedOver} from '#/reports/records/handed-over';
import type {ReportContent, SentPeriod} from '#/reports/records/records';
import {totalsToStore} from '#/reports/records/records';
import type {Ask} from '#/reports/session/questions';
import {
  askAboutDoubts,
  askToKeepAcceptance,
  askToLinkAnew,
  askWhetherSent,
  tellOverlap,
} from '#/reports/session/questions';
import type {SeenReport} from '#/reports/session/task-runner';
import type {ReportSession} from '#/reports/session/transitions';
import {billedModel, namedPayment, unnamedPayment} from '#/reports/session/transitions';
import type {AcceptanceSheet} from './acceptance';
import {verbalAcceptance} from './acceptance';
import type {ReportFormat, SentVersion} from './sent-reports';

const UNHEARD =
  'Сервер не ответил: заказчик мог уже принять прошлую версию по ссылке. Новую ему нужно будет принять заново.';

/** The report at the moment of the press, which is what goes out. */
export interface PressedReport extends SeenReport {
  period: Period | null;
  overlap: SentPeriod | null;
}

export interface SendingSteps {
  ask: Ask;
  /** Asks for the day on which the customer accepted the version. */
  openSheet(sheet: AcceptanceSheet, version: SentVersion, pressed: ReportSession): void;
  showError(error: unknown): void;
  openReport(id: string): void;
  /** What a bill of these days has to say of others. */
  otherBills(days: Period): string[];
  /** What others ask for the rooms of this one. */
  billsOfRooms(): readonly BillLines[];
  /** What the user has taken out as a part of a price. */
  takenForPrices(): InPrices;
  /** What the customer has paid for already in these days, or is asked for in another bill. */
  chargedAlready(days: Period): string[];
  /** Asks the server after the version before; fails when it can't say. */
  hearCustomer(): Promise<unknown>;
  /** As the books have it by now. */
  isAccepted(): boolean;
  /** Whether the customer has just this document already. */
  isCopy(lines: readonly ReportLine[]): boolean;
  /** Whether the report's screen is still there to ask and to write. */
  isCurrent(): boolean;
  /** Stores what is handed over, or that the user has said what became of it. */
  handOver(version: HandedOver | null): void;
  /** Marks the report sent. */
  write(version: SentVersion, pressed: ReportSession): void;
  /** Makes the link, which marks the report sent, and hands it over. */
  link(content: ReportContent, model: ReportModel, pressed: ReportSession): Promise<void>;
}

interface ReportSender {
  /** Makes a document and hands it over; only the user's word that it arrived makes the report sent. */
  sendDocument: (
    format: ReportFormat,
    make: (model: ReportModel) => Promise<void>,
    pressed: PressedReport,
  ) => Promise<void>;
  /** Asks after a document that was handed over before its screen or the whole app had gone. */
  askAgain: (version: HandedOver, session: ReportSession) => Promise<void>;
  /** A link needs nobody's word: the report is sent as soon as the server has it. */
  sendLink: (pressed: PressedReport) => void;
  /** The customer accepts without a document. */
  acceptVerbally: (pressed: PressedReport) => void;
}

interface ReadyReport {
  content: ReportContent;
  model: ReportModel;
}

/** Sends one thing at a time: presses that come meanwhile do nothing. */
export function reportSender(steps: SendingSteps): ReportSender {
  let busy = false;
  /** What the user was asked about and has called right. */
  const confirmed = new Set(['']);

  function ready({session, readAt, period, overlap}: PressedReport): ReadyReport | null {
    const model = billedModel(session);
    if (busy || !period || !model) return null;
    if (!overlap) {
      const toldPaid = namedPayment(session);
      return {content: {period, lines: storedForm(session), readAt, toldPaid}, model};
    }
    tellOverlap(steps.ask, overlap, id => steps.openReport(id));
    return null;
  }

  /** Sends the report at once, or after a question where something in it looks mistyped. */
  function checked(
    pressed: PressedReport,
    send: (report: ReadyReport) => Promise<void> | void,
    /** The customer gets its text as well. */
    hasText = true,
  ): Promise<void> | void {
    const report = ready(pressed);
    if (!report) return;
    const {session} = pressed;
    // What was written about it on another device stays there.
    const unnamed = hasText && unnamedPayment(session);
    const doubts = [
      ...billDoubts(session),
      ...steps.chargedAlready(report.content.period),
      ...(unnamed ? [`В «Тексте для заказчика» нет слов об оплате. ${unnamed}.`] : []),
    ].join('\n\n');
    if (confirmed.has(doubts) || steps.isCopy(report.content.lines)) return send(report);
    askAboutDoubts(steps.ask, doubts, () => {
      confirmed.add(doubts);
      void send(report);
    });
  }

  const warningsOn = (session: ReportSession, days: Period) => [
    ...billWarnings(session, steps.billsOfRooms(), steps.takenForPrices()),
    ...steps.otherBills(days),
  ];

  /** Gives false when it has failed, or something else was being sent. */
  async function alone(session: ReportSession, send: () => Promise<void>): Promise<boolean> {
    if (busy) return false;
    busy = true;
    try {
      // The customer must not get what the books would then refuse to mark as sent.
      totalsToStore(billedLines(session));
      await send();
      return true;
    } catch (error) {
      steps.showError(error);
      return false;
    } finally {
      busy = false;
    }
  }

  /** `make` hands the version over, unless that was done before. */
  async function handOver(
    version: HandedOver,
    session: ReportSession,
    make?: () => Promise<void>,
  ): Promise<void> {
    const warnings = warningsOn(session, version.period);
    const isMade = await alone(session, async () => {
      if (make) await kept(version, make);
      await steps.hearCustomer().catch(() => warnings.push(UNHEARD));
    });
    if (!isMade || !steps.isCurrent()) return;
    const sent = () => {
      const write = (keepAccepted: boolean) => steps.write({...version, keepAccepted}, session);
      if (steps.isAccepted()) askToKeepAcceptance(steps.ask, write);
      else write(false);
    };
    askWhetherSent(steps.ask, warnings, {sent, kept: () => steps.handOver(null)});
  }

  /** Stored first: the phone may end the app as soon as the messenger is in front. */
  async function kept(version: HandedOver, make: () => Promise<void>): Promise<void> {
    steps.handOver(version);
    try {
      await make();
    } catch (error) {
      steps.handOver(null);
      throw error;
    }
  }

  return {
    async sendDocument(format, make, pressed) {
      const {session} = pressed;
      const send = async ({content, model}: ReadyReport) => {
        // It stays owed since the first one went out, and accepted.
        if (steps.isCopy(content.lines)) await alone(session, () => make(model));
        else await handOver({...content, format}, session, () => make(model));
      };
      await checked(pressed, send, format !== 'excel');
    },
    askAgain: (version, session) => handOver(version, session),
    sendLink(pressed) {
      const {session} = pressed;
      void checked(pressed, ({content, model}) => {
        const send = () => void alone(session, () => steps.link(content, model, session));
        if (session.head?.accepted_at) askToLinkAnew(steps.ask, send);
        else send();
      });
    },
    acceptVerbally(pressed) {
      const {session} = pressed;
      void checked(
        pressed,
        ({content}) => {
          const version = {...content, format: 'verbal' as const};
          const sheet = verbalAcceptance(
            session,
            content.period,
            warningsOn(session, content.period),
          );
          steps.openSheet(sheet, version, session);
        },
        false,
      );
    },
  };
}
