/*
 * Runs one tool call of the model and always answers with a JSON text. The name is checked first,
 * then the call goes to the reading or the proposing tools, and both parse their arguments through
 * `parseArgs` before the tool sees them. Problems along the way are raised as `DomainError`, and
 * `executeTool` alone turns them into content. A proposing call also hands back the proposal
 * itself, for the user to see.
 */
import type {z} from 'zod';
import type {ProposeToolName} from '#/assistant/proposals/builders';
import {PROPOSE_TOOLS} from '#/assistant/proposals/builders';
import type {AssistantProposal} from '#/assistant/proposals/proposal';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {AssistantToolCall, AssistantToolName, ToolArgs} from '#/server/formats/assistant';
import {ASSISTANT_TOOLS, isAssistantTool} from '#/server/formats/assistant';
import {proposalSummary} from './proposal-summary';
import type {ReadToolName} from './read-tools';
import {READ_TOOLS} from './read-tools';
import {errorContent, toContent} from './tool-content';

interface ToolContext {
  today: string;
  newId: () => string;
}

export interface ToolResult {
  /** A JSON text for the model. */
  content: string;
  /**
   * Set only when a proposing tool succeeded.
   */
  proposal?: AssistantProposal;
}

/** Never writes and never raises: what goes wrong becomes an error that the model can act on. */
export function executeTool(
  db: Database,
  {name, arguments: args}: AssistantToolCall,
  context: ToolContext,
): ToolResult {
  try {
    if (!isAssistantTool(name)) throw new DomainError(`Нет инструмента ${name}`);
    return isProposing(name) ? propose(db, name, args, context) : read(db, name, args, context);
  } catch (error) {
    // The message of a `DomainError` is written for the model; that of another error may tell of
    // the database, so it goes to the console.
    if (error instanceof DomainError) return {content: errorContent(error.message)};
    console.warn('assistant tool', name, error);
    return {content: errorContent('Внутренняя ошибка инструмента')};
  }
}

function isProposing(name: AssistantToolName): name is ProposeToolName {
  return name in PROPOSE_TOOLS;
}

function read<Name extends ReadToolName>(
  db: Database,
  name: Name,
  args: string,
  {today}: ToolContext,
): ToolResult {
  return {content: toContent(READ_TOOLS[name](db, parseArgs(name, args), today))};
}

function propose<Name extends ProposeToolName>(
  db: Database,
  name: Name,
  args: string,
  {today, newId}: ToolContext,
): ToolResult {
  const proposal = PROPOSE_TOOLS[name](db, parseArgs(name, args), newId(), today);
  return {content: toContent(proposalSummary(proposal)), proposal};
}

function parseArgs<Name extends AssistantToolName>(name: Name, text: string): ToolArgs<Name> {
  const schema: z.ZodType = ASSISTANT_TOOLS[name].args;
  // A model may send an empty text for a tool without arguments, which `JSON.parse` would reject.
  const {data, error} = schema.safeParse(text.trim() ? parseJson(text) : {});
  if (!error) return data as ToolArgs<Name>;
  // All issues are reported at once, such as `lines.0.qty: …`, so one retry can correct them
  // together.
  const issues = error.issues.map(({path, message}) => `${path.join('.') || '—'}: ${message}`);
  throw new DomainError(`Неверные аргументы: ${issues.join('; ')}`);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new DomainError('Аргументы — не JSON');
  }
}
