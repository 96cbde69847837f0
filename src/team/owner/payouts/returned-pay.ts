import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {formatDate, formatRub, kopecks, sumKopecks} from '#/domain';
import type {BrigadeMark} from '#/ledger/crews/brigade-map';
import {crewNamed} from '#/ledger/crews/crew-named';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import type {CashInput} from '#/ledger/money/cash';
import type {Payment} from './payments';
import {cancelPayment, editPayment, listPayments} from './payments';
import {isStanding, valuesOf} from './payout-rows';

// What a crew gives back lowers what it was paid. Entered as an income, it would leave the crew with an advance.

/** By that day, the latest first. */
function paidTo(db: Database, crew: string, day: string): Payment[] {
  const crews = crewsOfPerson(db, crew);
  return listPayments(db).filter(
    ({member_id, pay_date, parts}) =>
      crews.includes(member_id) && pay_date <= day && parts.some(isStanding),
  );
}

const GIVEN_BACK = /возвра|верну|обратно|лишн/i;

/** The crew whose pay an income may be. What was told aloud stands as a customer's payment until it is changed. */
export function crewReturning(
  db: Database,
  {kind, category, amount, op_date, note}: CashInput,
): BrigadeMark | null {
  const words = note ?? '';
  const isMeant = kind === 'in' && (category === 'other' || GIVEN_BACK.test(words));
  const crew = isMeant ? crewNamed(db, words) : null;
  const paid = crew ? paidTo(db, crew.id, op_date) : [];
  return sumKopecks(paid.map(payment => payment.amount)) >= amount ? crew : null;
}

/** Lowers what the crew was paid last, which was the sum too much. */
export function takePayBack(
  db: Database,
  crew: string,
  {amount, op_date, note}: CashInput,
  deps: ServiceDeps,
): void {
  immediately(db, tx => {
    let left = amount;
    for (const payment of paidTo(tx, crew, op_date)) {
      if (left === 0) return;
      const returned = Math.min(left, payment.amount);
      left = kopecks(left - returned);
      if (returned === payment.amount) {
        cancelPayment(tx, payment.id, deps);
        continue;
      }
      const values = valuesOf(payment.parts.find(isStanding)!);
      const told = `возвращено ${formatRub(returned)} ${formatDate(op_date)}`;
      const notes = [values.note, told, note?.trim()].filter(Boolean).join(', ');
      const edit = {...values, amount: kopecks(payment.amount - returned), note: notes};
      editPayment(tx, payment.id, edit, deps);
    }
  });
}
