import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {materials} from '#/db/schema/ledger';
import {getJsonSetting, setIfChanged} from '#/db/settings';
import {namesakeKey} from '#/domain';
import {idSince} from '#/ledger/successors';
import type {PurchaseLine} from './purchases';

const SETTING = 'printed_names';

type Booked = Readonly<Partial<Record<string, string>>>;

const bookedAs = (db: Database) => (getJsonSetting(db, SETTING) ?? {}) as Booked;

/** A shop may sell by the pack what it sold by the piece. */
const keyOf = (name: string) => namesakeKey({name, unit: ''});

/** Finds the card on which the user has last booked what a shop calls so. */
export function cardsByPrint(db: Database): (name: string) => string | null {
  const booked = bookedAs(db);
  return name => {
    const chosen = booked[keyOf(name)];
    const card = chosen && idSince(db, chosen);
    return card && hasLive(db, materials, eq(materials.id, card)) ? card : null;
  };
}

export function notePrinted(db: Database, lines: readonly PurchaseLine[], deps: ServiceDeps): void {
  const names = lines.flatMap(({written_name, material_id}) =>
    written_name && material_id ? [[keyOf(written_name), material_id] as const] : [],
  );
  const booked = {...bookedAs(db), ...Object.fromEntries(names)};
  if (names.length > 0) setIfChanged(db, SETTING, JSON.stringify(booked), deps);
}
