/*
 * Keeps the app's own titles, hints and starting switches for the server's notification groups,
 * and derives from them a ready list for when the server has given none.
 */
import type {NotifyGroup} from '#/server/formats/notify';

export const SERVER_GROUPS = ['brigade', 'pc_login', 'news'] as const;
type ServerGroup = (typeof SERVER_GROUPS)[number];

const PHONE_ONLY = {phone: true, max: false, email: false};

export const GROUP_INFO = {
  brigade: {
    title: 'Бригада',
    hint: 'Записи и отчёты участников, вход по коду; приёмка, правки и выплаты для участника',
    defaults: PHONE_ONLY,
  },
  pc_login: {
    title: 'Вход с компьютера',
    hint: 'Кабинет на компьютере ждёт подтверждения в приложении',
    defaults: PHONE_ONLY,
  },
  news: {title: 'Новости', hint: 'Объявления Zurade Doda - редко и по делу', defaults: PHONE_ONLY},
} as const satisfies Record<ServerGroup, unknown>;

export const DEFAULT_GROUPS: readonly NotifyGroup[] = SERVER_GROUPS.map(id => ({
  id,
  title: GROUP_INFO[id].title,
  ...GROUP_INFO[id].defaults,
}));

/**
 * Compares with the list rather than looking the value up in `GROUP_INFO`, where an inherited name
 * such as `constructor` would be found too.
 */
export function isServerGroup(value: unknown): value is ServerGroup {
  return SERVER_GROUPS.some(id => id === value);
}
