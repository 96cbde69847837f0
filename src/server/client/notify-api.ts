/*
 * Registers and removes push tokens, and reads and saves notification preferences. Arguments for
 * tokens are checked before sending, while both preference calls share one route and one schema
 * for the reply.
 */
import type {PrefsPatch, PushProvider} from '#/server/formats/notify';
import {NotifyPrefsSchema, PUSH_PROVIDERS, PUSH_TOKEN_MAX} from '#/server/formats/notify';
import type {Pipeline} from './pipeline';
import {DELETE, GET, postJson} from './requests';
import type {ServerRequest} from './transport';

/** Push tokens and preferences. */
export function createNotifyApi({ask, tell}: Pick<Pipeline, 'ask' | 'tell'>) {
  const askPrefs = (request: ServerRequest) => ask(NotifyPrefsSchema, '/notify/prefs', request);

  return {
    // `async` makes a failed check reject the promise, so callers handle it like a failed request.
    putPushToken: async (provider: PushProvider, token: string): Promise<void> => {
      checkProvider(provider);
      if (!token || token.length > PUSH_TOKEN_MAX) throw new Error('Некорректный push-токен');
      await tell('/push/token', putJson({provider, token}));
    },

    deletePushToken: async (provider: PushProvider): Promise<void> => {
      checkProvider(provider);
      // The provider goes into the query unescaped, which is why `checkProvider` has to run before
      // this line.
      await tell(`/push/token?provider=${provider}`, DELETE);
    },

    prefs: () => askPrefs(GET),
    savePrefs: (groups: PrefsPatch) => askPrefs(putJson({groups})),
  };
}

export type NotifyApi = ReturnType<typeof createNotifyApi>;

function putJson(record: unknown): ServerRequest {
  // `method` must come after the spread, or the POST of `postJson` would win.
  return {...postJson(record), method: 'PUT'};
}

/**
 * Types are gone at run time, so a value that was cast or read from storage is caught here.
 */
function checkProvider(provider: PushProvider): void {
  if (!PUSH_PROVIDERS.includes(provider)) throw new Error('Неизвестный поставщик push');
}
