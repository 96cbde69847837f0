/*
 * Offers registration, the device's own record, the app version and content updates. Replies are
 * checked against their schemas through `ask`, except that the version is fetched through
 * `anonymous`, without a token, and so has to be passed to `parsed` by hand.
 */
import {AppVersionSchema} from '#/content/app-version';
import {DeviceMeSchema} from '#/server/formats/account';
import {ContentResponseSchema} from '#/server/formats/content';
import type {Pipeline} from './pipeline';
import {parsed} from './replies';
import {GET} from './requests';

export function deviceCalls({anonymous, ask, register}: Pipeline) {
  return {
    register,
    me: () => ask(DeviceMeSchema, '/me', GET),

    version: async (channel: 'site' | 'rustore' = 'site') => {
      const path = channel === 'rustore' ? '/version?channel=rustore' : '/version';
      return parsed(AppVersionSchema, await (await anonymous(path, GET)).json());
    },

    /** The packs that are newer than the version held. */
    content: (since: number) => ask(ContentResponseSchema, `/content?since=${since}`, GET),
  };
}
