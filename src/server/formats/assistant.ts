/*
 * Defines the exchange with a language model and the catalogue of tools it may call. A request
 * carries the messages so far and today's date; the reply is either text or a list of tool calls,
 * and the result of a call fits into a later request as a message of role tool. The types, the
 * list of names, the name check and the JSON description for the model all derive from the one
 * catalogue, so a change to an entry reaches them together.
 */
import {z} from 'zod';
import {CalendarDate} from '#/content/value-formats';
import {capitalized} from '#/domain';

export const ASSISTANT_MAX_MESSAGES = 60;
export const ASSISTANT_MAX_USER_CHARS = 4000;
export const ASSISTANT_MAX_TOOL_CHARS = 30_000;
export const ASSISTANT_MAX_ANSWER_CHARS = 20_000;
/**
 * Holds both for the calls in one reply and for those in an assistant message that is sent back,
 * so an accepted list of calls still fits into the next request.
 */
export const ASSISTANT_MAX_CALLS = 16;
/**
 * Bounds finding_id in propose_audit_fix: a finding with a longer id could be listed, but its fix
 * would fail the argument check.
 */
export const ASSISTANT_MAX_FINDING_ID_CHARS = 200;

/**
 * Shared by a call and by the tool message that answers it, so any id accepted in a reply can be
 * returned as tool_call_id.
 */
const CallId = z.string().min(1).max(128);

/**
 * The name is checked only for length. A call to an unknown tool therefore doesn't fail the whole
 * reply, and the name has to go through isAssistantTool before its arguments are read.
 */
export const AssistantToolCallSchema = z.object({
  id: CallId,
  name: z.string().min(1).max(64),
  /** A JSON object as text; a blank text stands for an empty one. */
  arguments: z.string().max(20_000),
});
export type AssistantToolCall = z.infer<typeof AssistantToolCallSchema>;

/**
 * Sets no lower limit, as an assistant message may carry an empty list; the reply adds min(1),
 * since a reply of kind tool_calls with no calls would leave nothing to run.
 */
const ToolCalls = z.array(AssistantToolCallSchema).max(ASSISTANT_MAX_CALLS);

/**
 * The role decides which fields are required. An assistant message may have null content, as one
 * that only calls tools has no text. That a tool message matches an earlier call is not checked by
 * the schema.
 */
export const AssistantMessageSchema = z.discriminatedUnion('role', [
  z.object({role: z.literal('user'), content: z.string().min(1).max(ASSISTANT_MAX_USER_CHARS)}),
  z.object({
    role: z.literal('assistant'),
    content: z.string().max(ASSISTANT_MAX_ANSWER_CHARS).nullable(),
    tool_calls: ToolCalls.optional(),
  }),
  z.object({
    role: z.literal('tool'),
    tool_call_id: CallId,
    content: z.string().max(ASSISTANT_MAX_TOOL_CHARS),
  }),
]);
export type AssistantMessage = z.infer<typeof AssistantMessageSchema>;

/**
 * A talk of more than 60 messages is refused whole, not cut, so the sender has to shorten it
 * first. Tool calls and their results count towards the 60 as well.
 */
export const AssistantRequestSchema = z.object({
  messages: z.array(AssistantMessageSchema).min(1).max(ASSISTANT_MAX_MESSAGES),
  /** Absent in the first request of a turn. */
  turn_token: z.string().max(512).optional(),
  today: CalendarDate,
});
export type AssistantRequest = z.infer<typeof AssistantRequestSchema>;

/**
 * The token is required in every reply and has the same upper limit as in the request, so it can
 * be sent back unchanged with the next request of the turn.
 */
export const AssistantResponseSchema = z.object({
  turn_token: z.string().min(1).max(512),
  reply: z.discriminatedUnion('kind', [
    z.object({kind: z.literal('text'), text: z.string()}),
    z.object({kind: z.literal('tool_calls'), calls: ToolCalls.min(1), text: z.string().nullish()}),
  ]),
});
export type AssistantResponse = z.infer<typeof AssistantResponseSchema>;

const Id = z.string().min(1).max(64);
/**
 * Spread into the arguments of several tools. Null and an absent id both pass, so code that runs a
 * tool has to treat the two alike.
 */
const scope = {
  object_id: Id.nullish().describe('id объекта; null или не указан — по всем / прайс по умолчанию'),
};
/**
 * The object compares no fields with each other, so a period whose from is later than its to
 * passes the schema.
 */
