import {z} from 'zod';
import type {Pipeline} from '#/server/client/pipeline';
import {parsed} from '#/server/client/replies';
import type {FileRef} from '#/server/client/requests';
import {postJson} from '#/server/client/requests';
import type {ServerRequest} from '#/server/client/transport';
import {readableRows} from '#/server/formats/team/rows';
import {AnyUuid} from '#/server/formats/team/values';

export type TeamPipeline = Pick<Pipeline, 'ask' | 'authed' | 'appendFiles'>;

export const FILE_TIMEOUT_MS = 60_000;

export type Paging = {limit?: number; offset?: number};

type Pairs = Record<string, string | number | boolean | null | undefined>;

/** The requests of team mode. */
export function teamCalls({ask, authed, appendFiles}: TeamPipeline) {
  const call = <T>(
    schema: z.ZodType<T>,
    path: string,
    method: ServerRequest['method'] = 'GET',
    body?: unknown,
  ): Promise<T> => ask(schema, path, body === undefined ? {method} : {...postJson(body), method});

  async function named<T>(name: string, rows: z.ZodType<T[]>, path: string, body?: unknown) {
    const method = body === undefined ? 'GET' : 'POST';
    return (await call(z.object({[name]: rows}), path, method, body))[name]!;
  }

  return {
    call,

    /** For a reply that holds a list under this name. */
    list: <T>(name: string, item: z.ZodType<T>, path: string, body?: unknown) =>
      named(name, z.array(item), path, body),

    /** The same without the rows that can't be read. */
    rows: <T>(name: string, row: z.ZodType<T>, path: string, body?: unknown) =>
      named(name, readableRows(row), path, body),

    putFile: async <T>(schema: z.ZodType<T>, path: string, file: FileRef): Promise<T> => {
      const body = new FormData();
      await appendFiles(body, [['upload', file]]);
      const reply = await authed(path, {method: 'PUT', body}, FILE_TIMEOUT_MS);
      return parsed(schema, await reply.json());
    },
  };
}

export type TeamCalls = ReturnType<typeof teamCalls>;

export const Identified = z.object({id: AnyUuid});

/** A template for paths whose every value must be a UUID. */
export function idPath(texts: TemplateStringsArray, ...ids: string[]): string {
  return String.raw({raw: texts}, ...ids.map(id => Identified.parse({id}).id));
}

/** The fields as they are given, once each has been found to be a UUID. */
export function checkedIds<Ids extends Record<string, string>>(ids: Ids): Ids {
  z.record(z.string(), AnyUuid).parse(ids);
  return ids;
}

/** The pairs keep their order; those without a value are left out. */
export function withQuery(path: string, pairs: Pairs): string {
  const query = Object.entries(pairs)
    .flatMap(([key, value]) =>
      value === null || value === undefined ? [] : [`${key}=${encodeURIComponent(value)}`],
    )
    .join('&');
  return query ? `${path}?${query}` : path;
}

/** The filter of a list that is read in large pages. */
export function largePage(filter: Paging & Pairs): Pairs {
  return {...filter, limit: filter.limit ?? 500};
}

/** As much of a note or a reason as the server takes. */
export function cut(text: string): string {
  return text.slice(0, 300);
}
