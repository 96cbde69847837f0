import {z} from 'zod';

/** The values of which the server's records are made. */

export const Kopecks = z.int().min(0);
export const Quantity = z.number().min(0);
export const Confidence = z.number().min(0).max(1);
/** Only the form is checked. */
export const CalendarDate = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
export const CalendarPeriod = z.object({from: CalendarDate, to: CalendarDate});
/** The id of one of the works or materials that went out with the request. */
export const Match = z.string().nullable();
export const Warnings = z.array(z.string());

/** A material, and a work, as a request names them to the model. */
export const KnownMaterial = z.object({id: z.string(), name: z.string(), unit: z.string()});
export const KnownWork = KnownMaterial.extend({price: Kopecks});

/** The day of a dictation, from which «вчера» is counted. */
export const ToldDay = {
  today: CalendarDate.optional(),
  weekday: z.string().max(20).optional(),
};
