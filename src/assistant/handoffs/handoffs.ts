import type {Href} from 'expo-router';
import type {AssistantProposal} from '#/assistant/proposals/proposal';
import {Listeners} from '#/domain/waiting/listeners';

const HANDOFF_KINDS = ['price_pull', 'receipt', 'writeoff', 'buy_add'] as const;
export type HandoffKind = (typeof HANDOFF_KINDS)[number];

/** What the assistant proposes and the user checks and saves in an ordinary form. */
export type Handoff<Kind extends HandoffKind = HandoffKind> = AssistantProposal<Kind>;

export function isHandoff(proposal: AssistantProposal): proposal is Handoff {
  return HANDOFF_KINDS.some(kind => kind === proposal.kind);
}

export function handoffRoute(handoff: Handoff): Href {
  const {id} = handoff;
  switch (handoff.kind) {
    case 'price_pull':
      return {pathname: '/object/[id]/price', params: {id: handoff.objectId, pull: id}};
    case 'receipt':
      return {pathname: '/confirm/receipt/[id]', params: {id, from: 'assistant'}};
    case 'writeoff':
      return {pathname: '/writeoff/new', params: {draft: id}};
    case 'buy_add':
      return {pathname: '/buy/edit', params: {draft: id}};
  }
}

const pending = new Map<string, Handoff>();
let finished = new Map<string, string>();
const listeners = new Listeners();

export function putHandoff(handoff: Handoff): void {
  pending.set(handoff.id, handoff);
}

/** Stays pending: a form that was left without saving can be opened again. */
export function peekHandoff<Kind extends HandoffKind>(
  id: string | null | undefined,
  kind: Kind,
): Handoff<Kind> | null {
  const handoff = pending.get(id ?? '');
  return handoff?.kind === kind ? (handoff as Handoff & Handoff<Kind>) : null;
}

/** The form saved what was proposed; the note tells the assistant how much of it. */
export function finishHandoff(id: string, note = ''): void {
  if (!pending.delete(id)) return;
  finished.set(id, note);
  listeners.tell();
}

/** Books a proposal that is still pending, and finishes it with the note that `book` gives. */
export function bookHandoff({id, kind}: Handoff, book: () => string): boolean {
  if (!peekHandoff(id, kind)) return false;
  finishHandoff(id, book());
  return true;
}

/** The notes of the hand-offs finished since the last call, by their ids. */
export function takeFinished(): Map<string, string> {
  const taken = finished;
  finished = new Map();
  return taken;
}

export const subscribeHandoff = listeners.add;
