import {z} from 'zod';
import type {LlmTask} from '#/server/formats/model-tasks';
import {LLM_OUTPUT_SCHEMAS} from '#/server/formats/model-tasks';
import type {Route} from '../frame/family';
import {route} from '../frame/family';
import type {Incoming} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import type {Model, Part, Question} from '../model/model';
import {declined} from '../model/model';
import {jsonValues} from './json-values';
import {taskNamed} from './tasks';

export interface Asked {
  /** What the phone already knows. */
  context?: object;
  parts: Part[];
}

export type Reading<T extends LlmTask> = z.infer<(typeof LLM_OUTPUT_SCHEMAS)[T]>;

/** Asks the model, and gives what goes to the phone. Nothing that was uploaded is kept. */
export type Recogniser<A extends Asked> = (model: Model, asked: A) => Promise<object>;

interface Recognition<T extends LlmTask, A extends Asked> extends Pick<Question, 'waitMs'> {
  task: T;
  /** Puts in what the server knows better than the model. */
  tidy?: (reading: Reading<T>, asked: A) => object;
}

interface Row<T extends LlmTask, A extends Asked> extends Recognition<T, A> {
  maxBytes: number;
  read: (incoming: Incoming, services: Services) => A | Promise<A>;
  statusWithoutModel?: number;
}

/** The road of every recognition route. */
export function recognitionRoute<T extends LlmTask, A extends Asked>(
  path: `/${string}`,
  row: Row<T, A>,
): Route {
  const recognise = recogniser(row);
  return route(`POST ${path}`, {
    access: 'device',
    maxBytes: row.maxBytes,
    async read(incoming, call) {
      const asked = await row.read(incoming, call);
      return recognise(requireModel(call, row.statusWithoutModel), asked);
    },
    answer: (_call, result) => result,
  });
}

export function requireModel({model}: Services, status = 409): Model {
  if (!model) throw new Refusal(status, 'Распознавание на этом сервере не подключено.');
  return model;
}

export function recogniser<T extends LlmTask, A extends Asked>({
  task,
  waitMs,
  tidy = reading => reading,
}: Recognition<T, A>): Recogniser<A> {
  const {prompt, speechName} = taskNamed(task);
  const schema: z.ZodType = LLM_OUTPUT_SCHEMAS[task];
  return async (model, asked) => {
    const {context, parts} = asked;
    const form = JSON.stringify(z.toJSONSchema(schema, {io: 'input'}));
    const known = context ? [words(`Контекст:\n${JSON.stringify(context)}`)] : [];
    const {text} = await model.ask({
      task,
      speechName,
      waitMs,
      messages: [
        {role: 'system', text: `${prompt}\n\nОтветь только JSON по этой схеме:\n${form}`},
        {role: 'user', parts: [...known, ...parts]},
      ],
    });
    try {
      const [reading, another] = jsonValues(text, onlyListed(context)).flatMap(
        value => schema.safeParse(value).data ?? [],
      );
      if (!reading || another) throw new Error('The answer has to hold one reading.');
      // Tidying raises too, at a reading that doesn't fit what was asked.
      return tidy(reading as Reading<T>, asked);
    } catch {
      // A model that wants to answer, however badly, begins a record.
      const isInWords = text.trim() !== '' && !text.includes('{');
      throw isInWords ? declined(text) : unusableAnswer(text);
    }
  };
}

export function unusableAnswer(raw: string): Refusal {
  const message = 'Не удалось разобрать ответ модели.';
  return new Refusal(422, {code: 'llm_invalid_output', message, raw});
}

export function words(text: string): Part {
  return {kind: 'text', text};
}

interface Listed {
  works?: {id: string}[];
  materials?: {id: string}[];
}

/** Models make up ids: a match is one of what was listed, or none. All else the task's schema mends. */
function onlyListed({works = [], materials = []}: Listed = {}) {
  const listed = new Map([
    ['work_match', works],
    ['material_match', materials],
  ]);
  return (name: string, value: unknown) => {
    const records = listed.get(name);
    return !records || records.some(({id}) => id === value) ? value : null;
  };
}
