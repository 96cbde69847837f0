import type {Href} from 'expo-router';

export interface InsightAction {
  label: string;
  route: Href;
}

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
