import {readCachedPreset} from '#/content/pack-store';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import type {AddedCounts} from './apply-preset';
import {applyPreset} from './apply-preset';
import {EMPTY_PRESET} from './onboarding';

/** The trades whose works were added, in that order. */
export function addedPresetKeys(db: Database): Set<string> {
  const stored = (getSetting(db, 'active_preset') ?? '').split(',');
  return new Set(stored.filter(key => key !== '' && key !== EMPTY_PRESET));
}

/** Adds what the books lack of a trade; the user's names, units and prices stay. */
export function addPresetWorks(db: Database, key: string, deps: ServiceDeps): AddedCounts {
  return db.transaction(tx => {
    const added = applyPreset(tx, readCachedPreset(tx, key), deps);
    const keys = addedPresetKeys(tx).add(key);
    setSetting(tx, 'active_preset', [...keys].join(','), deps);
    return added;
  });
}
