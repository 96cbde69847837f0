/*
 * Finds out which push providers give this phone a token, and tells a listener when a token
 * changes. `pushProviders` takes the platform's services as an argument, so other ones can be put
 * in their place. Each probe ends in a finding instead of an exception where a token can't be had,
 * and the findings feed the upload plan as well as the simpler yes-or-no state.
 */
import type {PushServices, Subscription} from '#/platform/push';
import type {PushProvider} from '#/server/formats/notify';
import {PUSH_PROVIDERS} from '#/server/formats/notify';
import {ruStorePush} from './rustore-push';

/** "unavailable" can't work in this build or on this phone; "error" should, and failed this time. */
type Finding = {state: 'token'; token: string} | {state: 'unavailable' | 'error'};

export type Probe = Finding & {provider: PushProvider};

interface Build {
  platform: string;
  fcmConfigured: boolean;
  rustoreConfigured: boolean;
}

export function providersToProbe(build: Build): PushProvider[] {
  if (build.platform !== 'android') return [];
  const configured = {fcm: build.fcmConfigured, rustore: build.rustoreConfigured};
  return PUSH_PROVIDERS.filter(provider => configured[provider]);
}

/**
 * Matters beyond the wording: "unavailable" makes `planPushSync` delete a held registration, while
 * "error" leaves it. An unknown message therefore counts as "error".
 */
export function classifyFcmError(message: string): 'unavailable' | 'error' {
  return /FirebaseApp is not initialized|MISSING_INSTANCEID_SERVICE/i.test(message)
    ? 'unavailable'
    : 'error';
}

export function pushProviders(services: PushServices) {
  const ruStore = ruStorePush(services.ruStoreModule);

  async function probeFcm(): Promise<Finding> {
    try {
      const {type, data} = await services.deviceToken();
      const isToken = type === 'android' && typeof data === 'string' && data !== '';
      // An answer of another type, or without text, is no token for Android and counts as
      // unavailable rather than as a passing failure.
      return isToken ? {state: 'token', token: data} : {state: 'unavailable'};
    } catch (error) {
      return {state: classifyFcmError(String(error))};
    }
  }

  async function probeRuStore(): Promise<Finding> {
    const state = await ruStore.checkAvailability();
    if (state !== 'available') return {state};
    // A failed call and an empty token both end as "error", because the store has just said that
    // it is available.
    const token = await ruStore.getToken().catch(() => '');
    return token ? {state: 'token', token} : {state: 'error'};
  }

  function probeProviders(): Promise<Probe[]> {
    const chosen = providersToProbe({
      platform: services.platform,
      fcmConfigured: services.fcmConfigured(),
      rustoreConfigured: ruStore.isConfigured(),
    });
    const probes = {fcm: probeFcm, rustore: probeRuStore};
    // Gives an entry for every provider, also those not chosen: without the "unavailable" entry
    // the plan would have no reason to delete an old registration.
    return Promise.all(
      PUSH_PROVIDERS.map(async provider => ({
        provider,
        ...(chosen.includes(provider) ? await probes[provider]() : {state: 'unavailable' as const}),
      })),
    );
  }

  // An "error" reads as false here, the same as "unavailable".
  async function localPushState(): Promise<Record<PushProvider, boolean>> {
    const probes = await probeProviders();
    const holdsToken = (wanted: PushProvider) =>
      probes.some(({provider, state}) => provider === wanted && state === 'token');
    return {fcm: holdsToken('fcm'), rustore: holdsToken('rustore')};
  }

  function addProviderTokenListener(listener: () => void): Subscription {
    // Each source remembers its own last token. With one memory for both, two sources announcing
    // in turn would each look like a change.
    const subscriptions = [
      services.onDeviceToken(onlyChanges(listener)),
      ruStore.addTokenListener(onlyChanges(listener)),
    ];
    return {remove: () => subscriptions.forEach(subscription => subscription.remove())};
  }

  return {probeProviders, localPushState, addProviderTokenListener};
}

/** Android announces the token each time it is asked for: a probe would start the next, for ever. */
function onlyChanges(listener: () => void): (token: unknown) => void {
  let last: unknown;
  return token => {
    if (token === last) return;
    last = token;
    listener();
  };
}
