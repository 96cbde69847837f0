/*
 * Turns the server's preferences and the unsent choices into what a settings screen needs: rows
 * with titles and switches, the state of each channel and hints about push. It works on its
 * arguments alone and stores nothing. `buildView` makes the rows; the other functions take the
 * bound channels, the server's push flag and the local provider state to explain what can't be
 * used.
 */
import type {
  Choices,
  DeliveryChannel,
  NotifyGroup,
  NotifyPrefs,
  PrefsPatch,
  PushProvider,
} from '#/server/formats/notify';
import {DELIVERY_CHANNELS} from '#/server/formats/notify';
import {PROFILE_TITLE} from '#/server/identity/account-texts';
import {DEFAULT_GROUPS, GROUP_INFO, isServerGroup} from './groups';

export const NO_PUSH_TEXT = 'Уведомления на телефон не настроены - включите MAX или почту.';
export const RUSTORE_INSTALL_TEXT =
  'Без сервисов Google уведомления приходят через RuStore - установите его.';

interface GroupView extends NotifyGroup {
  hint: string | null;
  /** A choice that differs from the server's value waits to be sent. */
  unsaved: boolean;
}

export interface PrefsView {
  groups: GroupView[];
  channels: NotifyPrefs['channels'] | null;
  /**
   * Counts only visible differences: a stored choice that equals the server's value, or whose
   * group isn't listed, leaves this false though it may still be sent.
   */
  hasPending: boolean;
  push: boolean | null;
}

/** The server's last word with the unsent choices laid over it. */
export function buildView(prefs: NotifyPrefs | null, patch: PrefsPatch): PrefsView {
  // An empty list from the server counts as none, so the screen still has rows.
  const base = prefs?.groups.length ? prefs.groups : DEFAULT_GROUPS;
  const groups = base.map(group => groupView(group, patch[group.id]));
  return {
    groups,
    channels: prefs?.channels ?? null,
    hasPending: groups.some(group => group.unsaved),
    push: prefs?.push ?? null,
  };
}

function groupView(group: NotifyGroup, choices: Choices = {}): GroupView {
  const info = isServerGroup(group.id) ? GROUP_INFO[group.id] : null;
  const chosen = {...group, ...choices};
  return {
    ...chosen,
    title: group.title || (info?.title ?? group.id),
    hint: info?.hint ?? null,
    unsaved: DELIVERY_CHANNELS.some(channel => chosen[channel] !== group[channel]),
  };
}

const NOT_BOUND = {
  max: `MAX не привязан: войдите через MAX в «${PROFILE_TITLE}».`,
  email: `Почта не привязана: добавьте её в «${PROFILE_TITLE}».`,
};

export function channelAvailability(
  channel: DeliveryChannel,
  bound: PrefsView['channels'],
  signedIn: boolean,
): {enabled: boolean; hint: string | null} {
  // The phone channel needs neither account nor binding, so its switch is enabled here; `pushHint`
  // covers its troubles.
  const hint = channel === 'phone' ? null : whyUnavailable(channel, bound, signedIn);
  return {enabled: hint === null, hint};
}

function whyUnavailable(
  channel: 'max' | 'email',
  bound: PrefsView['channels'],
  signedIn: boolean,
): string | null {
  if (!signedIn) return `MAX и почта - после входа в аккаунт («Ещё → ${PROFILE_TITLE}»).`;
  if (!bound) return 'MAX и почта появятся, когда настройки загрузятся с сервера.';
  return bound[channel] ? null : NOT_BOUND[channel];
}

/** Whether each provider holds a token on this phone; null until it was probed. */
export type LocalPushState = Record<PushProvider, boolean | null>;

export function pushHint(
  {fcm, rustore}: LocalPushState,
  serverPush: boolean | null,
): {show: boolean; installRustore: boolean} {
  // Only `false` counts. With `fcm` false and `rustore` still null nothing is known for sure, and
  // no hint is shown unless the server itself reports no push.
  const nothingLocal = fcm === false && rustore === false;
  return {show: serverPush === false || nothingLocal, installRustore: nothingLocal};
}
