import type {Database} from '#/db/database';
import type {AcceptedReport, Money, PayoutLine} from '#/domain';
import {
  defaultAdvanceObject,
  formatDate,
  formatRub,
  kopecksToInput,
  localDay,
  parseRubles,
  sumKopecks,
} from '#/domain';
import {planPayout} from '#/team/owner/payouts/payouts';
import {totalOrNone} from '#/ui/numbers/typed-numbers';
import type {PayoutChoices, PayoutTarget} from './debts';

export interface Plan {
  lines: PayoutLine[];
  error: string | null;
}

/** What was typed over the planned amounts, by `lineKey`. */
export type Overrides = Readonly<Partial<Record<string, string>>>;

/** The basis of a payout that pays no report. */
export const ADVANCE = '';

export const lineKey = ({report_id}: PayoutLine) => report_id ?? ADVANCE;

export function startAmount({preset, debt}: PayoutTarget): string {
  return kopecksToInput(Math.max(0, preset?.amount ?? debt));
}

export function startAdvanceObject({preset, reports, objects}: PayoutTarget): string | null {
  return preset?.object_id ?? defaultAdvanceObject(reports) ?? objects[0]?.id ?? null;
}

export function planOf(
  db: Database,
  {member_id, reports, preset}: PayoutTarget,
  amountText: string,
  advanceObject: string | null,
): Plan {
  const amount = parseRubles(amountText) ?? 0;
  if (amount <= 0) return {lines: [], error: null};
  if (preset) return {lines: [{...preset, amount}], error: null};
  try {
    return {lines: planPayout(db, member_id, amount, reports, advanceObject), error: null};
  } catch (error) {
    if (error instanceof RangeError) return {lines: [], error: error.message};
    throw error;
  }
}

export function withOverrides(
  planned: readonly PayoutLine[],
  overrides: Overrides,
): {lines: PayoutLine[]; total: Money | null; isPayable: boolean} {
  const lines = planned.map(line => {
    const typed = overrides[lineKey(line)];
    return typed === undefined ? line : {...line, amount: parseRubles(typed) ?? 0};
  });
  const total = totalOrNone(() => sumKopecks(lines.map(line => line.amount)));
  return {lines, total, isPayable: Boolean(total) && lines.every(line => line.amount > 0)};
}

/** Null while the payout stays within the debt. */
export function overDebtQuestion(debt: Money, total: Money): string | null {
  if (total <= Math.max(0, debt)) return null;
  return `Долг бригаде ${formatRub(debt)}, выплата ${formatRub(total)}. Разница станет авансом бригаде. Внести?`;
}

function acceptedOn(report: AcceptedReport | undefined): string {
  return report?.accepted_at ? ` от ${formatDate(localDay(report.accepted_at))}` : '';
}

export function lineLabel({objects, reports}: PayoutChoices, line: PayoutLine): string {
  const name = objects.find(({id}) => id === line.object_id)?.name ?? 'объект';
  const report = reports.find(({id}) => id === line.report_id);
  return `${name} · ${line.report_id ? `по отчёту${acceptedOn(report)}` : 'аванс'}`;
}

/** The object that a payout lies on is always among them. */
export function objectOptions(objects: PayoutChoices['objects'], present?: string) {
  const isMissing = present !== undefined && !objects.some(({id}) => id === present);
  const offered = isMissing ? [{id: present, name: 'объект'}, ...objects] : objects;
  return offered.map(({id, name}) => ({value: id, label: name}));
}

export function basisOptions(reports: readonly AcceptedReport[], object: string) {
  return [
    {value: ADVANCE, label: 'Аванс / без отчёта'},
    ...reports
      .filter(report => report.object_id === object)
      .map(report => ({
        value: report.id,
        label: `Отчёт${acceptedOn(report)} · ${formatRub(report.total)}`,
      })),
  ];
}

export function basisOn(reports: readonly AcceptedReport[], object: string, basis: string): string {
  return reports.some(({id, object_id}) => id === basis && object_id === object) ? basis : ADVANCE;
}
