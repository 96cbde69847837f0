/*
 * Keeps one notice for the home screen in the settings, where it outlives a restart. Setting a new
 * text replaces the one before.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {PROFILE_TITLE} from '#/server/identity/account-texts';

export const SIGNED_OUT_TEXT = `Этот телефон отключён от аккаунта, и записи остаются только на нём. Войдите снова: «Ещё» → «${PROFILE_TITLE}»`;

export const RESTORED_TEXT = 'Кабинет на ПК восстановлен с телефона';

/** The line that home shows until it is tapped away. */
export function teamNotice(db: Database): string | null {
  // An empty setting reads as no notice, the same as a missing one.
  return getSetting(db, 'razu_team_notice') || null;
}

export function setTeamNotice(db: Database, text: string | null, deps: ServiceDeps): void {
  // Null and empty text compare as equal, so clearing an absent notice writes nothing.
  if (teamNotice(db) !== (text || null)) setSetting(db, 'razu_team_notice', text ?? '', deps);
}
