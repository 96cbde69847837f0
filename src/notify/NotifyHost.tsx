/*
 * Connects one `NotifyWatch` to the app's database, server client and platform events, and runs it
 * while the component is mounted.
 */
import {useEffect} from 'react';
import {appDb, onAppTableChange, seedDeps} from '#/db/app-db';
import {addProviderTokenListener, probeProviders} from '#/notify/push/device-providers';
import {onForeground} from '#/platform/app-state';
import {onOnline} from '#/platform/network';
import {ensureNotifyChannels} from '#/platform/notifications';
import {keloClient} from '#/server/clients';
import {authStampSource} from '#/server/identity/auth-stamp';
import {NotifyWatch} from './notify-watch';

const watch = new NotifyWatch({
  db: appDb,
  deps: seedDeps,
  api: keloClient().notify,
  session: authStampSource,
  ensureNotifyChannels,
  probeProviders,
  // Hands back only the function that ends the subscription.
  onNewToken: listener => addProviderTokenListener(listener).remove,
  onForeground,
  onOnline,
  onSettingsChange: listener => onAppTableChange(['settings'], listener),
});

export function NotifyHost() {
  // The empty list starts the watch once per mount; what `start` returns goes to React as the
  // cleanup.
  useEffect(() => watch.start(), []);
  return null;
}
