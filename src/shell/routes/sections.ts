/*
 * Holds the titles of the screens that lie over the tabs and derives from the same table which
 * routes the type checker lets the router open. A new key in the table thus gives a screen its
 * title and makes its address valid in code, with nothing else to register. The two functions look
 * up a route by its file name, without a leading slash.
 */
import type {UnknownInputParams} from 'expo-router';
import {PROFILE_TITLE} from '#/server/identity/account-texts';

/** The title of each screen over the tabs, by its route. */
export const TITLES = {
  'object/new': 'Новый объект',
  'object/[id]': 'Объект',
  'object/[id]/edit': 'Данные объекта',
  'object/[id]/price': 'Прайс объекта',
  'object/[id]/material': 'Материал в марже',
  'object/[id]/requests': 'От бригад',
  'object/[id]/given': 'Материал от заказчика',
  'object/[id]/cabinet': 'Изменения с ПК',
  'object/[id]/summary': 'Полная сводка объекта',
  'output/new': 'Выработка',
  'purchase/new': 'Приход',
  'writeoff/new': 'Списание',
  'move/new': 'Перемещение',
  'material/new': 'Новый материал',
  'material/[id]': 'Материал',
  'stock-history': 'История склада',
  'buy/edit': 'Купить / привезти',
  cash: 'Деньги',
  'cash/new': 'Операция ДДС',
  'report/[objectId]': 'Отчёты',
  'report/[objectId]/[id]': 'Отчёт',
  'template/new': 'Новый бланк',
  audit: 'Проверка данных',
  trash: 'Корзина',
  jobs: 'Требует внимания',
  'share-in': 'Файл в приложение',
  'price-import': 'Загрузить прайс',
  'scan-qr': 'QR-код чека',
  'scan-code': 'Сканировать QR',
  'confirm/voice/[id]': 'Проверьте выработку',
  'confirm/receipt/[id]': 'Проверьте приход',
  assistant: 'Ассистент',
  'ai-consent': 'Согласие на распознавание',
  brigade: 'Бригада',
  'crew/new': 'Новая бригада',
  'crew/[id]': 'Бригада',
  'crew/[id]/rates': 'Расценки бригады',
  'crew/[id]/terms': 'Условия по материалам',
  'crew/[id]/material': 'Материал у бригады',
  'join/[code]': 'Присоединиться к бригаде',
  'team/inbox/[id]': 'Запись бригады',
  'team/[space]/[object]': 'Объект бригады',
  'team/draft': 'Запись для бригады',
  'team/drafts': 'Мои записи для бригад',
  'team/reports': 'Отчёты бригад',
  account: 'Аккаунт',
  'backup-restore': 'Восстановить данные',
  'start-over': 'Начать сначала',
  'settings/prices': 'Прайс по умолчанию',
  'settings/norms': 'Нормы расхода',
  'settings/norm': 'Норма расхода',
  'settings/templates': 'Мои бланки отчётов',
  'menu/profile': PROFILE_TITLE,
  'menu/refs': 'Справочники',
  'menu/data': 'Данные и копии',
  'menu/settings': 'Настройки',
  'menu/notifications': 'Уведомления',
  'menu/about': 'О приложении',
  feedback: 'Написать нам',
  onboarding: 'Быстрый старт',
  voice: 'Голос',
  receipt: 'Чек',
  margin: 'Маржа',
  source: 'Откуда узнали',
} satisfies Record<string, string>;

type Tab = 'objects' | 'output' | 'warehouse' | 'more';
/**
 * Built from the literal keys, which `satisfies` preserves; annotating the table as a plain record
 * would widen them to `string` and let any path through. `object/new` gives `/object/new`, and a
 * tab may be written as `/output` or `/(tabs)/output`.
 */
type Route = '/' | '/(tabs)' | `/${Tab | `(tabs)/${Tab}` | keyof typeof TITLES}`;

declare module 'expo-router' {
  // eslint-disable-next-line @typescript-eslint/no-namespace -- the router offers no other way
  namespace ExpoRouter {
    /** The router goes only where there is a screen: the type checker refuses any other route. */
    interface __routes {
      /**
       * Either a bare route or one with parameters. The parameters are typed loosely, so a missing
       * or misspelt `id` isn't caught here.
       */
      href: Route | {pathname: Route; params?: UnknownInputParams};
    }
  }
}

/** Rise from the bottom over the screen that opened them. */
const SHEETS = ['voice', 'receipt', 'margin', 'source'];

/**
 * Compares the whole name, so `voice` is a sheet but `/voice` is not.
 */
export function isSheet(route: string): boolean {
  return SHEETS.includes(route);
}

/**
 * A folder's index file shares the title of the folder: `object/[id]/index` is looked up as
 * `object/[id]`. The cast allows a lookup by any string, hence the possible undefined.
 */
export function sectionTitle(route: string): string | undefined {
  return (TITLES as Record<string, string>)[route.replace(/\/index$/, '')];
}
