/*
 * Connects the sender, which leads a sending through its questions, with this screen: the
 * database, the sheet for the day of acceptance, the sharing of documents and the desk. The
 * returned function takes a press from the desk, adds the period and a possible overlap, and picks
 * the sender's method for the format. That pressed state travels along and comes back to the desk
 * through sent or linked. A version that was handed over earlier and is still stored is asked
 * about again when the screen opens.
 */
import {useEffect, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {isPriceOfWork, toIsoDate} from '#/domain';
import {withDeadline} from '#/domain/waiting/deadline';
import type {Template} from '#/reports/blanks/templates';
import {sharePdf} from '#/reports/documents/report-pdf';
import {shareInBlank, shareXlsx} from '#/reports/documents/report-workbooks';
import {daysOfPhotos} from '#/reports/lines/period-model';
import type {ReportChange} from '#/reports/lines/report-changes';
import {billsTooMuch, isOnlyCopy, otherVersionsNotes} from '#/reports/lines/report-changes';
import {takenForPrices} from '#/reports/lines/not-owed';
import {billsOfRooms} from '#/reports/lines/room-prices';
import {handedOver, storeHandedOver} from '#/reports/records/handed-over';
import {getReportHead, overlappingReport} from '#/reports/records/records';
import type {AcceptanceSheet} from '#/reports/sending/acceptance';
import {hearCustomer} from '#/reports/sending/link-answers';
import {chargedAlready} from '#/reports/sending/paid-without-bill';
import {sendReportLink, shareText} from '#/reports/sending/report-links';
import {reportSender} from '#/reports/sending/sender';
import type {ReportFormat} from '#/reports/sending/sent-reports';
import {sendAndAccept, sendReport, VERBAL_ACCEPT} from '#/reports/sending/sent-reports';
import type {GoWithout} from '#/reports/session/questions';
import {askToGoWithoutPhotos, Declined} from '#/reports/session/questions';
import type {ReportDesk} from '#/reports/session/task-runner';
import {reportPeriod} from '#/reports/session/transitions';
import {useWorkspaceClient} from '#/server/clients';
import {appAlert} from '#/ui/dialogs/app-alert';
import {sendText} from '#/ui/dialogs/send-text';
import {attempt, showError} from '#/ui/errors/show-error';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';

/** The question for the day of an acceptance, and what follows the answer. */
export interface OpenSheet extends AcceptanceSheet {
  accept: (date: string) => void;
}

interface SendingScreen {
  showSheet: (sheet: OpenSheet) => void;
  openReport: (id: string) => void;
}

/** The question whether the customer has got the document mustn't wait for a bad network. */
const PATIENCE_MS = 5_000;

/**
 * The shape in which React Native's FormData takes a file. The name and the type are the same for
 * all photos, whatever the uri.
 */
const photo = (uri: string) => ({uri, name: 'photo.jpg', type: 'image/jpeg'});

/** Sends the report in the way of that format; the format "template" comes with its blank. */
export function useReportSending(
  desk: ReportDesk,
  id: string,
  {showSheet, openReport}: SendingScreen,
): (format: ReportFormat, blank?: Template) => void {
  const db = useWorkspaceDb();
  const client = useWorkspaceClient();
  const {appAlert: ask, isCurrent} = useWorkspaceActions();
  // Whoever has left the screen must be asked too, or the sending would wait for ever.
  const goWithout: GoWithout = uris => askToGoWithoutPhotos(appAlert, daysOfPhotos(db, uris));
  // Made once, so these functions keep what they saw in the first rendering. That is why they ask
  // desk.session() when they are called and don't hold a session of their own.
  const [sender] = useState(() =>
    reportSender({
      ask,
      // A Declined passes without a message; any other error is shown.
      showError: error => void (error instanceof Declined || showError(error)),
      isCurrent,
      openReport,
      otherBills(days) {
        const {head} = desk.session();
        // He is asked about those before it goes out.
        const isOther = (change: ReportChange) => !billsTooMuch(change);
        // Without a loaded head there is no object whose bills could be looked up, so the list is
        // empty. The same holds for the two functions like it below.
        return head ? otherVersionsNotes(db, head.object_id, days, isOther) : [];
      },
      billsOfRooms() {
        const {head, lines} = desk.session();
        const own = {reportId: id, hasPrice: lines.some(isPriceOfWork)};
        return head ? billsOfRooms(db, head.object_id, own) : [];
      },
      takenForPrices: () => takenForPrices(db, id),
      chargedAlready(days) {
        const {head} = desk.session();
        return head ? chargedAlready(db, head, days) : [];
      },
      handOver: version => storeHandedOver(db, id, version, seedDeps),
      hearCustomer: () => withDeadline(hearCustomer(db, client(), id), PATIENCE_MS),
      isAccepted: () => !!getReportHead(db, id)?.accepted_at,
      isCopy: lines => isOnlyCopy(db, id, lines),
      write(version, pressed) {
        // The desk hears of the sending only after the version is stored. If the write fails, the
        // report stays as it was and can be sent again.
        if (attempt(() => sendReport(db, id, version, seedDeps))) desk.sent(pressed);
      },
      openSheet(question, version, pressed) {
        // Nothing is stored when the sheet opens. The sending and the acceptance are written in
        // one call, with the day the user picked, so closing the sheet without an answer leaves
        // the books alone.
        const accept = (date: string) => {
          const write = () => sendAndAccept(db, id, version, seedDeps, VERBAL_ACCEPT, date);
          if (attempt(write)) desk.sent(pressed);
        };
        showSheet({...question, accept});
      },
      // The link is made before the text is offered. If that fails, the await throws and the
      // customer gets no message with an address that doesn't work.
      async link(content, billed, pressed) {
        const version = {...content, reportId: id, model: billed, photo, goWithout};
        const url = await desk.linked(pressed, () =>
          sendReportLink(db, client(), version, seedDeps),
        );
        sendText(shareText(billed, url));
      },
    }),
  );

  useEffect(() => {
    // handOver puts the version into the database, so the question whether the customer got it
    // outlives the screen. It comes back here on the next opening.
    const version = handedOver(db, id);
    if (version) void sender.askAgain(version, desk.session());
  }, [db, desk, id, sender]);

  return (format, blank) => {
    // The desk may give nothing for a press, and then nothing is sent.
    const seen = desk.press();
    if (!seen) return;
    const {head} = seen.session;
    const period = reportPeriod(seen.session, toIsoDate(new Date()));
    // Looked up in the books at the press, so a report sent since the last rendering is noticed.
    // Without a head or a period the chain stops at that empty value.
    const overlap = head && period && overlappingReport(db, head.object_id, period, id);
    const pressed = {...seen, period, overlap};
    // The order matters. A blank is tested before the remaining formats, so a document with one
    // goes into it. What is left after Excel becomes a PDF, which is why "template" has to come
    // with its blank.
    if (format === 'verbal') sender.acceptVerbally(pressed);
    else if (format === 'link') sender.sendLink(pressed);
    else if (blank) void sender.sendDocument(format, model => shareInBlank(blank, model), pressed);
    else if (format === 'excel') void sender.sendDocument(format, shareXlsx, pressed);
    else void sender.sendDocument(format, model => sharePdf(model, goWithout), pressed);
  };
}
