import type {z} from 'zod';
import type {Bytes} from './files';
import {Refusal} from './refusal';

export const KIB = 1024;
export const MIB = 1024 * KIB;

/** A request whose body has arrived whole. */
export interface Incoming {
  url: URL;
  params: Record<string, string>;
  headers: Headers;
  body: Bytes;
}

export interface Upload {
  name: string;
  /** As the sender declares it. */
  type: string;
  bytes: Bytes;
}

export interface Form {
  fields: Record<string, string>;
  /** The parts of that name, in the order in which they came. */
  uploads(name: string, limits: {min?: number; max: number; maxBytes: number}): Promise<Upload[]>;
}

export async function readBody(request: Request, maxBytes: number): Promise<Bytes> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Read to the end even so: a phone that is cut off while it sends sees a lost connection, and tries again.
  for await (const chunk of (request.body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.length;
    if (size <= maxBytes) chunks.push(chunk);
  }
  if (size > maxBytes) throw new Refusal(413, 'Запрос слишком большой.');
  return Buffer.concat(chunks);
}

/** A schema words its own refusal with an issue of the code "custom"; others name the field. */
export function checked<T>(schema: z.ZodType<T>, value: unknown): T {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  const {code, message, path} = result.error.issues[0]!;
  if (code === 'custom' && /[а-я]/i.test(message)) throw new Refusal(422, message);
  throw malformed(path.join('.'));
}

export function parsedJson(text: string | undefined, field = ''): unknown {
  try {
    return JSON.parse(text ?? '');
  } catch {
    throw malformed(field);
  }
}

export function readJson<T>({body}: Incoming, schema: z.ZodType<T>): T {
  return checked(schema, parsedJson(new TextDecoder().decode(body)));
}

export function readQuery<T>({url}: Incoming, schema: z.ZodType<T>): T {
  return checked(schema, Object.fromEntries(url.searchParams));
}

export async function readForm({body, headers}: Incoming): Promise<Form> {
  const data = await new Response(body, {headers}).formData().catch(() => {
    throw malformed('');
  });
  const parts = [...(data as unknown as Iterable<[string, string | File]>)];
  return {
    // A form carries every line break as two characters.
    fields: Object.fromEntries(
      parts.flatMap(([name, value]) =>
        typeof value === 'string' ? [[name, value.replaceAll('\r\n', '\n')]] : [],
      ),
    ),
    uploads(wanted, {min = 0, max, maxBytes}) {
      const files = parts.flatMap(([name, value]) =>
        name === wanted && typeof value !== 'string' ? [value] : [],
      );
      if (files.length < min) throw new Refusal(422, 'В запросе нет файла.');
      if (files.length > max) throw new Refusal(422, `Слишком много файлов: не больше ${max}.`);
      if (files.some(file => file.size > maxBytes)) {
        throw new Refusal(413, `Файл слишком большой: нужен до ${maxBytes / MIB} МБ.`);
      }
      return Promise.all(files.map(uploadOf));
    },
  };
}

async function uploadOf(file: File): Promise<Upload> {
  return {name: file.name, type: file.type, bytes: new Uint8Array(await file.arrayBuffer())};
}

function malformed(field: string): Refusal {
  return new Refusal(422, field ? `Неверный запрос: поле ${field}.` : 'Неверный запрос.');
}
