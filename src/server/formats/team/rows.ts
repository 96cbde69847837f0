import {z} from 'zod';

const sentLengths = new WeakMap<readonly unknown[], number>();

/** A list whose rows come from many people: one that can't be read is left out and hides no other. */
export function readableRows<T>(row: z.ZodType<T>) {
  return z.array(z.unknown()).transform(sent => {
    const rows = sent.flatMap(value => {
      const {data, error} = row.safeParse(value);
      if (error) console.warn('unreadable row', error.issues[0]?.path, error.issues[0]?.message);
      return error ? [] : [data];
    });
    sentLengths.set(rows, sent.length);
    return rows;
  });
}

/** With the rows that were left out. By this a page is known to be full, and a list to be whole. */
export function sentLength(rows: readonly unknown[]): number {
  return sentLengths.get(rows) ?? rows.length;
}
