import type {Database} from '#/db/database';
import type {CalledAlso, WorkRef} from '#/domain';
import {EXTRA_UNITS_ON, namesOf, workUnits} from '#/domain';
import {roomsOfObject} from '#/ledger/bills/room-prices';
import {liveNorms} from '#/ledger/prices/norms';
import {listObjectPrice, listRestorableObjectWorks} from '#/ledger/prices/object-price-list';
import {workTypeRefs} from '#/ledger/prices/work-types';
import {alsoByJoinedNames} from '#/ledger/prices/works-by-name';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {ListedMaterial} from '#/ledger/stock/materials';
import type {PriceImportContext} from '#/server/formats/price-import';
import type {ReceiptContext} from '#/server/formats/receipts';
import type {VoiceOutputContext, VoicePricesContext} from '#/server/formats/voice';
import {voiceToday} from './voice-buys';

// What the server is told about the books, so that its answer can name their rows by id.

const calledAlso = (card: CalledAlso) => namesOf(card).join(', он же ');

const knownWork = ({id, unit, price, ...work}: WorkRef) => ({
  ...{id, unit, price},
  name: calledAlso(work),
});

const knownMaterial = ({id, unit, ...card}: ListedMaterial) => ({id, name: calledAlso(card), unit});

/** Names works by the lines of the object's price list, which is what an output is booked on. */
export function buildVoiceContext(
  db: Database,
  objectId: string,
  now = new Date(),
): VoiceOutputContext {
  const lines = listObjectPrice(db, objectId);
  const lineOfWork = new Map(lines.map(line => [line.work_type_id, line.object_work_id]));
  // «В четвёртой» is one more room on the bill, unless the model knows «Квартира 4».
  const rooms = roomsOfObject(db, objectId);
  return {
    works: lines.map(({object_work_id: id, ...line}) => knownWork({...line, id})),
    materials: nameableMaterials(db, objectId).map(card => ({
      ...knownMaterial(card),
      stock: card.stock_qty,
    })),
    norms: liveNorms(db).flatMap(({work_type_id, ...norm}) => {
      const work_id = lineOfWork.get(work_type_id);
      return work_id ? [{work_id, ...norm}] : [];
    }),
    ...(rooms.length > 0 && {rooms}),
    ...voiceToday(now),
  };
}

export function buildReceiptContext(db: Database, mode?: 'package'): ReceiptContext {
  const materials = nameableMaterials(db).map(knownMaterial);
  return {materials, ...(mode && {mode})};
}

/** The works that dictated prices are set against; the server learns of them by `toldPrices`. */
export interface KnownPrices {
  works: readonly WorkRef[];
}

export const toldPrices = ({works}: KnownPrices): VoicePricesContext => ({
  works: works.map(knownWork),
});

export function buildPricesContext(db: Database): KnownPrices {
  return {works: alsoByJoinedNames(db, workTypeRefs(db))};
}

/** The object's works at its prices, then those taken off it, then those it has never had. */
export function buildObjectPricesContext(db: Database, objectId: string): KnownPrices {
  const lines = [...listObjectPrice(db, objectId), ...listRestorableObjectWorks(db, objectId)];
  const own = lines.map(({work_type_id: id, name, other_names, unit, price}) => {
    return {id, name, other_names, unit, price};
  });
  const listed = new Set(own.map(work => work.id));
  return {works: [...own, ...buildPricesContext(db).works.filter(work => !listed.has(work.id))]};
}

export function buildPriceImportContext(db: Database): PriceImportContext {
  return {
    ...toldPrices(buildPricesContext(db)),
    ...buildReceiptContext(db),
    ...(EXTRA_UNITS_ON ? {units: [...workUnits()]} : {}),
  };
}
