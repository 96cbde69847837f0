/*
 * Picks the banner by channel: RuStore builds get the store's, others the site's.
 */
import {SiteBanner} from '#/update/site/SiteBanner';
import {isRuStoreBuild} from '#/update/store/app-store';
import {RuStoreBanner} from '#/update/store/RuStoreBanner';

export function UpdateBanner() {
  return isRuStoreBuild() ? <RuStoreBanner /> : <SiteBanner />;
}
