import {z} from 'zod';
import {MATERIAL_TERMS, materialTerms} from '#/ledger/crews/terms';
import {readableRows} from './rows';
import {AccountId, AnyUuid, ColorIndex, Count, Kopecks, Timestamp} from './values';

const Named = z.object({id: AnyUuid, name: z.string()});

export const NamedSpace = Named.extend({owner_name: z.string().nullable()});
export const RenamedMember = Named;

/** A crew or an invite after a change, with whatever else the server says of it. */
export const ChangedCrew = z.looseObject({id: AnyUuid});

export const Member = z.object({
  id: AnyUuid,
  account_id: AccountId,
  name: z.string().nullable(),
  revoked_at: Timestamp.nullable(),
  objects: z.array(AnyUuid),
  /** Requests that wait for the owner. */
  pending: Count.default(0),
  color: ColorIndex.nullish(),
});
export type Member = z.infer<typeof Member>;

export const Invite = z.object({
  id: AnyUuid,
  code: z.string(),
  objects: z.array(AnyUuid),
  expires_at: Timestamp,
  name: z.string().nullable(),
  color: ColorIndex.nullish(),
});
export type Invite = z.infer<typeof Invite>;

export const RateMode = z.enum(['share', 'fixed', 'none']);
export type RateMode = z.infer<typeof RateMode>;

const BaseSource = z.enum(['object', 'work_type']);

/** Whether a setting is the object's own or the one of the whole crew. */
const SettingSource = z.enum(['object', 'brigade']);

export const Rate = z.object({
  work_type_id: AnyUuid,
  name: z.string(),
  unit: z.string(),
  owner_price: Kopecks.nullable(),
  base_price: Kopecks.nullish(),
  base_source: BaseSource.nullish(),
  objects: z
    .array(
      z.object({
        object_id: AnyUuid,
        object_work_id: AnyUuid,
        base_price: Kopecks.nullable(),
        base_source: BaseSource.nullable(),
        brigade_price: Kopecks.nullable(),
      }),
    )
    .default([]),
  mode: RateMode,
  /** A share in hundredths of a percent, a fixed price in kopecks. */
  value: Count,
  brigade_price: Kopecks.nullable(),
  updated_at: Timestamp.nullable(),
  source: SettingSource.nullish(),
  default_mode: RateMode.optional(),
  default_value: Count.optional(),
});
export type Rate = z.infer<typeof Rate>;

export const SavedRates = z.object({changed: z.int(), rates: readableRows(Rate)});

export const RateHistoryEntry = z.object({
  work_type_id: AnyUuid,
  mode: z.enum([...RateMode.options, 'inherit']),
  value: z.int(),
  created_at: Timestamp,
});
export type RateHistoryEntry = z.infer<typeof RateHistoryEntry>;

const Terms = z.string().transform(materialTerms);

export const MaterialTermsView = z.object({
  enabled: z.boolean(),
  mode: Terms,
  updated_at: Timestamp.nullish(),
  modes: z
    .array(z.string())
    .default(['compensate', 'member'])
    .transform(modes => modes.flatMap(mode => MATERIAL_TERMS.filter(known => known === mode))),
  objects: readableRows(
    z.object({
      object_id: AnyUuid,
      object_name: z.string().nullable(),
      mode: Terms,
      source: SettingSource.nullable(),
      exception: z.boolean(),
      updated_at: Timestamp.nullish(),
    }),
  ),
});
export type MaterialTermsView = z.infer<typeof MaterialTermsView>;

export const Joined = z.object({space: AnyUuid, joined: z.literal(true)});

/** The spaces of a crew member. A feature whose flag is absent is not offered. */
export const SharedSpaces = z.object({
  account_id: AccountId,
  spaces: readableRows(
    Named.extend({
      brigade: z.string().nullish(),
      color: ColorIndex.nullish(),
      member_id: AnyUuid.nullish(),
    }),
  ),
  local_objects: z.boolean().optional(),
  payouts: z.boolean().optional(),
  material_terms: z.boolean().optional(),
  handovers: z.boolean().optional(),
  proposals: z.boolean().optional(),
});
export type SharedSpaces = z.infer<typeof SharedSpaces>;

export const SharedObject = Named.extend({address: z.string().nullable()});
export type SharedObject = z.infer<typeof SharedObject>;

const SharedWork = Named.extend({
  work_type_id: AnyUuid.optional(),
  unit: z.string(),
  price: Kopecks.nullish(),
});

export const SharedObjectView = Named.extend({
  works: z.array(SharedWork).transform(oneLineOfEachWork),
  materials: readableRows(Named.extend({unit: z.string()})),
  material_terms: z.string().optional(),
});
export type SharedObjectView = z.infer<typeof SharedObjectView>;

/**
 * Two of the owner's devices may put a work on an object in the same moment, and the server has both
 * lines until he settles it. Then that with the smaller id stays, so it holds from the start.
 */
function oneLineOfEachWork(lines: z.infer<typeof SharedWork>[]): z.infer<typeof SharedWork>[] {
  const held = new Map<string, string>();
  for (const {id, work_type_id = id} of lines) {
    const other = held.get(work_type_id);
    if (!other || id < other) held.set(work_type_id, id);
  }
  return lines.filter(({id, work_type_id = id}) => held.get(work_type_id) === id);
}
