/*
 * Loads the live `insights` pack and checks it against its schema; a payload that fails the check
 * gives way to the built-in defaults.
 */
import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {contentPacks} from '#/db/schema/records';
import {storedJson} from '#/db/stored-json';
import type {InsightsConfig} from './pack-formats';
import {InsightsConfigSchema} from './pack-formats';

export const DEFAULT_INSIGHTS: InsightsConfig = {
  key: 'standard',
  version: 1,
  max_cards: 3,
  debt_days: 14,
  writeoff_window_days: 14,
  evening_hour: 19,
};

export function insightsConfig(db: Database): InsightsConfig {
  const pack = db
    .select({payload: contentPacks.payload_json})
    .from(contentPacks)
    .where(and(eq(contentPacks.kind, 'insights'), isNull(contentPacks.deleted_at)))
    .get();
  const config = InsightsConfigSchema.safeParse(storedJson(pack?.payload));
  // The fallback is all or nothing: max_cards 11 breaks the 1 to 10 range, so the pack's valid
  // fields are dropped with it.
  return config.success ? config.data : DEFAULT_INSIGHTS;
}
