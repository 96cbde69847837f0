import type {BulkLine, PriceOp} from '#/assistant/prices/price-ops';
import type {AuditFix, Money, Quantity} from '#/domain';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';

/** A line of the assistant, with the material that it seems to mean. */
export interface MatchedLine {
  name: string;
  qty: Quantity;
  unit: string;
  materialId: string | null;
  materialName: string | null;
  materialUnit: string | null;
  /** From 0 to 1. */
  confidence: number;
  price: Money | null;
  /** The user named the price. */
  priceSaid: boolean;
}

/** A work of the default price list that an object lacks. */
export interface PulledWork {
  workTypeId: string;
  name: string;
  unit: string;
  price: Money;
}

export interface MergedRecord {
  id: string;
  name: string;
  unit: string;
  /** Of a work: only that of the kept one stays. */
  default_price?: Money;
}

/** How the price of a work is to change, whatever it is by then. */
export interface AskedChange {
  workId: string;
  ops: readonly PriceOp[];
}

interface Merge {
  keep: MergedRecord;
  drop: MergedRecord;
}

/** Null for the warehouse, or for the default price list. */
interface OnObject {
  objectId: string | null;
  objectName: string | null;
}

interface Changes {
  merge_materials: Merge;
  merge_works: Merge;
  /** `changes` is what was asked as of the last count; `skipped` are ids that the price list lacks. */
  set_prices: OnObject & {
    asked: readonly AskedChange[];
    changes: BulkLine[];
    skipped: string[];
  };
  audit_fix: {findingId: string; title: string; detail: string; fix: AuditFix};
  price_pull: {objectId: string; objectName: string; works: PulledWork[]};
  receipt: OnObject & {lines: MatchedLine[]; supplier?: string; doc_date?: string};
  writeoff: OnObject & {lines: MatchedLine[]};
  buy_add: OnObject & {drafts: VoiceBuyDraft[]};
}

type ProposalKind = keyof Changes;

/** One change that the assistant suggests, of any kind or of the given ones; only the user makes it. */
export type AssistantProposal<Kind extends ProposalKind = ProposalKind> = {
  [One in Kind]: {id: string; reason: string; kind: One} & Changes[One];
}[Kind];
