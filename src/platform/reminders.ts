import {
  AndroidImportance,
  cancelScheduledNotificationAsync,
  getPermissionsAsync,
  requestPermissionsAsync,
  SchedulableTriggerInputTypes,
  scheduleNotificationAsync,
  setNotificationChannelAsync,
} from 'expo-notifications';

const CHANNEL = 'reminders';

interface Reminder {
  identifier: string;
  at: Date;
  title: string;
  body: string;
  /** Comes back with the tap on it. */
  data?: Record<string, string>;
}

/** Notifications that the phone shows by itself at their time. */
export const reminders = {
  cancel: cancelScheduledNotificationAsync,

  async isPermitted(): Promise<boolean> {
    const {granted, canAskAgain} = await getPermissionsAsync();
    return granted || (canAskAgain && (await requestPermissionsAsync()).granted);
  },

  async ensureChannel(): Promise<void> {
    await setNotificationChannelAsync(CHANNEL, {
      name: 'Напоминания',
      importance: AndroidImportance.DEFAULT,
    });
  },

  async schedule({identifier, at, ...content}: Reminder): Promise<void> {
    const trigger = {
      type: SchedulableTriggerInputTypes.DATE,
      date: at,
      channelId: CHANNEL,
    } as const;
    await scheduleNotificationAsync({identifier, content, trigger});
  },
};
