import type {z} from 'zod';
import {KeloError, noConsent} from '#/server/errors';
import {UnreadableFiles} from '#/server/files/unreadable-files';
import {RegisterDeviceResponseSchema} from '#/server/formats/account';
import {parsed, readError} from './replies';
import type {FileRef} from './requests';
import {postJson} from './requests';
import type {Reply, ServerRequest, Transport} from './transport';
import {send} from './transport';
import {ANSWER_MS, DOCUMENT_ANSWER_MS} from './waits';

export interface KeloClientDeps extends Transport {
  getToken: () => string | null;
  /** May refuse by raising an error. */
  setToken: (token: string) => void;
  platform: string;
  appVersion: string;
  /** A multipart file part, with its name. */
  formFile: (file: FileRef) => Blob | Promise<Blob>;
  /** Asked before every call that goes to the AI model. */
  hasAiConsent?: () => boolean;
  versionLabel?: () => string;
  deviceModel?: () => string;
  /** On unless it is false. */
  autoRegister?: boolean;
  timeoutMs?: number;
  /** For calls that carry documents, their photos or feedback. */
  docTimeoutMs?: number;
}

type FilePart = [name: string, file: FileRef];
export type FileParts = Record<string, FileRef> | FilePart[];

/** What every family of calls is built on. A call gives its reply only when that is a success. */
export class Pipeline {
  readonly timeoutMs: number;
  readonly docTimeoutMs: number;
  private registration: Promise<string> | undefined;

  constructor(private readonly deps: KeloClientDeps) {
    this.timeoutMs = deps.timeoutMs ?? ANSWER_MS;
    this.docTimeoutMs = deps.docTimeoutMs ?? DOCUMENT_ANSWER_MS;
  }

  /** A call without the token. */
  readonly anonymous = async (path: string, request: ServerRequest): Promise<Reply> =>
    accepted(await send(this.deps, path, request, this.timeoutMs));

  /** Calls share the one under way: a sign-in belongs to one token, and a later one would end it. */
  readonly register = (): Promise<string> =>
    (this.registration ??= this.registerDevice().finally(() => (this.registration = undefined)));

  readonly authed = async (
    path: string,
    request: ServerRequest,
    timeoutMs = this.timeoutMs,
  ): Promise<Reply> => {
    const sendWith = (token: string) => {
      const headers = {...request.headers, Authorization: `Bearer ${token}`};
      return send(this.deps, path, {...request, headers}, timeoutMs);
    };
    const stored = this.deps.getToken();
    if (this.deps.autoRegister === false) {
      if (!stored) throw new KeloError('rejected', 'Войдите в аккаунт', 401);
      return accepted(await sendWith(stored));
    }
    const token = stored ?? (await this.register());
    const reply = await sendWith(token);
    return accepted(reply.status === 401 ? await sendWith(await this.tokenAfter(token)) : reply);
  };

  /** An authenticated call whose reply must match the schema. */
  readonly ask = async <T>(schema: z.ZodType<T>, path: string, request: ServerRequest) =>
    parsed(schema, await (await this.authed(path, request)).json());

  /** An authenticated call whose reply says nothing but that it is done. */
  readonly tell = async (path: string, request: ServerRequest): Promise<void> => {
    await this.authed(path, request);
  };

  readonly postMultipart = async (
    path: string,
    fields: Record<string, string>,
    files: FileParts,
    timeoutMs?: number,
    headers?: Record<string, string>,
  ): Promise<Reply> => {
    const body = new FormData();
    for (const [name, text] of Object.entries(fields)) body.append(name, text);
    await this.appendFiles(body, listed(files));
    return this.authed(path, {method: 'POST', headers, body}, timeoutMs);
  };

  /** A lost file is no network error: waiting won't bring it back. */
  readonly appendFiles = async (body: FormData, parts: FilePart[]): Promise<void> => {
    const unread: FileRef[] = [];
    for (const [name, file] of parts) {
      try {
        body.append(name, await this.deps.formFile(file));
      } catch (error) {
        console.warn(`${file.uri} can't be read`, error);
        unread.push(file);
      }
    }
    const all = parts.map(([, file]) => file);
    if (unread.length > 0) throw new UnreadableFiles(unread, all);
  };

  readonly requireConsent = (): void => {
    if (this.deps.hasAiConsent?.() === false) throw noConsent();
  };

  private async registerDevice(): Promise<string> {
    const {platform, appVersion, setToken} = this.deps;
    const request = postJson({platform, app_version: appVersion});
    const reply = await this.anonymous('/register-device', request);
    const {device_token} = parsed(RegisterDeviceResponseSchema, await reply.json());
    setToken(device_token);
    return device_token;
  }

  /** Another call may have replaced the refused token already. */
  private async tokenAfter(refused: string): Promise<string> {
    const stored = this.deps.getToken();
    return stored && stored !== refused ? stored : this.register();
  }
}

async function accepted(reply: Reply): Promise<Reply> {
  if (!reply.ok) throw await readError(reply);
  return reply;
}

function listed(files: FileParts): FilePart[] {
  return Array.isArray(files) ? files : Object.entries(files);
}

/** Several files under one name, in their order. */
export function partsNamed(name: string, files: readonly FileRef[]): FileParts {
  return files.map((file): FilePart => [name, file]);
}