const period = {
  from: CalendarDate.describe('ГГГГ-ММ-ДД'),
  to: CalendarDate.describe('ГГГГ-ММ-ДД, не позже сегодня'),
};
/**
 * Required wherever it is used: a proposal without a reason fails the argument check, though an
 * empty string passes.
 */
const reason = z
  .string()
  .max(300)
  .describe('Коротко, зачем: покажется человеку рядом с предложением');
const merge = {keep_id: Id, drop_id: Id, reason};

/** The model reckons in rubles. */
const Rubles = z.number().min(0).max(10_000_000);
/**
 * The length is checked first, then the name is capitalized: "штроба" comes out as "Штроба".
 * Because of this transform the input and the output of the schema differ, which matters in
 * assistantToolsJson.
 */
const Name = z.string().min(1).max(200).transform(capitalized);
/**
 * Zero is refused as well as negative numbers; fractions such as 0.5 pass.
 */
const Qty = z.number().positive().max(1_000_000);
const Unit = z.string().max(20);
const materialLine = {name: Name, qty: Qty, unit: Unit};

/**
 * One to 50 lines of the given shape. The type parameter keeps the exact fields, so that ToolArgs
 * knows them for each tool.
 */
const lines = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.array(z.object(shape)).min(1).max(50);

/**
 * Generic for the same reason: with a plain ZodRawShape the arguments of every tool would lose
 * their field types.
 */
const tool = <Shape extends z.ZodRawShape>(description: string, shape: Shape) => ({
  description,
  args: z.object(shape),
});

/**
 * Text for the model only; nothing in this catalogue cuts a list to that length.
 */
const AT_MOST_200 = 'Списки — не больше 200 строк.';

