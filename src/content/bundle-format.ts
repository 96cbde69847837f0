/*
 * Turns a manifest and its parsed JSON files into typed packs, or throws one error that lists the
 * problems found. A manifest that doesn't parse ends the work at once, since the rest is checked
 * against it. After that problems are gathered pack by pack, then for the bundle as a whole, and
 * packs are returned only if there are none.
 */
import {z} from 'zod';
import {isRecord} from '#/db/json-members';
import {CONTENT_PACK_KINDS} from '#/domain';
import {ContentValidationError} from './content-validation-error';
import type {ContentPack} from './pack-formats';
import {issueTexts, parsePack} from './pack-formats';
import {KeySchema, VersionSchema} from './preset-format';

const JsonFileSchema = z.string().regex(/^[a-z0-9_/.-]+\.json$/);

export const ContentManifestEntrySchema = z.object({
  kind: z.enum(CONTENT_PACK_KINDS),
  key: KeySchema,
  file: JsonFileSchema,
});

export const ContentManifestSchema = z.object({
  version: VersionSchema,
  default_preset: KeySchema,
  packs: z.array(ContentManifestEntrySchema).min(1),
  llm_tasks: JsonFileSchema.optional(),
  app_version: JsonFileSchema.optional(),
  report_templates: z
    .array(
      z.object({
        key: KeySchema,
        mapping: z.string().regex(/^report_templates\/[a-z0-9_-]+\.json$/),
        xlsx: z.string().regex(/^report_templates\/[a-z0-9_-]+\.xlsx$/),
      }),
    )
    .optional(),
});
export type ContentManifest = z.infer<typeof ContentManifestSchema>;

/** Parsed JSON by file path. */
export type ContentFiles = Readonly<Record<string, unknown>>;

export interface ContentBundle {
  manifest: ContentManifest;
  packs: ContentPack[];
}

/** Checks the whole bundle and raises everything that is wrong with it at once. */
export function parseContentBundle(manifestJson: unknown, files: ContentFiles): ContentBundle {
  const parsed = ContentManifestSchema.safeParse(manifestJson);
  if (!parsed.success) {
    throw new ContentValidationError(issueTexts(parsed.error).map(issue => `manifest ${issue}`));
  }
  const manifest = parsed.data;
  const problems: string[] = [];
  const packs: ContentPack[] = [];
  const seen = new Set<string>();

  for (const {kind, key, file} of manifest.packs) {
    const name = `${kind}/${key}`;
    // Kind and key together must be unique, so a preset and another kind of pack may share a key.
    if (seen.has(name)) problems.push(`${name}: дубль в манифесте`);
    seen.add(name);

    const payload = files[file];
    if (payload === undefined) {
      problems.push(`${name}: нет файла ${file}`);
      continue;
    }
    // An unreadable version counts as 0 here, and the payload's own check then reports it.
    const {pack, issues} = parsePack(kind, key, versionOf(payload), payload);
    if (!pack) {
      problems.push(...issues.map(issue => `${file} ${issue}`));
      continue;
    }
    if (pack.payload.key !== key) {
      problems.push(`${file}: key ${pack.payload.key} ≠ ${key} в манифесте`);
    }
    // A pack may be as old as it likes but not newer than its manifest: 3 under a manifest of 2 is
    // a problem.
    if (pack.version > manifest.version) {
      problems.push(
        `${file}: версия пакета ${pack.version} больше версии манифеста ${manifest.version}`,
      );
    }
    packs.push(pack);
  }

  const named = namedFiles(manifest);
  for (const file of Object.keys(files)) {
    if (!named.has(file)) problems.push(`${file}: файл не указан в манифесте`);
  }
  // Looks among the packs that were read, so a default preset with a missing or broken file is
  // reported here as well.
  if (!packs.some(({kind, key}) => kind === 'preset' && key === manifest.default_preset)) {
    problems.push(`default_preset ${manifest.default_preset} не найден среди пресетов`);
  }
  if (problems.length > 0) throw new ContentValidationError(problems);
  return {manifest, packs};
}

function versionOf(payload: unknown): number {
  return isRecord(payload) && typeof payload.version === 'number' ? payload.version : 0;
}

function namedFiles(manifest: ContentManifest): Set<string | undefined> {
  // Spreadsheets aren't JSON, so only the mappings of the report templates are named. An absent
  // optional file adds undefined, which equals no file name.
  return new Set([
    ...manifest.packs.map(pack => pack.file),
    ...(manifest.report_templates ?? []).map(template => template.mapping),
    manifest.llm_tasks,
    manifest.app_version,
  ]);
}
