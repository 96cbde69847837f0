/*
 * Checks what the team schemas make of server replies and outgoing commands. A table pairs each
 * schema with a valid sample, and a helper parses that sample with some fields changed. One run of
 * cases states what is read from the change, the next what is refused. Quantities and requests
 * that need a newer app are tested apart.
 */
import {expect, test} from 'vitest';
import type {z} from 'zod';
import * as said from '../../../../tests/server/team-replies';
import {CabinetCommand} from './cabinet';
import {MemberReport, OwnerReport, Settlement} from './crew-reports';
import {MaterialTermsView, Member, Rate, SharedObjectView, SharedSpaces} from './crews';
import {GivenRow} from './handovers';
import {MemberPayout, OwnerPayout} from './payouts';
import {isUnsupportedRequest, MemberCommand, MemberRequest, OwnerRequest} from './requests';
import {TeamQty} from './values';

const id = said.uuid(1);
/**
 * The numbers agree: 2.5 at 10,000 kopecks makes 25,000.
 */
const workLine = {
  ref: id,
  work_type_id: id,
  name: 'Штроба',
  unit: 'м',
  qty: 2.5,
  brigade_price: 10_000,
  brigade_amount: 25_000,
};
const itemLine = {ref: null, name: 'Клей', unit: 'шт', qty: 1, price: 100, amount: 100};
const material = {name: 'Ниша', unit: 'шт', qty: 1};
const proposal = {id, ...material};
/**
 * The number serves as id and price, and as the work too unless another is given: priceLine(4, 9)
 * and priceLine(3, 9) are two lines for one work.
 */
const priceLine = (n: number, work = n) => ({
  ...{id: said.uuid(n), work_type_id: said.uuid(work), name: 'Штроба', unit: 'м', price: n},
});
const reportLine = {request_id: id, kind: 'work', status: '', date: null, counted: true, total: 1};
/**
 * A crew that was paid 2 for 1 accepted, so the debt is negative.
 */
const crewRow = {member_id: id, brigade: null, potential: 0, accepted: 1, payouts: 2, debt: -1};
const objectRow = {...crewRow, object_id: id, object_name: null, more: 1};

/**
 * `satisfies` checks the pairs yet keeps the literal keys, from which Name is made.
 */
const SCHEMAS = {
  member: [Member, said.member],
  rate: [Rate, said.rate],
  terms: [MaterialTermsView, said.terms],
  spaces: [SharedSpaces, {account_id: 1, spaces: []}],
  view: [SharedObjectView, {id, name: 'Дом', works: [], materials: []}],
  ownerRequest: [OwnerRequest, said.ownerRequest],
  memberRequest: [MemberRequest, said.memberRequest],
  command: [MemberCommand, said.memberCommand],
  memberReport: [MemberReport, said.memberReport],
  ownerReport: [OwnerReport, said.ownerReport],
  settlement: [Settlement, {rows: [], members: []}],
  ownerPayout: [OwnerPayout, said.ownerPayout],
  memberPayout: [MemberPayout, said.memberPayout],
  given: [GivenRow, said.givenRow],
  cabinetCommand: [CabinetCommand, {id, kind: 'cash', payload: null}],
} satisfies Record<string, [z.ZodType, object]>;
type Name = keyof typeof SCHEMAS;

/** The sample with these fields changed; an undefined one is absent. */
function checked(name: Name, changed: object) {
  const [schema, sample] = SCHEMAS[name];
  // The trip through JSON removes keys set to undefined, at any depth, just as a real reply would
  // lack them.
  return (schema as z.ZodType).safeParse(JSON.parse(JSON.stringify({...sample, ...changed})));
}

