import type {ScriptedModel} from './scripted-model';

/** A tool with its arguments: a text goes as it is, all else as JSON. */
export type Wish = [name: string, args?: object | string];

/** The model's next answer asks for these tools. */
export function scriptTools(model: ScriptedModel, ...wishes: Wish[]): void {
  const calls = wishes.map(([name, args = {}], index) => ({
    id: `call-${index}`,
    name,
    arguments: typeof args === 'string' ? args : JSON.stringify(args),
  }));
  model.scriptToolCalls('assistant', calls);
}

/** The user's messages and the tool results in the model's last request. */
export function lastTold(model: ScriptedModel): {questions: string[]; results: unknown[]} {
  const messages = model.calls.at(-1)?.messages ?? [];
  return {
    questions: messages
      .flatMap(message => (message.role === 'user' ? message.parts : []))
      .flatMap(part => (part.kind === 'text' ? part.text : [])),
    results: messages.flatMap(message =>
      message.role === 'tool' ? [JSON.parse(message.text) as unknown] : [],
    ),
  };
}
