/*
 * Takes one question to its answer by sending the talk to the model, running the tools it asks for
 * and sending the results back, until it replies with text or a limit is met. The full history
 * grows inside the turn, while each request carries a compacted copy of it. Proposals made by
 * tools are gathered on the way and returned with the text, and once there is one, a failed
 * request ends the turn instead of raising an error.
 */
import type {AssistantProposal} from '#/assistant/proposals/proposal';
import type {ToolResult} from '#/assistant/tools/executor';
import {errorContent} from '#/assistant/tools/tool-content';
import {isOffline} from '#/server/errors';
import type {
  AssistantMessage,
  AssistantRequest,
  AssistantResponse,
  AssistantToolCall,
  AssistantToolName,
} from '#/server/formats/assistant';
import {ASSISTANT_MAX_ANSWER_CHARS, ASSISTANT_MAX_MESSAGES} from '#/server/formats/assistant';

export const MAX_STEPS = 10;
export const MAX_CALLS_PER_STEP = 8;
const MAX_HISTORY_BYTES = 420_000;

export const THINKING = 'Думаю';

const OMITTED = JSON.stringify({
  omitted: 'результат прошлого хода; нужно — вызови инструмент снова',
});
const TOO_MANY_CALLS = `Не больше ${MAX_CALLS_PER_STEP} вызовов за раз`;
const OUT_OF_STEPS =
  'Не успел разобраться за отведённые шаги. Уточните вопрос - например, объект или период.';
const PROPOSALS_READY = 'Подготовил предложения - посмотрите ниже.';
const CONNECTION_BROKE = 'Связь прервалась, но предложения уже готовы - посмотрите ниже.';

/**
 * A `Map`, because the name comes from the model: in a plain object `toString` would find an
 * inherited function.
 */
const LABELS: ReadonlyMap<string, string> = new Map<AssistantToolName, string>([
  ['get_overview', 'Смотрю сводку'],
  ['list_objects', 'Смотрю объекты'],
  ['get_object', 'Смотрю объект'],
  ['get_price', 'Смотрю прайс'],
  ['get_stock', 'Смотрю склад'],
  ['get_outputs', 'Смотрю выработку'],
  ['get_material_usage', 'Смотрю списания'],
  ['get_cash', 'Смотрю деньги'],
  ['run_audit', 'Проверяю данные'],
]);

interface TurnInput {
  /** The messages of the earlier turns. */
  history: readonly AssistantMessage[];
  userText: string;
  today: string;
  send: (request: AssistantRequest) => Promise<AssistantResponse>;
  exec: (call: AssistantToolCall) => ToolResult;
  /** It is waited for, so that the label can be drawn before the tool holds the thread. */
  onProgress?: (label: string) => unknown;
}

interface TurnResult {
  history: AssistantMessage[];
  text: string;
  proposals: AssistantProposal[];
}

export function progressLabel({name}: Pick<AssistantToolCall, 'name'>): string {
  return name.startsWith('propose_') ? 'Готовлю предложение' : (LABELS.get(name) ?? THINKING);
}

/** From a question to its answer. A failure of `send` is raised only while no proposal would be lost. */
export async function runTurn(input: TurnInput): Promise<TurnResult> {
  const {userText, today, send, exec, onProgress} = input;
  // A copy, so the caller's history stays as it was if the turn fails.
  const history: AssistantMessage[] = [...input.history, {role: 'user', content: userText}];
  const proposals: AssistantProposal[] = [];
  // Only the copy in the history is cut to length; the caller gets the whole text.
  const end = (text: string): TurnResult => ({
    history: [...history, {role: 'assistant', content: toKeep(text)}],
    text,
    proposals,
  });
  const run = async (call: AssistantToolCall): Promise<string> => {
    await onProgress?.(progressLabel(call));
    const {content, proposal} = exec(call);
    if (proposal && !proposals.some(shown => isRepeated(shown, proposal))) proposals.push(proposal);
    return content;
  };

  let response: AssistantResponse | undefined;
  for (let step = 0; step < MAX_STEPS; step++) {
    // Compacted anew from the full history at each step. The count marks where this turn begins,
    // so its own tool results stay whole.
    const messages = compactHistory(history, input.history.length);
    // Earlier turns are already dropped by now, so a list that still doesn't fit is this turn
    // alone, and it can only grow. The first request goes out regardless.
    if (step > 0 && !fits(messages)) break;
    try {
      // The first request has no token; each later one returns the token of the latest response.
      response = await send({messages, ...(response && {turn_token: response.turn_token}), today});
    } catch (error) {
      if (proposals.length === 0) throw error;
      return end(isOffline(error) ? CONNECTION_BROKE : PROPOSALS_READY);
    }

    const {reply} = response;
    if (reply.kind === 'text') {
      if (reply.text.trim()) return end(reply.text);
      // A blank reply is no answer: the turn ends with one of the ready-made texts below.
      break;
    }
    const words = typeof reply.text === 'string' ? toKeep(reply.text) : null;
    history.push({role: 'assistant', content: words, tool_calls: reply.calls});
    for (const [index, call] of reply.calls.entries()) {
      // Calls past the limit are not run but still get a result, so each call id in the history
      // has its tool message.
      const content = index < MAX_CALLS_PER_STEP ? await run(call) : errorContent(TOO_MANY_CALLS);
      history.push({role: 'tool', tool_call_id: call.id, content});
    }
  }
  return end(proposals.length > 0 ? PROPOSALS_READY : OUT_OF_STEPS);
}

/** Models ask for one thing twice, and a purchase on two cards would be booked twice. */
function isRepeated(shown: AssistantProposal, next: AssistantProposal): boolean {
  // Compares all but the id. Overwriting `id` keeps its place among the keys, which matters
  // because the JSON text depends on key order.
  return JSON.stringify({...shown, id: next.id}) === JSON.stringify(next);
}

/** A longer answer in the history would have every later request refused. */
function toKeep(answer: string): string {
  return answer.slice(0, ASSISTANT_MAX_ANSWER_CHARS);
}

/** What is sent: without the tool results of earlier turns, and without the oldest turns if need be. */
export function compactHistory(
  messages: readonly AssistantMessage[],
  earlierCount: number,
): AssistantMessage[] {
  // Changed messages are copies; the caller's list keeps the real results.
  let list = messages.map((message, index) =>
    message.role === 'tool' && index < earlierCount ? {...message, content: OMITTED} : message,
  );
  while (!fits(list)) {
    // Looks for the second question and cuts there, so the list still opens with a user message
    // and no tool result is parted from its call.
    const nextTurn = list.findIndex(({role}, index) => index > 0 && role === 'user');
    // The last turn is never dropped, so the list returned may still be too big; `runTurn` checks
    // for that.
    if (nextTurn < 0) break;
    list = list.slice(nextTurn);
  }
  return list;
}

/**
 * Measured in UTF-8 bytes, not characters: a Cyrillic letter counts as two.
 */
function fits(messages: readonly AssistantMessage[]): boolean {
  return (
    messages.length <= ASSISTANT_MAX_MESSAGES &&
    new TextEncoder().encode(JSON.stringify(messages)).length <= MAX_HISTORY_BYTES
  );
}
