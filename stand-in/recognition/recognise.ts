import {z} from 'zod';
import type {Route} from '../frame/family';
import {route} from '../frame/family';
import type {Incoming} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Model, Part} from '../model/model';
import type {TaskName} from './instructions';
import {INSTRUCTIONS} from './instructions';

/** What the phone already knows. Only the records listed here can be matched. */
interface Context {
  works?: {id: string}[];
  materials?: {id: string}[];
}

interface Asked<C> {
  context: C;
  parts: Part[];
}

interface Recognition<C, Result> {
  task: TaskName;
  schema: z.ZodType<Result>;
  maxBytes: number;
  read: (incoming: Incoming) => Promise<Asked<C>>;
  /** Puts in what the server knows better than the model. */
  tidy?: (result: Result, context: C) => object;
}

/** The road of every recognition route. Nothing that was uploaded is kept. */
export function recognitionRoute<C extends Context, Result extends object>(
  path: `/${string}`,
  {task, schema, maxBytes, read, tidy = result => result}: Recognition<C, Result>,
): Route {
  return route(`POST ${path}`, {
    access: 'device',
    maxBytes,
    async read(incoming, {model}) {
      if (!model) throw new Refusal(409, 'Распознавание на этом сервере не подключено.');
      const asked = await read(incoming);
      return tidy(await recognise(model, task, schema, asked), asked.context);
    },
    answer: (_call, result) => result,
  });
}

async function recognise<Result>(
  model: Model,
  task: TaskName,
  schema: z.ZodType<Result>,
  {context, parts}: Asked<Context>,
): Promise<Result> {
  const form = JSON.stringify(z.toJSONSchema(schema, {io: 'input'}));
  const {text} = await model.ask({
    task,
    messages: [
      {role: 'system', text: `${INSTRUCTIONS[task]}\n\nОтветь только JSON по этой схеме:\n${form}`},
      {
        role: 'user',
        parts: [{kind: 'text', text: `Контекст:\n${JSON.stringify(context)}`}, ...parts],
      },
    ],
  });
  try {
    return schema.parse(JSON.parse(unfenced(text), onlyListedMatches(context)));
  } catch {
    const message = 'Не удалось разобрать ответ модели.';
    throw new Refusal(422, {code: 'llm_invalid_output', message, raw: text});
  }
}

/** Models like to set their JSON as a block of code. */
function unfenced(text: string): string {
  return /^```(?:json)?([^]*)```$/.exec(text.trim())?.[1] ?? text;
}

function onlyListedMatches({works = [], materials = []}: Context) {
  const listed = new Map([
    ['work_match', works],
    ['material_match', materials],
  ]);
  return (key: string, value: unknown) =>
    listed.get(key)?.every(({id}) => id !== value) ? null : value;
}
