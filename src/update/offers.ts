import type {AppVersion} from '#/content/app-version';
import type {Availability} from '#/update/store/flow';
import {updateStatus} from './check';

type StoreOffer = {code: number; title: string; notes: string};

export function siteTitle({latest, code}: AppVersion): string {
  return `Вышла сборка ${latest} (${code})`;
}

export function storeTitle(name: string): string {
  return name ? `Доступна новая версия ${name}` : 'Доступна новая версия';
}

/** What the store's banner shows. The server's record stands in only for a store that can't be asked. */
export function storeOffer(
  store: Availability | null,
  info: AppVersion | null,
  dismissed: number,
): StoreOffer | null {
  const build =
    store?.kind === 'available'
      ? {code: store.versionCode, latest: store.versionName}
      : store?.kind === 'unavailable' && info;
  if (!build || build.code === dismissed) return null;
  const {code, latest} = build;
  return {code, title: storeTitle(latest), notes: info?.code === code ? info.notes : ''};
}

/** What a check by hand has found: a package from the site, or a version in the store. */
export type FoundUpdate = {channel: 'site'; info: AppVersion} | {channel: 'rustore'; name: string};

export async function foundOnSite(
  asked: Promise<AppVersion | null>,
  installed: number | null,
): Promise<FoundUpdate | null> {
  const info = await asked;
  return info && updateStatus(installed, info) !== 'none' ? {channel: 'site', info} : null;
}

/** Fails when neither the store nor the server was reached: null says that the build is the latest. */
export async function foundInStore(
  askedStore: Promise<Availability>,
  askedServer: Promise<AppVersion | null>,
  installed: number | null,
): Promise<FoundUpdate | null> {
  askedServer.catch(() => {});
  const store = await askedStore;
  if (store.kind === 'none') return null;
  if (store.kind === 'available') return {channel: 'rustore', name: store.versionName || 'новая'};
  const info = await askedServer;
  if (!info || updateStatus(installed, info) === 'none') return null;
  return {channel: 'rustore', name: info.latest};
}

function downloading(fraction: number): string {
  return `Скачиваю ${Math.round(fraction * 100)} %`;
}

export function installingLabel(fraction: number | null): string {
  if (fraction === null) return 'Скачиваю…';
  return fraction >= 1 ? 'Открываю установку…' : downloading(fraction);
}

export function storeUpdatingLabel(fraction: number | null): string {
  return fraction === null ? 'Обновляю через RuStore…' : downloading(fraction);
}
