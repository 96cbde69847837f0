import type {Handoff} from '#/assistant/handoffs/handoffs';
import {isHandoff, putHandoff, subscribeHandoff, takeFinished} from '#/assistant/handoffs/handoffs';
import type {BulkLine} from '#/assistant/prices/price-ops';
import {applyProposal} from '#/assistant/proposals/apply-proposal';
import {fixAsOfNow} from '#/assistant/proposals/mending-proposals';
import {recounted} from '#/assistant/proposals/price-proposals';
import type {AssistantProposal} from '#/assistant/proposals/proposal';
import {executeTool} from '#/assistant/tools/executor';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {toIsoDate} from '#/domain';
import {Listeners} from '#/domain/waiting/listeners';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import type {KeloClient} from '#/server/client/kelo-client';
import type {FileRef} from '#/server/client/requests';
import type {AssistantMessage} from '#/server/formats/assistant';
import {chatErrorText, decisionText, userMessage} from './chat-texts';
import {runTurn, THINKING} from './turn';

const FIX_CHANGED = 'Пока вы смотрели, цифры изменились. Проверьте их и примените ещё раз.';

export interface SaidItem {
  kind: 'user' | 'assistant' | 'error';
  text: string;
  /** The spoken question that never got to the server; it can be sent again. */
  clip?: FileRef;
}

export interface ProposalItem {
  kind: 'proposal';
  proposal: AssistantProposal;
  state: 'pending' | 'applied' | 'rejected';
  /** Why it could not be applied the last time. */
  error?: string;
}

type ChatItem = SaidItem | ProposalItem;

export interface Chat {
  /** Only ever appended to, so an index names an item for good. */
  items: readonly ChatItem[];
  /** What the assistant is busy with; empty while it rests. */
  progress: string;
}

/** What the screen is to open after a decision. */
export type NextStep =
  | {open: 'form'; handoff: Handoff}
  | {open: 'prices'; proposal: AssistantProposal<'set_prices'>}
  | {open: 'offer'; updates: PriceUpdate[]};

interface ChatServices {
  db: Database;
  client: () => Pick<KeloClient, 'assistant' | 'assistantVoice'>;
  deps: ServiceDeps;
  /** A clip is deleted after its first sending; gives a copy that stays. */
  keepClip: (clip: FileRef) => Promise<FileRef>;
  deleteFile: (uri: string) => void;
  /** Ends when the screen has had its chance to draw. */
  drawn: () => Promise<void>;
}

/** The talk with the assistant. It outlives its screen: a turn goes on while nobody looks. */
export class Conversation {
  private chat: Chat = {items: [], progress: ''};
  private history: readonly AssistantMessage[] = [];
  /** What the user did with proposals since the last question. */
  private decisions: string[] = [];
  private typedText = '';
  private isAnswering = false;
  private isFormOpen = false;
  private readonly listeners = new Listeners();

  constructor(private readonly services: ChatServices) {}

  readonly snapshot = (): Chat => this.chat;

  /** What stands in the question field. */
  readonly typed = (): string => this.typedText;

  readonly type = (text: string): void => {
    this.typedText = text;
    this.publish(this.chat);
  };

  /** For a screen while it is open; forms that were saved before are taken in first. */
  readonly subscribe = (listener: () => void): (() => void) => {
    const leave = this.listeners.add(listener);
    this.takeSavedForms();
    const stop = subscribeHandoff(() => this.takeSavedForms());
    return () => {
      stop();
      leave();
    };
  };

  /** The chat is in front again, and may open another form. */
  readonly focused = (): void => {
    this.isFormOpen = false;
  };

  async ask(text: string): Promise<void> {
    const question = text.trim();
    if (!question || this.isAnswering) return;
    this.isAnswering = true;
    this.typedText = '';
    this.show(THINKING, {kind: 'user', text: question});
    const userText = userMessage(this.decisions.splice(0), question);
    const items = await this.answer(userText).catch(error => {
      this.typedText = [question, this.typedText].filter(Boolean).join('\n');
      return [failure(error)];
    });
    this.isAnswering = false;
    this.show('', ...items);
  }

  async askByVoice(clip: FileRef): Promise<void> {
    try {
      await this.askHeard(clip);
    } catch (error) {
      const kept = await this.services.keepClip(clip).catch(() => undefined);
      this.show('', {...failure(error), clip: kept});
    }
  }

  async sendClipAgain(index: number): Promise<void> {
    const item = this.chat.items[index];
    if (item?.kind !== 'error' || !item.clip || this.chat.progress) return;
    const {clip, ...unsent} = item;
    try {
      await this.askHeard(clip);
      this.services.deleteFile(clip.uri);
      this.replace(index, unsent);
    } catch (error) {
      this.replace(index, {...failure(error), clip});
      this.show('');
    }
  }

