import {z} from 'zod';

export const RegisterDeviceRequestSchema = z.object({
  platform: z.enum(['android', 'ios', 'web', 'other']).optional(),
  app_version: z.string().max(32).optional(),
});

export const RegisterDeviceResponseSchema = z.object({device_token: z.string().min(32)});

/** The number that a user quotes to support: "AB 123-456". */
export const SupportIdSchema = z.string().regex(/^[A-Z]{2} \d{3}-\d{3}$/);

export const AccountViewSchema = z.object({
  phone: z.string().nullable(),
  email: z.string().nullish(),
  // A number of another form must not cost the user his sign-in.
  support_id: SupportIdSchema.nullable().catch(null).optional(),
});
export type AccountView = z.infer<typeof AccountViewSchema>;

export const DeviceMeSchema = z.object({
  device_id: z.int(),
  /** Null: nobody is signed in on this device. Absent: the reply says nothing about it. */
  account: AccountViewSchema.nullish(),
  auth_available: z.boolean().optional(),
  max_login_available: z.boolean().optional(),
  email_login_available: z.boolean().optional(),
});
export type DeviceMe = z.infer<typeof DeviceMeSchema>;

/** The ways by which a code can be asked for a phone number. */
export type PhoneChannel = 'call' | 'sms' | 'voice';

export const AuthCodeSentSchema = z.object({
  channel: z.enum(['call', 'voice', 'sms', 'test', 'email']),
  /** How many digits the code has. */
  length: z.int().min(3).max(8),
  expires_in: z.int(),
});
export type AuthCodeSent = z.infer<typeof AuthCodeSentSchema>;

export const AuthAccountResponseSchema = z.object({account: AccountViewSchema.nullable()});

export const MaxLoginStartSchema = z.object({
  token: z.string().regex(/^[0-9a-f]{32}$/),
  link: z.url(),
  /** The digits that the user confirms in the messenger. */
  confirm_code: z.string().regex(/^\d{3}$/),
  /** Seconds. */
  expires_in: z.int(),
});

export const MaxLoginStatusSchema = z.discriminatedUnion('state', [
  z.object({state: z.literal('pending')}),
  z.object({state: z.literal('done'), account: AccountViewSchema.nullable()}),
]);
export type MaxLoginStatus = z.infer<typeof MaxLoginStatusSchema>;

export const CONSENT_EVENTS = ['given', 'revoked'] as const;
export type ConsentEvent = (typeof CONSENT_EVENTS)[number];

/** Whether to ask the user where he heard of the app. */
export const SourceStatusSchema = z.object({
  ask: z.boolean(),
  options: z
    .array(z.object({key: z.string().regex(/^[a-z]{1,16}$/), title: z.string().max(60)}))
    .optional()
    .catch(undefined),
});

export const FeedbackReceivedSchema = z.object({id: z.number()});
