/*
 * Binds the push provider functions to the platform's services.
 */
import {pushServices} from '#/platform/push';
import {pushProviders} from './providers';

export const {probeProviders, localPushState, addProviderTokenListener} =
  pushProviders(pushServices);