  private async askHeard(clip: FileRef): Promise<void> {
    this.show('Слушаю');
    const heard = await this.services.client().assistantVoice(clip);
    if (heard) return this.ask(heard);
    this.show('', {kind: 'error', text: 'Не расслышал - скажите ещё раз или напишите.'});
  }

  /** New prices are applied only with the `lines` as the user has left them on the check sheet. */
  decide(index: number, yes: boolean, lines?: BulkLine[]): NextStep | null {
    const item = this.chat.items[index];
    if (!isPending(item)) return null;
    const {proposal} = item;
    if (!yes) {
      this.settle(index, proposal, 'rejected', decisionText(proposal, 'отклонено'));
      return null;
    }
    if (isHandoff(proposal)) return this.handOff(proposal);
    if (proposal.kind !== 'set_prices') return this.apply(index, proposal);
    if (!lines) return this.recount(index, proposal);
    const ticked = lines.filter(line => line.on).length;
    const note = ticked < lines.length ? `${ticked} из ${lines.length}` : '';
    return this.apply(index, {...proposal, changes: lines}, note);
  }

  private async answer(userText: string): Promise<ChatItem[]> {
    const {db, deps, drawn} = this.services;
    const client = this.services.client();
    const today = () => toIsoDate(new Date(deps.now()));
    const {history, text, proposals} = await runTurn({
      history: this.history,
      userText,
      today: today(),
      send: request => client.assistant(request),
      exec: call => executeTool(db, call, {today: today(), newId: () => deps.newId()}),
      onProgress: async label => {
        if (label === this.chat.progress) return;
        this.show(label);
        await drawn();
      },
    });
    this.history = history;
    return [
      {kind: 'assistant', text},
      ...proposals.map(proposal => ({kind: 'proposal', proposal, state: 'pending'}) as const),
    ];
  }

  /** Once: a double tap would leave a second filled form under the first. */
  private handOff(handoff: Handoff): NextStep | null {
    if (this.isFormOpen) return null;
    this.isFormOpen = true;
    putHandoff(handoff);
    return {open: 'form', handoff};
  }

  /** Prices may have changed since they were proposed, or since a check that was refused. */
  private recount(index: number, proposal: AssistantProposal<'set_prices'>): NextStep | null {
    try {
      const fresh = recounted(this.services.db, proposal);
      this.replace(index, {kind: 'proposal', proposal: fresh, state: 'pending'});
      return {open: 'prices', proposal: fresh};
    } catch (error) {
      return this.refuse(index, proposal, error);
    }
  }

  private refuse(index: number, proposal: AssistantProposal, error: unknown): null {
    const message = error instanceof Error && error.message;
    const refused = message || 'Не получилось применить';
    this.replace(index, {kind: 'proposal', proposal, state: 'pending', error: refused});
    return null;
  }

  private apply(index: number, proposal: AssistantProposal, note?: string): NextStep | null {
    const {db, deps} = this.services;
    let updates: PriceUpdate[];
    try {
      updates = applyProposal(db, proposal, deps);
    } catch (error) {
      const fresh = proposal.kind === 'audit_fix' ? fixAsOfNow(db, proposal) : null;
      return fresh && JSON.stringify(fresh) !== JSON.stringify(proposal)
        ? this.refuse(index, fresh, new DomainError(FIX_CHANGED))
        : this.refuse(index, proposal, error);
    }
    this.settle(index, proposal, 'applied', decisionText(proposal, 'применено', note));
    return updates.length > 0 ? {open: 'offer', updates} : null;
  }

  private takeSavedForms(): void {
    for (const [id, note] of takeFinished()) {
      this.chat.items.forEach((item, index) => {
        if (!isPending(item) || item.proposal.id !== id) return;
        const {proposal} = item;
        this.settle(index, proposal, 'applied', decisionText(proposal, 'сохранено', note));
      });
    }
  }

  private settle(
    index: number,
    proposal: AssistantProposal,
    state: 'applied' | 'rejected',
    decision: string,
  ): void {
    this.decisions.push(decision);
    this.replace(index, {kind: 'proposal', proposal, state});
  }

  private replace(index: number, item: ChatItem): void {
    const items = this.chat.items.map((old, at) => (at === index ? item : old));
    this.publish({...this.chat, items});
  }

  private show(progress: string, ...added: ChatItem[]): void {
    this.publish({items: [...this.chat.items, ...added], progress});
  }

  private publish(chat: Chat): void {
    this.chat = chat;
    this.listeners.tell();
  }
}

function isPending(item: ChatItem | undefined): item is ProposalItem {
  return item?.kind === 'proposal' && item.state === 'pending';
}

function failure(error: unknown): SaidItem {
  return {kind: 'error', text: chatErrorText(error)};
}
