import type {ObjectStatus} from './enumerations';
import type {Money} from './money';
import type {Quantity} from './quantity';

/** The live records that the audit looks over. */
export interface AuditData {
  materials: AuditMaterial[];
  workTypes: {id: string; name: string; unit: string; default_price: Money; refs: number}[];
  /** Price lists of the active objects. */
  objectPrices: {
    object_work_id: string;
    object_id: string;
    object_name: string;
    name: string;
    unit: string;
    price: Money;
    default_price: Money;
    /** It was typed after the default one, which may then be the mistyped one. */
    is_newer?: boolean;
  }[];
  /** By material: one, or the only two that were paid. */
  usualPrices: ReadonlyMap<string, readonly Money[]>;
  /** By material, those that the user has called right when he was asked. */
  acceptedPrices: ReadonlyMap<string, readonly Money[]>;
  /** At least those that the rules find fault with. */
  purchases: AuditPurchase[];
  /** Of which there is far more than was ever bought at once. */
  unlikelyAmounts: {id: string; object_id: string | null; material_id: string; text: string}[];
  /** Own objects that another device has created, too; by the later one and its day. */
  objectTwins: {id: string; name: string; date: string}[];
  /** Those whose material was never written off. */
  outputs: {id: string; object_id: string; object_name: string; work_date: string}[];
  /** One entry for each object and day with material that was written off by hand, and for no work. */
  manualWriteoffs: {object_id: string; object_name: string; date: string}[];
  /** At least those whose customer has paid more than he was billed. */
  objects: {
    id: string;
    name: string;
    status: ObjectStatus;
    billed: Money;
    received: Money;
    /** Those that the user can change, the largest first. */
    payments: {id: string; amount: Money}[];
  }[];
  /** Write-offs booked at no cost, by material, with the cost they should have. */
  zeroCost: {material_id: string; name: string; total: Money}[];
  repeated: (RepeatedEntry & {object_name: string})[];
  /** Expenses by which a customer seems to have got back what he had paid ahead. */
  refunds: (RefundEntry & {id: string; object_name: string})[];
  /** Where else what was written off may have come from, and what to do; null where it was never bought. */
  elsewhere: string | null;
  /** What was written off beyond what came, or beyond what lay on an object. */
  overdrawn: {
    id: string;
    name: string;
    unit: string;
    own_qty: Quantity;
    /** The object, if only that lacks some. */
    place: string | null;
    place_name: string | null;
    /** What to do if perhaps no receipt is missing. */
    advice: string | null;
  }[];
}

export interface AuditMaterial {
  id: string;
  name: string;
  unit: string;
  /** Without what customers have brought. */
  stock_qty: Quantity;
  /** Set where the warehouse owes some, whatever lies on objects. */
  warehouse_qty?: Quantity;
  is_reusable: boolean;
  /** Live purchase lines and write-offs; what has no twin needs no count. */
  refs: number;
  /** It came from another owner, and can't be merged with the user's own. */
  is_handed_over?: boolean;
}

/** What stands in the books several times alike. */
export interface RepeatedEntry {
  /** "Закупка" */
  name: string;
  date: string;
  /** Where the same stands under an earlier day. */
  firstDate?: string;
  /** How else the same stands: "на складе". */
  also?: string;
  /** Where that is another customer's object. */
  alsoOn?: string;
  object_id: string | null;
  /** None of material: its name tells how much it is. */
  amount: Money;
  times: number;
  /** Whom a payout went to. */
  crew?: string;
  /** It is but one line of records that have others. */
  isLine?: boolean;
  /** At least the first and the last, where one device may have entered them all. */
  records?: readonly string[];
  /** The last one entered that can be deleted, or where to look for it. */
  target: AuditTarget;
  /** What comes before that, where none can be. */
  undoFirst?: string;
  /** What to do, where no record is to be deleted. */
  advice?: string;
}

export interface RefundEntry {
  date: string;
  object_id: string | null;
  amount: Money;
}

export interface AuditPurchase {
  id: string;
  object_id: string | null;
  supplier: string | null;
  total: Money;
  /** The document's own total, where all its lines were booked and can be measured by it. */
  printed?: Money | null;
  is_customer_supplied: boolean;
  items: {material_id: string; qty: Quantity; price: Money}[];
}

export type AuditFix =
  | {op: 'merge_materials'; keep: string; drop: string}
  | {op: 'merge_work_types'; keep: string; drop: string}
  | {op: 'raise_object_price'; object_work_id: string; price: Money}
  | {op: 'recost_zero'; material_ids: string[]}
  | {op: 'take_as_refund'; expense_id: string};

export type AuditTarget =
  | {screen: 'material' | 'object' | 'object_price'; id: string}
  | {screen: 'purchase'; id: string; object_id: string | null}
  | {screen: 'output'; id: string; object_id: string}
  | {screen: 'forgotten_output'; object_id: string; date: string}
  | {screen: 'payment' | 'writeoff' | 'move'; id: string}
  | {screen: 'payouts'}
  | {screen: 'to_warehouse'; material_id: string; qty: Quantity};

export interface AuditFinding {
  /** Made of record ids. Not unique in a list. */
  id: string;
  /** What is amiss by how much: once it is more or less, it is news to whoever has hidden the finding. */
  amount?: number;
  /** Ids under which the same doubt is told once more is known. */
  later?: string[];
  kind:
    | 'duplicate_material'
    | 'similar_material'
    | 'duplicate_work'
    | 'duplicate_object'
    | 'negative_stock'
    | 'receipt_sum_mismatch'
    | 'purchase_price_outlier'
    | 'purchase_qty_outlier'
    | 'output_without_writeoff'
    | 'writeoff_without_output'
    | 'object_price_below_default'
    | 'customer_overpaid'
    | 'refund_as_expense'
    | 'repeated_entry'
    | 'zero_cost_writeoffs';
  severity: 'error' | 'warn' | 'info';
  title: string;
  detail: string;
  fix?: AuditFix;
  /** Instead of a fix where the object's price may be right, and the default one wrong. */
  mistyped?: {object_work_id: string; default_price: Money};
  target?: AuditTarget;
}
