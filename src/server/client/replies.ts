import {z} from 'zod';
import {BROKEN_CONTRACT, KeloError} from '#/server/errors';
import {QuotaExceededSchema} from '#/server/formats/refusals';
import type {Reply} from './transport';

const LONGEST_RAW = 20_000;

/** The decoded body as its schema gives it. */
export function parsed<T>(schema: z.ZodType<T>, body: unknown, longestRaw = LONGEST_RAW): T {
  const checked = schema.safeParse(body);
  if (checked.success) return checked.data;
  const raw = JSON.stringify(body ?? null).slice(0, longestRaw);
  throw new KeloError('invalid_output', BROKEN_CONTRACT, 200, raw);
}

const AnyText = z.string().optional().catch(undefined);

/** Whatever a refusal says in the fields that it may have. */
const RefusalSchema = z
  .object({
    detail: z.union([
      z.string().transform(message => ({message, code: undefined, raw: undefined})),
      z.object({code: AnyText, message: AnyText, raw: AnyText}),
    ]),
  })
  .catch({detail: {}});

/** The error that an unsuccessful reply stands for. */
export async function readError(reply: Reply): Promise<KeloError> {
  const {status} = reply;
  const body = await reply.json().catch((error: unknown) => {
    // Half a body doesn't tell a limit that passes from a refusal for good.
    if (error instanceof KeloError) throw error;
    return null;
  });

  const quota = status === 402 ? QuotaExceededSchema.safeParse(body).data?.detail : undefined;
  if (quota) return new KeloError('quota', quota.message, status, undefined, quota.resets_at);

  const {code, message = `сервер ответил ${status}`, raw} = RefusalSchema.parse(body).detail;
  if (status === 422 && code === 'llm_invalid_output') {
    return new KeloError('invalid_output', message, status, raw);
  }
  const passes = status >= 500 || (status === 429 && code !== 'fiscal_limit');
  return new KeloError(passes ? 'server' : 'rejected', message, status, undefined, undefined, code);
}
