/*
 * Collects what the customer could still be charged for, and what had better be taken out, as
 * cards with a text and a way to act. The books are read through useDbQuery; a condition that
 * fails makes a query give nothing instead of skipping it, because React needs the same hooks in
 * the same order on each rendering. Many handlers tell the desk the new lines, others write to the
 * books or open another screen. The cards keep the order in which they are added, except that a
 * job already paid goes to the top.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {Period} from '#/domain';
import {
  extraLine,
  FOR_ALL,
  formatRub,
  inQuotes,
  isForAll,
  isUsedByWork,
  isWorthReminding,
  kopecks,
  linesTakenOut,
  overrideLinePrice,
  qtyWithUnit,
  reportTotals,
  roomsOf,
  visibleLines,
} from '#/domain';
import {roomsOfObject} from '#/ledger/bills/room-prices';
import {isJobOver, paidAsPrice} from '#/reports/editor/extras';
import {addLine, leaveOutWorks, replaceLine} from '#/reports/editor/line-changes';
import {atLastPrices, lastBilledWork, usualMarkup} from '#/reports/lines/last-prices';
import type {Charge} from '#/reports/lines/expenses';
import {openExpenses, unbilledExpenses} from '#/reports/lines/expenses';
import {lyingMaterial} from '#/reports/lines/lying-material';
import {leftOutBefore} from '#/reports/lines/draft-lines';
import {billedLines, isAllOut, storedForm, withUid} from '#/reports/lines/edited-lines';
import {recordOf} from '#/reports/lines/period-model';
import {NOT_OWED, takeAsInPrice, takeAsNotOwed} from '#/reports/lines/not-owed';
import {besidePrices} from '#/reports/lines/room-prices';
import {withPromises} from '#/reports/lines/told-of-customer';
import {materialInPrices, usedMaterial, waitingMaterial} from '#/reports/lines/waiting-material';
import {waitingRooms} from '#/reports/lines/waiting-rooms';
import {billPaidJob, paidJobNote, paidWithoutBill} from '#/reports/sending/paid-without-bill';
import {sendAndAccept, VERBAL_ACCEPT} from '#/reports/sending/sent-reports';
import type {ReportDesk, ReportSurroundings} from '#/reports/session/task-runner';
import {mayChange, mayGrow} from '#/reports/session/task-runner';
import {isDraft} from '#/reports/session/transitions';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Unbilled} from './LyingCard';
import {END_AT_NOTHING} from './shown-blocks';

interface ReportDays {
  objectId: string;
  period: Period | null;
  around: ReportSurroundings;
}

/** What the books have of the days of the bill; nothing while there are none. */
function useOfDays<Found>(
  read: (db: Database, objectId: string, period: Period) => readonly Found[],
  {objectId, period}: Pick<ReportDays, 'objectId' | 'period'>,
  options?: {still: boolean},
): readonly Found[] {
  const db = useWorkspaceDb();
  const query = () => (period ? read(db, objectId, period) : []);
  // Keyed by the two dates and not by the period object, so an equal period built anew is no
  // reason to read again.
  return useDbQuery(query, [db, objectId, period?.from, period?.to], options)[0];
}

const leftWithPromises = (db: Database, objectId: string, period: Period) =>
  withPromises(db, objectId, leftOutBefore(db, objectId, period));

/** The customer reads what is noted there. */
function wayToComment(charges: readonly Charge[]): Unbilled['other'] {
  // Charges without a comment to edit drop out here. None left gives undefined and no button, one
  // opens its form directly, and several lead to a question which one is meant. Of two charges
  // with one editable comment, the button goes straight to that one.
  const ways = charges.flatMap(({name, commentOf: editId}) => {
    const onPress = () => router.push({pathname: '/cash/new', params: {editId}});
    return editId ? {text: inQuotes(name), onPress} : [];
  });
  const [way, ...others] = ways;
  if (!way) return undefined;
  const ask = () =>
    appAlert('Какой комментарий исправить?', 'Его прочитает заказчик.', [
      ...ways,
      {text: 'Отмена', style: 'cancel'},
    ]);
  return {label: 'Исправить комментарий', onPress: others.length > 0 ? ask : way.onPress};
}

