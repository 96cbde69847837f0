import type {Database} from '#/db/database';
import type {CalledAlso} from '#/domain';
import {EXTRA_UNITS_ON, namesOf, workUnits} from '#/domain';
import {roomsOfObject} from '#/ledger/bills/room-prices';
import {liveNorms} from '#/ledger/prices/norms';
import {listObjectPrice, listRestorableObjectWorks} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {ListedMaterial} from '#/ledger/stock/materials';
import type {PriceImportContext} from '#/server/formats/price-import';
import type {ReceiptContext} from '#/server/formats/receipts';
import type {VoiceOutputContext, VoicePricesContext} from '#/server/formats/voice';
import {voiceToday} from './voice-buys';

// What the server is told about the books, so that its answer can name their rows by id.

const calledAlso = (card: CalledAlso) => namesOf(card).join(', он же ');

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
    works: lines.map(({object_work_id: id, unit, price, ...work}) => {
      return {id, name: calledAlso(work), unit, price};
    }),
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

export function buildPricesContext(db: Database): VoicePricesContext {
  return {
    works: listWorkTypes(db).map(({id, name, unit, default_price: price}) => ({
      id,
      name,
      unit,
      price,
    })),
  };
}

/** The object's works at its prices, then those taken off it, then those it has never had. */
export function buildObjectPricesContext(db: Database, objectId: string): VoicePricesContext {
  const lines = [...listObjectPrice(db, objectId), ...listRestorableObjectWorks(db, objectId)];
  const own = lines.map(({work_type_id: id, name, unit, price}) => ({id, name, unit, price}));
  const listed = new Set(own.map(work => work.id));
  return {works: [...own, ...buildPricesContext(db).works.filter(work => !listed.has(work.id))]};
}

export function buildPriceImportContext(db: Database): PriceImportContext {
  return {
    ...buildPricesContext(db),
    ...buildReceiptContext(db),
    ...(EXTRA_UNITS_ON ? {units: [...workUnits()]} : {}),
  };
}
