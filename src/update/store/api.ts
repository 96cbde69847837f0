/*
 * Wraps the native store module so that callers get a refusal record instead of an exception. A
 * missing module answers 'no_module' and a throwing one 'error', while the channel falls back to
 * 'site' in both cases.
 */
import type {InstallState, Refused, RuStoreUpdateModule} from '#/platform/rustore-update';
import type {Channel} from '#/update/check';

export type RuStoreApi = Pick<
  RuStoreUpdateModule,
  'checkUpdate' | 'startUpdate' | 'completeUpdate'
> & {addInstallStateListener(listener: (state: InstallState) => void): {remove(): void}};

const NO_SUBSCRIPTION = {remove() {}};

/** The store's module with calls that answer a refusal where it is absent or fails. */
export function wrapRuStore(native: RuStoreUpdateModule | null) {
  async function call<T>(work: (store: RuStoreUpdateModule) => Promise<T>): Promise<T | Refused> {
    if (!native) return {ok: false, error: 'no_module'};
    try {
      // The await must stay inside the try: a bare return would let a rejected promise slip past
      // the catch.
      return await work(native);
    } catch {
      return {ok: false, error: 'error'};
    }
  }

  const ruStoreApi: RuStoreApi = {
    checkUpdate: () => call(store => store.checkUpdate()),
    startUpdate: immediate => call(store => store.startUpdate(immediate)),
    completeUpdate: () => call(store => store.completeUpdate()),
    addInstallStateListener(listener) {
      try {
        // A null module yields undefined here, so the caller still gets something with a remove()
        // to call.
        return native?.addListener('onInstallState', listener) ?? NO_SUBSCRIPTION;
      } catch {
        return NO_SUBSCRIPTION;
      }
    },
  };

  function nativeChannel(): Channel {
    try {
      return native?.channel() === 'rustore' ? 'rustore' : 'site';
    } catch {
      return 'site';
    }
  }

  return {ruStoreApi, nativeChannel};
}
