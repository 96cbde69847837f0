import type {AuditTarget} from '#/domain';
import type {MendingMove} from '#/ledger/stock/elsewhere';

export type InsightAction =
  | {label: string; route: 'jobs' | 'receipt' | 'receipt_later' | 'trash'}
  | {label: string; route: 'record'; target: AuditTarget}
  | {label: string; route: 'object' | 'requests' | 'crew_reports'; objectId: string}
  | {label: string; route: 'report'; objectId: string; reportId: string}
  | {label: string; route: 'crew_material'; crewId: string}
  | {label: string; route: 'move'; move: MendingMove};

/** A task for today that the books themselves point to. */
export interface InsightCard {
  kind:
    | 'crew_records'
    | 'customer_comment'
    | 'repeated_payment'
    | 'unparsed_receipts'
    | 'writeoff_no_income'
    | 'unbilled_work'
    | 'customer_debt'
    | 'today_no_receipts';
  /** Its kind and, where each object has its own, the object. */
  key: string;
  title: string;
  hint: string;
  action: InsightAction;
}
