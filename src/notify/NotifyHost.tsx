import {useEffect} from 'react';
import {appDb, onAppTableChange, seedDeps} from '#/db/app-db';
import {addProviderTokenListener, probeProviders} from '#/notify/push/device-providers';
import {foregroundBehavior} from '#/notify/push/foreground';
import {onForeground} from '#/platform/app-state';
import {onOnline} from '#/platform/network';
import {ensureNotifyChannels, presentInForeground} from '#/platform/notifications';
import {keloClient} from '#/server/clients';
import {authStampSource} from '#/server/identity/auth-stamp';
import {NotifyWatch} from './notify-watch';

// While the modules load: a notification that comes before there is a handler isn't shown.
presentInForeground(foregroundBehavior);

const watch = new NotifyWatch({
  db: appDb,
  deps: seedDeps,
  api: keloClient().notify,
  session: authStampSource,
  ensureNotifyChannels,
  probeProviders,
  onNewToken: listener => addProviderTokenListener(listener).remove,
  onForeground,
  onOnline,
  onSettingsChange: listener => onAppTableChange(['settings'], listener),
});

export function NotifyHost() {
  useEffect(() => watch.start(), []);
  return null;
}
