/*
 * Fills new books with the works, materials and norms of the picked trades and records which
 * trades those were. The stored `active_preset` row is also the mark that the books were started,
 * so the check, the rows and the setting share one transaction: a failure leaves the books
 * unstarted, and the call can be repeated.
 */
import {eq} from 'drizzle-orm';
import {mergePresets} from '#/content/merge-presets';
import {readCachedPreset} from '#/content/pack-store';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {settings} from '#/db/schema/records';
import {getSetting, setSetting} from '#/db/settings';
import {applyPreset} from './apply-preset';

/** Stands in `active_preset` when the user picked no trade. */
export const EMPTY_PRESET = 'none';

/**
 * Only the presence of the row counts, not its value: 'none' means started as well.
 */
export function isOnboarded(db: Database): boolean {
  return hasAny(db, settings, eq(settings.key, 'active_preset'));
}

/** Starts the books with the picked trades, once: false when they were started already. */
export function applyPresetFromCache(
  db: Database,
  keys: string | readonly string[] | null,
  deps: ServiceDeps,
): boolean {
  const picked = typeof keys === 'string' ? [keys] : (keys ?? []);
  return db.transaction(tx => {
    if (isOnboarded(tx)) return false;
    if (picked.length > 0) {
      // Every preset is read before anything is applied, and they go in as one merged preset.
      const presets = picked.map(key => readCachedPreset(tx, key));
      applyPreset(tx, mergePresets(presets), deps);
    }
    setSetting(tx, 'active_preset', picked.join(',') || EMPTY_PRESET, deps);
    // A way of counting that was chosen earlier is left alone.
    if (getSetting(tx, 'consumables_mode') === null) {
      setSetting(tx, 'consumables_mode', 'items', deps);
    }
    return true;
  });
}
