import {openSettings} from 'expo-linking';
import {
  AndroidImportance,
  getPermissionsAsync,
  requestPermissionsAsync,
  setNotificationChannelAsync,
  setNotificationHandler,
} from 'expo-notifications';
import {Platform} from 'react-native';
import type {AndroidChannel} from './notification-channels';
import {channelKeeper} from './notification-channels';

export const {ensureNotifyChannels, ensureChannel} = channelKeeper(createChannel);

async function createChannel({id, name, importance}: AndroidChannel): Promise<void> {
  if (Platform.OS !== 'android') return;
  await setNotificationChannelAsync(id, {
    name,
    importance: importance === 'high' ? AndroidImportance.HIGH : AndroidImportance.DEFAULT,
  });
}

export interface NotificationPermission {
  granted: boolean;
  canAskAgain: boolean;
}

/** Null where there is no such permission. */
export const readPermission: () => Promise<NotificationPermission | null> = getPermissionsAsync;

export const askPermission: () => Promise<NotificationPermission | null> = requestPermissionsAsync;

/** The app's page in the phone's settings, where a permission refused for good can be given. */
export function openAppSettings(): Promise<void> {
  return openSettings();
}

/** Decides by its data how a notification that comes while the app is open draws attention. */
export function presentInForeground(
  behavior: (data: unknown) => {banner: boolean; sound: boolean},
): void {
  setNotificationHandler({
    handleNotification({request}) {
      const {banner, sound} = behavior(request.content.data);
      return Promise.resolve({
        shouldShowBanner: banner,
        shouldPlaySound: sound,
        shouldShowList: true,
        shouldSetBadge: false,
      });
    },
  });
}
