import type {SqlAnswer, SqlValue, TableChange} from '#/db/sql-connection';

/** The bytes of a write, and those that answer a read, are attached to the message. */
export type FileRequest =
  | {action: 'list files'}
  | {action: 'remove file' | 'open file' | 'close file'; path: string}
  | {action: 'read file'; path: string; offset: number; length: number}
  | {action: 'write file'; path: string; offset: number};

export interface FileAnswer {
  file: {paths?: string[]; size?: number};
}

export type Request =
  | {action: 'file'; request: FileRequest}
  | {action: 'open'; name: string; changeEvents: boolean}
  | {action: 'run'; connection: number; sql: string; params: readonly SqlValue[]}
  | {action: 'exec'; connection: number; sql: string}
  | {action: 'close'; connection: number}
  /** The page is going away: the next one can have the files at once. No answer comes. */
  | {action: 'leave'};

export type Answer =
  | {error: string}
  | FileAnswer
  | {opened: {connection: number}}
  | {result: SqlAnswer | null; changed: TableChange[]};

/** What the page tells the worker once. */
export interface Start {
  buffer: SharedArrayBuffer;
  /** SQLite, compiled. */
  engine: WebAssembly.Module;
}

export type StartProblem = 'open elsewhere' | {message: string};

/** The worker answers that it runs, and later with null or with why it can't store data. */
export type StartNews = 'running' | StartProblem | null;

/** JSON has no word for these values, and a row holds no objects of its own. */
type Packed = {blob: number[]} | {integer: string} | {real: string};

export function write(message: Request | Answer): string {
  if ('params' in message) return JSON.stringify({...message, params: pack(message.params)});
  if ('result' in message && message.result) {
    const {result} = message;
    return JSON.stringify({...message, result: {...result, rows: result.rows.map(pack)}});
  }
  return JSON.stringify(message);
}

export function readRequest(text: string): Request {
  const request = JSON.parse(text) as Request;
  return request.action === 'run' ? {...request, params: unpack(request.params)} : request;
}

export function readAnswer(text: string): Answer {
  const answer = JSON.parse(text) as Answer;
  if ('result' in answer && answer.result) answer.result.rows = answer.result.rows.map(unpack);
  return answer;
}

function pack(values: readonly SqlValue[]): readonly (SqlValue | Packed)[] {
  return values.some(needsPacking) ? values.map(packed) : values;
}

function needsPacking(value: SqlValue): boolean {
  if (typeof value === 'number') return Math.abs(value) === Infinity;
  return typeof value === 'bigint' || value instanceof Uint8Array;
}

function packed(value: SqlValue): SqlValue | Packed {
  if (value instanceof Uint8Array) return {blob: Array.from(value)};
  if (typeof value === 'bigint') return {integer: value.toString()};
  return needsPacking(value) ? {real: String(value)} : value;
}

function unpack(values: readonly (SqlValue | Packed)[]): SqlValue[] {
  return values.some(isPacked) ? values.map(unpacked) : (values as SqlValue[]);
}

function isPacked(value: SqlValue | Packed): value is Packed {
  return typeof value === 'object' && value !== null;
}

function unpacked(value: SqlValue | Packed): SqlValue {
  if (!isPacked(value)) return value;
  if ('blob' in value) return Uint8Array.from(value.blob);
  return 'integer' in value ? BigInt(value.integer) : Number(value.real);
}
