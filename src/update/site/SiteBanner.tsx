/*
 * Shows the site's newer build with its notes and install button, unless that build was put off.
 */
import {appDb} from '#/db/app-db';
import {buildCode} from '#/platform/build-code';
import {bannerVisible} from '#/update/check';
import {Offer, OfferBanner} from '#/update/Offer';
import {siteTitle} from '#/update/offers';
import {useStoredAnswer} from '#/update/useStoredAnswer';
import {InstallUpdateButton} from './InstallUpdateButton';

/**
 * The channel is left at its default, the site, so an answer kept for the store shows nothing
 * here.
 */
const readOffered = () => bannerVisible(appDb, buildCode());

export function SiteBanner() {
  const [info, reload] = useStoredAnswer(readOffered);
  if (!info) return null;
  return (
    <OfferBanner code={info.code} onDismissed={reload}>
      <Offer title={siteTitle(info)} notes={info.notes} />
      <InstallUpdateButton info={info} />
    </OfferBanner>
  );
}