/** What the customer may still be charged for, each with the way to it. */
export function useUnbilled(desk: ReportDesk, {objectId, period, around}: ReportDays) {
  const db = useWorkspaceDb();
  const session = desk.session();
  const {lines} = session;
  const {others, inPrices} = around;
  const isOpen = isDraft(session);
  // A sent report counts as paid 0 here, which keeps the remarks on overpayment to drafts.
  const paid = isOpen ? session.paid : 0;

  // Leaves out the period of a sent report, so that useOfDays finds nothing for it while the hooks
  // still run.
  const open = {objectId, period: isOpen ? period : null};
  const {head} = session;
  const isGrowing = head !== null && mayGrow(head, around);
  const lying = useOfDays(lyingMaterial, {objectId, period: isGrowing ? period : null});
  const unbilled = lying.map(({text, way}): Unbilled => {
    return {text, label: way.label, onPress: () => router.push(way.route)};
  });
  const [paidJob] = useDbQuery(
    () => (isOpen && period ? paidWithoutBill(db, objectId, period) : null),
    [db, objectId, isOpen, period],
  );
  if (paidJob && period) {
    const onPress = () => {
      // Typed edits are stored before the separate bill is written, since the reload afterwards
      // reads the report from the books again.
      desk.saveNow();
      const bill = () => billPaidJob(db, objectId, period, seedDeps, session.head!.id);
      if (attempt(bill)) desk.reload();
    };
    unbilled.unshift({text: paidJobNote(paidJob), label: 'Провести отдельно', onPress});
  }
  const charge = (charges: readonly Pick<Charge, 'name' | 'amount'>[], text: string): Unbilled => {
    // Each charge becomes a line of one «усл» priced at its full amount. The reduce then adds them
    // to the present lines one after another, so a single press brings in the whole group.
    const added = charges.map(({name, amount}) => extraLine(name, 'усл', 1, amount));
    const onPress = () => desk.tell({type: 'linesEdited', lines: added.reduce(addLine, lines)});
    return {text, label: 'Добавить в отчёт', onPress};
  };

  // The books don't change with each key that is typed in a line.
  const spent = useOfDays(openExpenses, open);
  const [expenses] = useDbQuery(
    () => (isOpen && period ? unbilledExpenses(db, objectId, period, lines, spent) : []),
    [db, objectId, isOpen, period, lines, spent],
  );
  for (const charges of expenses) {
    const named = charges.map(({name, amount}) => `${inQuotes(name)} на ${formatRub(amount)}`);
    // Fits the grammar to the number: two expenses read «Расходы … не вошли. Если за них», one
    // reads «Расход … не вошёл. Если за него».
    const [what, whatFor] =
      charges.length > 1
        ? ['Расходы', 'не вошли. Если за них']
        : ['Расход', 'не вошёл. Если за него'];
    const text = `${what} ${named.join(', ')} в отчёт ${whatFor} платит заказчик, добавьте.`;
    unbilled.push({...charge(charges, text), other: wayToComment(charges)});
  }

  const {billed} = reportTotals(billedLines(session));
  const [isOver] = useDbQuery(
    () => isOpen && period !== null && isJobOver(db, objectId, period),
    [db, objectId, isOpen, period],
  );
  const [above] = useDbQuery(
    () => (isOpen ? paidAsPrice(db, objectId, {paid, billed, isOver}) : 0),
    [db, objectId, isOpen, paid, billed, isOver],
  );
  const leftBefore = useOfDays(leftWithPromises, open);
  // Who leaves work to a later bill was paid ahead for it.
  const isWaiting = linesTakenOut(lines).length > 0 || leftBefore.some(({isAgreed}) => !isAgreed);
  // A separately paid job or work left for later already explains the extra money, so it isn't
  // taken for a price for everything.
  const beyond = paidJob || isWaiting ? 0 : above;
  const rounding = lines.find(isForAll);
  if (rounding) {
    // The price for everything stays what it is, whatever is recorded after it.
    const sum = kopecks(rounding.price_billed + paid - billed);
    if (sum > 0 && isWorthReminding(Math.abs(paid - billed))) {
      const changed = overrideLinePrice(rounding, sum);
      unbilled.push({
        text: `Заказчик заплатил ${formatRub(paid)}, а в отчёте с «${FOR_ALL}» ${formatRub(billed)}. Если это цена за всё, пересчитайте строку.`,
        label: 'Пересчитать',
        onPress: () => desk.tell({type: 'linesEdited', lines: replaceLine(lines, changed)}),
      });
    }
  } else if (beyond > 0) {
    const text = `Заказчик уже заплатил на ${formatRub(beyond)} больше. Если это не аванс, а цена за всё, добавьте их и отправьте отчёт или нажмите «Принят на словах», иначе они останутся вашим долгом.`;
    unbilled.push(charge([{name: FOR_ALL, amount: beyond}], text));
  }

  // These are rooms left out of earlier bills. Adding them appends their charges to the lines as
  // they stand.
  for (const {text, charges, left} of waitingRooms(leftBefore, session)) {
    unbilled.push({
      text,
      label: 'Добавить в отчёт',
      onPress: () => desk.tell({type: 'linesEdited', lines: [...lines, ...charges.map(withUid)]}),
      other: {
        label: NOT_OWED,
        // Asks first because the answer reaches beyond this report: it is stored in the books for
        // later ones too. The lines of this report aren't touched.
        onPress: () =>
          appAlert('Больше не предлагать?', 'В новых отчётах этого не будет.', [
            {text: 'Отмена', style: 'cancel'},
            {text: 'Да', onPress: () => attempt(() => takeAsNotOwed(db, left, seedDeps))},
          ]),
      },
    });
  }

  // A customer refuses a room when he has read the bill.
  const isChanging = session.dirty || (head !== null && mayChange(head, around));
  for (const {text, works, record} of isChanging
    ? besidePrices(lines, others, inPrices.works)
    : []) {
    // Does two things: the books note these works of this report as being in the price, and the
    // session's lines lose them.
    const takeOut = () => {
      attempt(() => takeAsInPrice(db, session.head!.id, works, seedDeps));
      desk.tell({type: 'linesEdited', lines: leaveOutWorks(lines, works)});
    };
    const open = () =>
      router.push({
        pathname: '/output/new',
        params: {editId: record && recordOf(db, objectId, record.work)},
      });
    // With a record the user is sent to correct it where it was entered; without one the works can
    // be taken out right here.
    unbilled.push(
      record
        ? {text, label: record.label, onPress: open}
        : {text, label: 'Убрать эти работы', onPress: takeOut},
    );
  }
  const used = useOfDays(usedMaterial, {objectId, period: isChanging ? period : null});
  // Adds the lines of the other reports, so that the material is judged against what has been
  // charged there as well.
  const bill = {...session, charged: others.flatMap(other => other.lines)};
  // materialInPrices is asked only when the first check finds nothing, so there is one card about
  // material at most.
  const unworked = waitingMaterial(bill, used) ?? materialInPrices(bill, used);
  if (unworked) {
    unbilled.push({
      text: unworked.text,
      label: 'Убрать и материал',
      onPress: () => desk.tell({type: 'linesEdited', lines: unworked.lines}),
    });
  }
  if (period && isOpen && isAllOut(session)) {
    const end = () => {
      // Takes the state at the press, as ordinary sending does, and stores those lines and not the
      // rendered ones. The report is written as verbal and accepted in one step, so no document
      // goes out.
      const seen = desk.press();
      if (!seen) return;
      const {session: pressed, readAt} = seen;
      const bill = {period, lines: storedForm(pressed), readAt, format: 'verbal'} as const;
      const write = () => sendAndAccept(db, pressed.head!.id, bill, seedDeps, VERBAL_ACCEPT);
      if (attempt(write)) desk.sent(pressed);
    };
    const text = 'Если выставлять нечего, закройте отчёт: отправлять его не нужно.';
    unbilled.push({text, label: END_AT_NOTHING, onPress: end});
  }
  // Earlier bills don't change with each line that is typed in this one.
  const agreed = atLastPrices(lines, useOfDays(lastBilledWork, open, {still: true}));
  if (agreed) {
    unbilled.push({
      text: agreed.text,
      label: 'Взять цену прошлого отчёта',
      onPress: () => desk.tell({type: 'linesEdited', lines: agreed.lines}),
    });
  }
  const [usual] = useDbQuery(
    () => (isOpen ? usualMarkup(db, objectId) : null),
    [db, objectId, isOpen],
  );
  const isCharged = visibleLines(lines, session.includeMaterials).some(
    line => isUsedByWork(line) && line.qty_billed > 0,
  );
  // Offered only while the material markup here is exactly 0: one that the user has chosen, even a
  // smaller one, is left alone. There must also be a visible line of material used by work with a
  // quantity above 0, so a report that hides its materials gets no such card.
  if (usual && isCharged && session.markup.material === 0) {
    const {name, percent} = usual;
    const markup = qtyWithUnit(percent, '%');
    unbilled.push({
      text: `На объекте «${name}» к материалу добавлено ${markup}, а здесь наценки нет.`,
      label: `Добавить ${markup}`,
      onPress: () => desk.tell({type: 'markupPicked', section: 'material', percent}),
    });
  }
  // Read for a sent report too, unlike the queries that go through `open`, because the lines are
  // matched with their rooms in either state.
  const rooms = roomsOf(lines, useOfDays(roomsOfObject, {objectId, period}, {still: true}));
  return {unbilled, rooms};
}
