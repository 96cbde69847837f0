import {z} from 'zod';

export const PUSH_PROVIDERS = ['fcm', 'rustore'] as const;
export type PushProvider = (typeof PUSH_PROVIDERS)[number];

export const PUSH_TOKEN_MAX = 4096;

/** A push to the phone, a message in MAX, an e-mail. */
export const DELIVERY_CHANNELS = ['phone', 'max', 'email'] as const;
export type DeliveryChannel = (typeof DELIVERY_CHANNELS)[number];

export const NotifyGroupSchema = z.object({
  id: z.string().min(1),
  title: z.string(),
  phone: z.boolean(),
  max: z.boolean(),
  email: z.boolean(),
});
export type NotifyGroup = z.infer<typeof NotifyGroupSchema>;

export const NotifyPrefsSchema = z.object({
  groups: z.array(NotifyGroupSchema),
  /** What the account has bound. */
  channels: z.object({max: z.boolean(), email: z.boolean()}),
  /** False when the server can't push to this phone. */
  push: z.boolean().optional(),
});
export type NotifyPrefs = z.infer<typeof NotifyPrefsSchema>;

export type Choices = Partial<Record<DeliveryChannel, boolean>>;

/** The channels to change, by the id of their group. */
export type PrefsPatch = Record<string, Choices>;
