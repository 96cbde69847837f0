export interface AndroidChannel {
  id: string;
  /** As the phone's settings show it. */
  name: string;
  importance: 'high' | 'default';
}

export const REMINDERS_CHANNEL = 'reminders';

const OF_REMINDERS: AndroidChannel = {
  id: REMINDERS_CHANNEL,
  name: 'Напоминания',
  importance: 'default',
};

/** The server pushes on the channel that has its group's id. */
export const ANDROID_CHANNELS: readonly AndroidChannel[] = [
  {id: 'brigade', name: 'Бригада', importance: 'high'},
  {id: 'pc_login', name: 'Вход с компьютера', importance: 'high'},
  {id: 'news', name: 'Новости', importance: 'default'},
  OF_REMINDERS,
];

/** Both ways to the channels do nothing once they have succeeded, and try again until then. */
export function channelKeeper(create: (channel: AndroidChannel) => Promise<void>) {
  let all: Promise<unknown> | null = null;
  let hasReminders = false;
  return {
    /** Never fails. */
    ensureNotifyChannels: (): Promise<unknown> =>
      (all ??= Promise.all(ANDROID_CHANNELS.map(channel => create(channel))).catch(
        (error: Error) => {
          console.warn('каналы уведомлений:', error.message);
          all = null;
        },
      )),

    /** That of the reminders alone; a failure reaches the caller. */
    ensureChannel: async (): Promise<void> => {
      if (!hasReminders) await create(OF_REMINDERS);
      hasReminders = true;
    },
  };
}
