/*
 * Wraps the store's native push module so that callers needn't check whether the build has it.
 * Questions about its state get a plain answer even when the module is absent or throws, while
 * asking for a token without the module fails.
 */
import type {RuStorePushModule, Subscription} from '#/platform/push';

/** The store's push service, which answers also in a build without its module. */
export function ruStorePush(module: RuStorePushModule | null) {
  function isConfigured(): boolean {
    try {
      return module?.isConfigured() ?? false;
    } catch {
      return false;
    }
  }

  return {
    isConfigured,

    async checkAvailability(): Promise<'available' | 'unavailable' | 'error'> {
      if (!module || !isConfigured()) return 'unavailable';
      try {
        const answer = await module.checkAvailability();
        // An answer outside these two words counts as a failed check.
        return answer === 'available' || answer === 'unavailable' ? answer : 'error';
      } catch {
        return 'error';
      }
    },

    async getToken(): Promise<string> {
      if (!module) throw new Error('RuStore Push нет в этой сборке');
      return module.getToken();
    },

    addTokenListener: (listener: (token: string) => void): Subscription =>
      module?.addListener('onNewToken', ({token}) => listener(token)) ?? {remove() {}},
  };
}
