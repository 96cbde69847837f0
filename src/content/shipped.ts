/*
 * Bundles the content that comes with the build and seeds the database with it. Seeding first
 * compares version numbers, and only if some pack is newer than its stored row does it parse the
 * whole bundle and hand it to `ensureSeeded`. The store then applies the version rule again for
 * each pack.
 */
import {contentPacks} from '#/db/schema/records';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {ContentFiles} from './bundle-format';
import {parseContentBundle} from './bundle-format';
import insights from './bundle/insights.json';
import manifest from './bundle/manifest.json';
import accessControl from './bundle/presets/access_control.json';
import electrical from './bundle/presets/electrical.json';
import finishing from './bundle/presets/finishing.json';
import fireAlarm from './bundle/presets/fire_alarm.json';
import hvac from './bundle/presets/hvac.json';
import lowCurrent from './bundle/presets/low_current.json';
import plumbing from './bundle/presets/plumbing.json';
import reportExtras from './bundle/report_extras.json';
import {ensureSeeded} from './pack-store';

/**
 * Typed as unknown, so users have to parse it before reading its fields.
 */
export const bundledManifest: unknown = manifest;

/**
 * The keys must match the `file` values in the manifest, because the version check looks packs up
 * by them; an unmatched name would make it throw.
 */
const files = {
  'presets/electrical.json': electrical,
  'presets/low_current.json': lowCurrent,
  'presets/access_control.json': accessControl,
  'presets/fire_alarm.json': fireAlarm,
  'presets/plumbing.json': plumbing,
  'presets/finishing.json': finishing,
  'presets/hvac.json': hvac,
  'report_extras.json': reportExtras,
  'insights.json': insights,
};
export const bundledFiles: ContentFiles = files;

/** Stores what this build ships; a start with nothing newer only compares versions. */
export function seedShippedContent(db: Database, deps: ServiceDeps): void {
  if (!shipsNewerContent(db)) return;
  ensureSeeded(db, parseContentBundle(bundledManifest, bundledFiles), deps);
}

function shipsNewerContent(db: Database): boolean {
  const {kind, key, version} = contentPacks;
  // Deleted rows are included: their version still counts, so a deleted pack does not look new at
  // each start.
  const stored = new Map(
    db
      .select({kind, key, version})
      .from(contentPacks)
      .all()
      .map(pack => [`${pack.kind}/${pack.key}`, pack.version]),
  );
  return manifest.packs.some(pack => {
    const shipped = files[pack.file as keyof typeof files].version;
    // A pack that was never stored counts as version 0, so shipped version 1 is newer. Equal
    // versions are not, which lets an ordinary start skip parsing.
    return shipped > (stored.get(`${pack.kind}/${pack.key}`) ?? 0);
  });
}
