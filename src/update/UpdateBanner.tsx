import {SiteBanner} from './site/SiteBanner';
import {isRuStoreBuild} from './store/app-store';
import {RuStoreBanner} from './store/RuStoreBanner';

export function UpdateBanner() {
  return isRuStoreBuild() ? <RuStoreBanner /> : <SiteBanner />;
}
