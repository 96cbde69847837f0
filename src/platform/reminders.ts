import {
  cancelScheduledNotificationAsync,
  SchedulableTriggerInputTypes,
  scheduleNotificationAsync,
} from 'expo-notifications';
import {REMINDERS_CHANNEL} from './notification-channels';
import {ensureChannel} from './notifications';

export const CHANNEL = REMINDERS_CHANNEL;

export interface Reminder {
  identifier: string;
  at: Date;
  title: string;
  body: string;
  /** Comes back with the tap on it. */
  data?: Record<string, string>;
}

/** Notifications that the phone shows by itself at their time. */
export const reminders = {
  areShown: true,
  cancel: cancelScheduledNotificationAsync,
  ensureChannel,

  async schedule({identifier, at, ...content}: Reminder): Promise<void> {
    const trigger = {
      type: SchedulableTriggerInputTypes.DATE,
      date: at,
      channelId: CHANNEL,
    } as const;
    await scheduleNotificationAsync({identifier, content, trigger});
  },
};
