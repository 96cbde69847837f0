import type {Money, WorkUnit} from '#/domain';
import {ALL_WORK_UNITS, isForOneCustomer, kopecksToInput, workUnits} from '#/domain';

/** A work that no price list has yet, while it is typed. */
export interface TypedWork {
  name: string;
  /** Null until it is chosen: it can't be changed once the work is added. */
  unit: WorkUnit | null;
  /** In rubles. */
  price: string;
  qty: string;
  /** Put the work into the default price list too: as the user has chosen, if he has. */
  alsoDefault?: boolean;
}

export function typedWork(from: {name?: string; unit?: string; price?: Money} = {}): TypedWork {
  return {
    name: from.name ?? '',
    unit: workUnits().find(known => known === from.unit) ?? null,
    price: from.price ? kopecksToInput(from.price) : '',
    qty: '',
  };
}

/** Whether the next objects begin with it. */
export const isForNextObjects = (work: Pick<TypedWork, 'name' | 'unit' | 'alsoDefault'>): boolean =>
  work.alsoDefault ?? !isForOneCustomer(work);

/** Whether there is something in it that could be lost. */
export function isBegun({name, price, qty}: TypedWork): boolean {
  return [name, price, qty].some(text => text.trim() !== '');
}

/** Null for what was stored by nobody or holds nothing. */
export function storedWork(stored: Readonly<Record<string, unknown>>): TypedWork | null {
  const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
  const work = {
    name: textOf(stored.name),
    unit: ALL_WORK_UNITS.find(known => known === stored.unit) ?? null,
    price: textOf(stored.price),
    qty: textOf(stored.qty),
    ...(typeof stored.alsoDefault === 'boolean' && {alsoDefault: stored.alsoDefault}),
  };
  return isBegun(work) ? work : null;
}
