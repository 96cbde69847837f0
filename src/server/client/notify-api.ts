import type {PrefsPatch, PushProvider} from '#/server/formats/notify';
import {NotifyPrefsSchema, PUSH_PROVIDERS, PUSH_TOKEN_MAX} from '#/server/formats/notify';
import type {Pipeline} from './pipeline';
import {DELETE, GET, postJson} from './requests';
import type {ServerRequest} from './transport';

/** Push tokens and preferences. A reply that doesn't match fails with its schema's own error. */
export function createNotifyApi({authed}: Pick<Pipeline, 'authed'>) {
  const askPrefs = async (request: ServerRequest) =>
    NotifyPrefsSchema.parse(await (await authed('/notify/prefs', request)).json());

  return {
    putPushToken: async (provider: PushProvider, token: string): Promise<void> => {
      checkProvider(provider);
      if (!token || token.length > PUSH_TOKEN_MAX) throw new Error('Некорректный push-токен');
      await authed('/push/token', putJson({provider, token}));
    },

    deletePushToken: async (provider: PushProvider): Promise<void> => {
      checkProvider(provider);
      await authed(`/push/token?provider=${provider}`, DELETE);
    },

    prefs: () => askPrefs(GET),
    savePrefs: (groups: PrefsPatch) => askPrefs(putJson({groups})),
  };
}

export type NotifyApi = ReturnType<typeof createNotifyApi>;

function putJson(record: unknown): ServerRequest {
  return {...postJson(record), method: 'PUT'};
}

function checkProvider(provider: PushProvider): void {
  if (!PUSH_PROVIDERS.includes(provider)) throw new Error('Неизвестный поставщик push');
}
