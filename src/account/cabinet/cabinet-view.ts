/*
 * Builds the texts that explain how to enter the cabinet from a computer. The address is the
 * server origin without its http or https prefix, with /lk added, and it appears in both the line
 * and the hint.
 */
import {serverOrigin} from '#/platform/server-origin';

export const PC_CABINET_TITLE = 'Кабинет на компьютере';
export const PC_CABINET_LINK = 'Кабинет на компьютере - в Аккаунте';

/**
 * fallback describes the second way in, by code, which PortalPairing shows above the code field.
 */
export interface CabinetView {
  line: string;
  hint: string;
  fallback: {title: string; hint: string};
}

/** As the user types it into a browser. */
export const LK_ADDRESS = `${serverOrigin.replace(/^https?:\/\//i, '')}/lk`;

/** The 90 days and the 12 hours are the server's to enforce. */
export function pcCabinetView({
  loggedIn,
  razu,
}: {
  loggedIn: boolean;
  razu: boolean;
}): CabinetView | null {
  // Both conditions must hold; null tells PcCabinetSection to draw nothing.
  if (!loggedIn || !razu) return null;
  return {
    line: `${LK_ADDRESS} - кабинет бригады`,
    hint: `Откройте ${LK_ADDRESS} на компьютере и войдите - подтверждение придёт сюда: выберите число с экрана компьютера. Компьютер запомнится на 90 дней.`,
    fallback: {
      title: 'Запасной вход: код с компьютера',
      hint: 'Если подтверждение не пришло - введите или отсканируйте код из 10 символов с экрана компьютера. Так вход на 12 часов, компьютер не запоминается.',
    },
  };
}