// The third value is what the change should be read as; without it, the change must come through
// as sent. Thus "rent" becomes "unknown" with its raw kind kept, and that result, read again,
// stays the same.
test.each<[Name, object, object?]>([
  ['member', {pending: undefined, more: 1}, {pending: 0}],
  ['rate', {objects: undefined}, {objects: []}],
  ['terms', {mode: 'foo', modes: undefined}, {mode: 'compensate', modes: ['compensate', 'member']}],
  ['terms', {modes: ['given_only', 'x', 'member']}, {modes: ['given_only', 'member']}],
  // The owner's devices keep the same one of two lines for one work.
  [
    'view',
    {works: [priceLine(4, 9), priceLine(3, 9), priceLine(5)]},
    {works: [priceLine(3, 9), priceLine(5)]},
  ],
  ['view', {works: [priceLine(3, 9), priceLine(4, 9)]}, {works: [priceLine(3, 9)]}],
  ['ownerRequest', {files: undefined, customer: undefined}, {files: [], customer: false}],
  ['ownerRequest', {lines: [{...workLine, qty: '2.5'}, itemLine]}, {lines: [workLine, itemLine]}],
  [
    'ownerRequest',
    {kind: 'rent', lines: [{hours: 2}], materials: [7]},
    {kind: 'unknown', raw_kind: 'rent', lines: [], materials: []},
  ],
  ['ownerRequest', {kind: 'unknown', raw_kind: 'rent'}],
  [
    'ownerRequest',
    {proposals: ['pending', 'rejected'].map(status => ({...proposal, status}))},
    {proposals: ['open', 'rejected'].map(status => ({...proposal, status}))},
  ],
  ['memberRequest', {kind: 'rent', lines: undefined}, {kind: null, lines: []}],
  ['memberRequest', {lines: [{qty: {hours: 2}}, {}]}],
  ['memberReport', {unpriced: undefined, more: 1}, {unpriced: 0, more: 1}],
  ['ownerReport', {more: 1, lines: [{...reportLine, material_terms: '', lines: [{qty: '2,5'}]}]}],
  [
    'settlement',
    {rows: [objectRow], members: [objectRow]},
    {rows: [objectRow], members: [crewRow]},
  ],
  ['memberPayout', {note: undefined}, {note: ''}],
  ['given', {balance: '-3', received: '0.000'}, {balance: -3, received: 0}],
])('%s reads %j', (...[name, sent, read = sent]) => {
  // A failed parse has no data and so fails here. An extra field missing from the expected value
  // must have been dropped, as `more` is for a member.
  expect(checked(name, sent).data).toEqual({...SCHEMAS[name][1], ...read});
});

// Each case spoils one thing in a valid sample. A rate can't be "inherit", though an entry of its
// history can, and a cabinet command's kind of 41 characters is one over the limit.
test.each<[Name, object]>([
  ['member', {color: 10}],
  ['member', {color: 2.5}],
  ['member', {revoked_at: undefined}],
  ['rate', {mode: 'inherit'}],
  ['spaces', {account_id: 0}],
  ['ownerRequest', {kind: undefined}],
  ['ownerRequest', {lines: [{...workLine, qty: '0'}]}],
  ['command', {items: Array(31).fill({qty: 1})}],
  ['command', {files: Array(11).fill(id)}],
  ['command', {proposals: Array(11).fill(proposal)}],
  ['command', {proposals: [{...proposal, name: '  '}]}],
  ['command', {note: 'я'.repeat(501)}],
  ['command', {items: [{qty: 0}]}],
  ['command', {items: [{qty: '1'}]}],
  ['command', {items: [{qty: 1_000_000.5}]}],
  ['command', {items: [{qty: 1, price: 100_000_001}]}],
  ['command', {more: 1}],
  ['command', {items: [{qty: 1, more: 1}]}],
  ['command', {materials: [{...material, more: 1}]}],
  ['command', {proposals: [{...proposal, more: 1}]}],
  ['memberReport', {accepted_at: undefined}],
  ['ownerPayout', {amount: 0}],
  ['ownerPayout', {rev: 0}],
  ['ownerPayout', {pay_date: '2025-3-01'}],
  ['ownerPayout', {created_via: 'bot'}],
  ['cabinetCommand', {kind: 'k'.repeat(41)}],
])('%s refuses %j', (name, changed) => {
  // The untouched sample must pass first; otherwise a sample that no longer fits would make every
  // refusal look right.
  expect([checked(name, {}).success, checked(name, changed).success]).toEqual([true, false]);
});

test('a quantity is a number above zero, or its text with a point', () => {
  expect([2.5, ' 2.5 ', '1E+2'].map(qty => TeamQty.parse(qty))).toEqual([2.5, 2.5, 100]);
  // Several of these would slip through a bare Number(): '0x10' gives 16, true gives 1, [1] gives
  // 1, and '1e999' gives Infinity, which is above zero.
  const refused = [0, -1, '0', '', ' ', '2,5', '0x10', '1e999', 'много', true, null, [1]];
  // Filtering for the accepted ones makes a failure show which values got through.
  expect(refused.filter(qty => TeamQty.safeParse(qty).success)).toEqual([]);
});

// "outputs" is a table that the app knows and "rents" is not. A null or untouched entity must not
// count as unsupported.
test.each([
  [{kind: 'rent'}, true],
  [{record_entity: 'rents'}, true],
  [{record_entity: 'outputs'}, false],
  [{record_entity: null}, false],
  [{}, false],
])('a request with %j needs a newer app: %s', (changed, unsupported) => {
  // The check takes a parsed request, in which an unfamiliar kind has already been turned into
  // "unknown".
  const request = OwnerRequest.parse({...said.ownerRequest, ...changed});
  expect(isUnsupportedRequest(request)).toBe(unsupported);
});
