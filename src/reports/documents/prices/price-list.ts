import type {Database} from '#/db/database';
import {getSetting} from '#/db/settings';
import type {Money} from '#/domain';
import {formatDate, inLine} from '#/domain';
import {workTypeRefs} from '#/ledger/prices/work-types';
import {cleanedName} from '#/reports/documents/file-names';

/** A price list as a customer gets it. */
export interface PriceListDoc {
  title: string;
  performer: {name: string; phone?: string | null};
  /** A calendar date. */
  date: string;
  rows: readonly {name: string; unit: string; price: Money}[];
}

/** The user's own prices for customers. */
export function defaultPriceList(db: Database, date: string): PriceListDoc {
  return {
    title: 'Прайс на работы',
    performer: {
      name: getSetting(db, 'profile_name') ?? '',
      phone: getSetting(db, 'profile_phone'),
    },
    date,
    rows: workTypeRefs(db),
  };
}

/** Whose prices they are, and since when. */
export function priceListNote({performer, date}: PriceListDoc): string {
  const parties = [performer.name, performer.phone].filter(Boolean).join(', ');
  return inLine(parties, `на ${formatDate(date)}`);
}

/** The name of the file without its ending. */
export function priceFileBase({performer, date}: PriceListDoc): string {
  const name = cleanedName(performer.name, 30);
  return ['Прайс', name, formatDate(date)].filter(Boolean).join('_');
}
