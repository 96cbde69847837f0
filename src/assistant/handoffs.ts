import type {Money, Quantity} from '#/domain';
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

interface HandoffTo {
  id: string;
  /** Null for the warehouse. */
  objectId: string | null;
  objectName: string | null;
}

interface PricePull extends HandoffTo {
  kind: 'price_pull';
  works: {workTypeId: string; name: string; unit: string; price: Money}[];
}

export interface ReceiptHandoff extends HandoffTo {
  kind: 'receipt';
  lines: MatchedLine[];
}

export interface WriteoffHandoff extends HandoffTo {
  kind: 'writeoff';
  lines: MatchedLine[];
}

interface BuyHandoff extends HandoffTo {
  kind: 'buy_add';
  drafts: VoiceBuyDraft[];
}

/** What the assistant proposes and the user checks and saves in an ordinary form. */
export type Handoff = PricePull | ReceiptHandoff | WriteoffHandoff | BuyHandoff;

const pending = new Map<string, Handoff>();
let finished = new Map<string, string>();
const listeners = new Set<() => void>();

export function putHandoff(handoff: Handoff): void {
  pending.set(handoff.id, handoff);
}

/** Stays pending: a form that was left without saving can be opened again. */
export function peekHandoff<Kind extends Handoff['kind']>(
  id: string | null | undefined,
  kind: Kind,
): Extract<Handoff, {kind: Kind}> | null {
  const handoff = pending.get(id ?? '');
  return handoff?.kind === kind ? (handoff as Extract<Handoff, {kind: Kind}>) : null;
}

/** The form saved what was proposed; the note tells the assistant how much of it. */
export function finishHandoff(id: string, note = ''): void {
  if (!pending.delete(id)) return;
  finished.set(id, note);
  for (const listener of [...listeners]) listener();
}

/** The notes of the hand-offs finished since the last call, by their ids. */
export function takeFinished(): Map<string, string> {
  const taken = finished;
  finished = new Map();
  return taken;
}

export function subscribeHandoff(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
