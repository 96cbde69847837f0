import type {Column} from 'drizzle-orm';
import {like, or} from 'drizzle-orm';

/** Finds the names of which some are prices for a whole room or flat; `isWhole` tells which. */
export const mayBeWhole = (name: Column) =>
  or(...['%под ключ%', 'Ремонт %', 'ремонт %'].map(pattern => like(name, pattern)));