/** What the server offers the model and the phone runs. No tool writes. */
export const ASSISTANT_TOOLS = {
  get_overview: tool(
    'Сводка: деньги текущего и прошлого месяца (выручка, материал, расходка, труд бригад, маржа, пришло и ушло), маржа по объектам, долги заказчиков и на каких они объектах, завершённые тоже, где сделанное не оплачено и отчёта нет (это ещё не долг, но назови и их), число объектов и находки проверки данных. Начинай с неё, если вопрос общий или про маржу.',
    {},
  ),
  list_objects: tool(
    `Объекты с деньгами по каждому: выручка, материал, труд бригад, маржа, получено, долг. ${AT_MOST_200}`,
    {
      status: z
        .enum(['active', 'done', 'archived', 'all'])
        .optional()
        .describe('по умолчанию active'),
      called: z
        .string()
        .max(200)
        .nullish()
        .describe(
          'Заказчик или адрес, как их назвал человек: объекты найдёт приложение, и завершённые',
        ),
    },
  ),
  get_object: tool(
    `Один объект подробно: деньги с раскладкой (принято по отчётам, работы без отчёта), отчёты и их состояния, материал на объекте, последние выработки. ${AT_MOST_200}`,
    {object_id: Id},
  ),
  get_price: tool(
    `Прайс: работы с id, единицей и ценой. С object_id — расценки объекта, без — прайс по умолчанию. ${AT_MOST_200}`,
    scope,
  ),
  get_stock: tool(
    'Материалы: остаток по местам (склад и объекты), средняя закупочная цена, сколько от заказчика. Сначала те, что есть в остатке; сколько не вошло - в left_out.',
    scope,
  ),
  get_outputs: tool(
    `Выработка за период: по работам — количество и сумма, по дням. ${AT_MOST_200}`,
    {...period, ...scope},
  ),
  get_material_usage: tool(
    `Материал в марже за период: списанный - количество и себестоимость, инструмент - доля его цены (tool_shares), поправка на чужих объектах по условиям владельца (by_owners_terms). ${AT_MOST_200}`,
    {...period, ...scope},
  ),
  get_cash: tool(`Деньги за период: приходы и расходы по категориям и операциям. ${AT_MOST_200}`, {
    ...period,
    ...scope,
  }),
  run_audit: tool(
    `Проверка данных: задвоенные материалы и работы, остатки в минусе, выбивающиеся цены и подобное. У находки, которую можно исправить, есть finding_id для propose_audit_fix. ${AT_MOST_200}`,
    {},
  ),
  propose_merge_materials: tool(
    'Предложить объединить два материала: дубль drop_id сливается в keep_id (остатки, средняя цена, ссылки). В базу не пишет, подтверждает человек.',
    merge,
  ),
  propose_merge_works: tool(
    'Предложить объединить две работы прайса (drop сливается в keep, выработки перевешиваются). В базу не пишет.',
    merge,
  ),
  propose_set_prices: tool(
    'Предложить новые цены работ на объекте или в прайсе по умолчанию (object_id null); work_id бери из get_price. «Поставь 500 ₽ на все розетки» — одна и та же цена у каждой нужной работы. Неизвестные id отбрасываются и возвращаются в skipped_unknown_ids. Человек увидит «было → станет» с галками. В базу не пишет.',
    {
      object_id: Id.nullable(),
      changes: z
        .array(z.object({work_id: Id, price_rub: Rubles}))
        .min(1)
        .max(200),
      reason,
    },
  ),
  propose_raise_prices: tool(
    'Предложить поднять цены на процент (percent меньше 0 — снизить) и/или округлить их на объекте или в прайсе по умолчанию (object_id null). Без work_ids — все работы прайса. round_to — шаг округления в рублях, до ближайшего: «до 0 или 5» → 5, «до десятков» → 10, «до 50» → 50, «до сотен» → 100; без шага — до рубля. Только округлить — percent 0 и round_to. Считает приложение, сам цены не вычисляй. Неизвестные id отбрасываются. В базу не пишет.',
    {
      object_id: Id.nullable(),
      percent: z.number().min(-50).max(200),
      work_ids: z.array(Id).max(200).optional(),
      round_to: z.number().int().min(1).max(1000).optional(),
      reason,
    },
  ),
  propose_price_pull: tool(
    'Подтянуть в прайс объекта недостающие работы из прайса по умолчанию. Список и цены считает приложение.',
    {object_id: Id},
  ),
  propose_receipt: tool(
    'Приход материала со слов: откроется форма прихода. object_id null — на склад. price_rub — только названная цена за единицу, supplier и doc_date — названные магазин и день покупки.',
    {
      object_id: Id.nullable(),
      lines: lines({...materialLine, price_rub: Rubles.optional()}),
      supplier: z.string().max(200).optional(),
      doc_date: CalendarDate.optional(),
    },
  ),
  propose_writeoff: tool(
    'Списание материала со слов: откроется форма списания. object_id null — корректировка склада.',
    {object_id: Id.nullable(), lines: lines(materialLine)},
  ),
  propose_buy_add: tool(
    'В список «Купить / привезти»: откроется проверка. who customer — привезёт заказчик (нужен object_id). due_date — если назван срок.',
    {
      object_id: Id.nullish(),
      lines: lines({
        name: Name,
        qty: Qty.nullish(),
        unit: Unit.nullish(),
        who: z.enum(['self', 'customer']).optional(),
      }),
      due_date: CalendarDate.optional(),
    },
  ),
  propose_audit_fix: tool(
    'Предложить исправление находки проверки данных по её finding_id из run_audit. В базу не пишет.',
    {finding_id: z.string().min(1).max(ASSISTANT_MAX_FINDING_ID_CHARS)},
  ),
};

export type AssistantToolName = keyof typeof ASSISTANT_TOOLS;
/**
 * The type after parsing, so names in it are already capitalized and optional fields may be
 * undefined.
 */
export type ToolArgs<Name extends AssistantToolName> = z.infer<
  (typeof ASSISTANT_TOOLS)[Name]['args']
>;

/**
 * Object.keys gives plain strings; the cast holds as long as the catalogue stays a literal with no
 * keys added at run time.
 */
export const ASSISTANT_TOOL_NAMES = Object.keys(ASSISTANT_TOOLS) as readonly AssistantToolName[];

/**
 * Looks at own keys only. With the `in` operator, a name such as "toString" from the model would
 * pass as a tool, being inherited from Object.prototype.
 */
export function isAssistantTool(name: string): name is AssistantToolName {
  return Object.hasOwn(ASSISTANT_TOOLS, name);
}

/** The catalogue as the function tools of a language model. */
export function assistantToolsJson() {
  const tools = ASSISTANT_TOOL_NAMES.map(name => {
    const {description, args} = ASSISTANT_TOOLS[name];
    // Describes what the model has to write, before any transform. With io set to output, the
    // capitalizing of names could not be expressed in JSON Schema and the conversion would throw.
    const parameters = z.toJSONSchema(args, {target: 'draft-7', io: 'input'});
    return {type: 'function' as const, function: {name, description, parameters}};
  });
  return {tools};
}
