/*
 * Draws an update offer that storeOffer makes from two sources: the answer kept in appDb and the
 * last answer of a StoreWatch. Mounting asks the store, and so does a return to the foreground;
 * the watch drops requests that come too soon. Dismissing rereads the stored part.
 */
import {useEffect, useSyncExternalStore} from 'react';
import {appDb} from '#/db/app-db';
import {onForeground} from '#/platform/app-state';
import {buildCode} from '#/platform/build-code';
import {bannerVisible, dismissedCode} from '#/update/check';
import {Offer, OfferBanner} from '#/update/Offer';
import {storeOffer} from '#/update/offers';
import {useStoredAnswer} from '#/update/useStoredAnswer';
import {ruStoreApi} from './app-store';
import {RuStoreUpdateButton} from './RuStoreUpdateButton';
import {StoreWatch} from './store-watch';

const watch = new StoreWatch(ruStoreApi);

/**
 * Must keep one identity: useStoredAnswer reloads whenever this function changes, so an inline one
 * would set a new object after each render, without end.
 */
const readStored = () => ({
  info: bannerVisible(appDb, buildCode(), 'rustore'),
  dismissed: dismissedCode(appDb),
});

export function RuStoreBanner() {
  const [{info, dismissed}, reload] = useStoredAnswer(readStored);
  const store = useSyncExternalStore(watch.subscribe, watch.lastAnswer);
  useEffect(() => {
    const ask = () => void watch.askIfDue(Date.now());
    ask();
    return onForeground(ask);
  }, []);
  const offer = storeOffer(store, info, dismissed);
  if (!offer) return null;
  return (
    <OfferBanner code={offer.code} onDismissed={reload}>
      <Offer title={offer.title} notes={offer.notes} />
      <RuStoreUpdateButton />
    </OfferBanner>
  );
}
