import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {materials, purchaseItems} from '#/db/schema/ledger';
import {countsAs, namesakeKey} from '#/domain';
import {meantByCrew, noteMeaning} from '#/ledger/crews/material-names';
import type {RecordRef} from '#/ledger/crews/origins';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import type {OwnerRequest} from '#/server/formats/team/requests';
import type {MaterialChoices} from './material-choice';
import {materialLines} from './request-terms';

/** The lines that name a material of the crew's own, by the keys of the owner's choices. */
const namedLines = (request: OwnerRequest) =>
  materialLines(request).flatMap(({ref, key, name, unit}) =>
    !ref && name && unit ? {key, name, unit} : [],
  );

/** The card that the owner has chosen for a line. */
export function chosenCard(choices: MaterialChoices, key: number): string | null {
  const choice = choices[key];
  return choice && 'existing' in choice ? choice.existing : null;
}

/** What the owner has chosen for the same names of this crew before. */
export function knownChoices(
  db: Database,
  request: OwnerRequest,
): Readonly<Record<number, {existing: string}>> {
  const meant = meantByCrew(db, request.member_id);
  const cards = cardsByName(db);
  // Sacks are bought at a price for each: where the chosen card counts kilos by now, they get one of their own.
  const isMeant = (card: string, unit: string) =>
    request.kind !== 'purchase' || countsAs(unit, getMaterialOrThrow(db, card).unit);
  return Object.fromEntries(
    namedLines(request).flatMap(line => {
      const card = meant(line);
      const existing = card && isMeant(card, line.unit) ? card : null;
      // A card that bears the very name by now needs no word of his.
      return existing && cards.named(line).length !== 1 ? [[line.key, {existing}]] : [];
    }),
  );
}

/** Keeps what he has chosen now for the next request. */
export function noteChoices(
  db: Database,
  request: OwnerRequest,
  choices: MaterialChoices,
  deps: ServiceDeps,
): void {
  for (const line of namedLines(request)) {
    noteMeaning(db, request.member_id, line, chosenCard(choices, line.key), deps);
  }
}

/** Keeps what he has chosen on another device: the purchase that it has entered tells the card of each line. */
export function learnChoices(
  db: Database,
  request: OwnerRequest,
  records: readonly RecordRef[],
  deps: ServiceDeps,
): void {
  if (request.kind !== 'purchase') return;
  const bought = records.filter(({entity}) => entity === 'purchase_items');
  for (const line of namedLines(request)) {
    const made = bought[line.key];
    const item = made && findRow(db, purchaseItems, made.id);
    const card = item && findRow(db, materials, item.material_id);
    if (!card || namesakeKey(card) === namesakeKey(line)) continue;
    noteMeaning(db, request.member_id, line, card.id, deps);
  }
}
