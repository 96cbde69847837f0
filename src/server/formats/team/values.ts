import {z} from 'zod';
import {isColorIndex} from '#/domain';
import {MAX_QTY} from '#/ledger/limits';

/** The text form of a UUID of any version. */
export const UUID_SHAPE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export const AnyUuid = z.string().regex(UUID_SHAPE);
export const Timestamp = z.string().min(1);
export const CalendarDay = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
export const Kopecks = z.int();
export const Count = z.int().min(0);
export const AccountId = z.int().positive();
export const ColorIndex = z.number().refine(isColorIndex);
export const PaidBy = z.enum(['owner', 'member']);
export const Ok = z.object({ok: z.literal(true)});

/** Whether the server offers a feature; one that says nothing doesn't. */
export const Offered = z.boolean().default(false);

const DecimalText = z.string().regex(/^\s*[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?\s*$/i);

/** The server writes its decimals as numbers or as texts with a point. */
export const Decimal = z.union([z.number(), DecimalText.transform(Number)]).pipe(z.number());

/** What books can hold. */
export const TeamQty = Decimal.pipe(z.number().positive().max(MAX_QTY));
