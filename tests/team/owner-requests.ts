/*
 * Sample lines and a request for tests of the owner's side.
 */
import type {RequestItemLine, RequestWorkLine} from '#/server/formats/team/requests';
import {OwnerRequest} from '#/server/formats/team/requests';
import {ownerRequest, uuid} from '../server/team-replies';

/**
 * The amounts agree with the quantity: 10 × 5400 = 54000 for the brigade and 10 × 9000 = 90000 for
 * the owner.
 */
export const WORK_LINE: RequestWorkLine = {
  ref: uuid(11),
  work_type_id: uuid(12),
  name: 'Штроба',
  unit: 'м',
  qty: 10,
  brigade_price: 5400,
  brigade_amount: 54000,
  owner_price: 9000,
  owner_amount: 90000,
};

export const ITEM_LINE: RequestItemLine = {
  ref: null,
  name: 'Гофра',
  unit: 'м',
  qty: 20,
  price: 1250,
  amount: 25000,
};

/** A waiting work without lines, as the owner's phone reads it, but for `fields`. */
export function requestWith(fields: Partial<OwnerRequest> = {}): OwnerRequest {
  // `fields` come last and win, and parsing makes a field that the format refuses throw here.
  return OwnerRequest.parse({...ownerRequest, ...fields});
}
