/*
 * Checks the doubt raised when a crew's work leaves out material that the owner's norm calls for,
 * and what his answer does to the stock. A doubt carries the material in question, which is
 * written off either directly by addLying or later by applyApprovedRequests, from a decision noted
 * beforehand. The order matters in both: addLying needs the records that applying returns, and a
 * decision must be noted before the request is applied. Stock is compared as pairs that start with
 * the quantity at a place, where null stands for no object.
 */
import {expect, it} from 'vitest';
import {doubtTexts} from '#/crews/money/desk-texts';
import {noteMeaning} from '#/ledger/crews/material-names';
import {createObject} from '#/ledger/objects/objects';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {upsertNorm} from '#/ledger/prices/norms';
import {createMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {MemberReportLine, OwnerReport} from '#/server/formats/team/crew-reports';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {openForTeam} from '#/sync/capture/opening';
import {acceptRequest, applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {MATERIAL_LINE} from '#/team/owner/apply/request-terms';
import type {OwnerBooks} from '../../../../tests/team/owner-books';
import {
  CREW,
  itemLine,
  notCalled,
  openOwnerBooks,
  SPACE,
  storeFeed,
} from '../../../../tests/team/owner-books';
import {acceptanceDoubts, leftOutThere} from './acceptance-doubts';
import {addLying} from './add-lying';
import {noteDecision, noteDecisions} from './noted-decisions';
import {reportDoubts, withLying} from './report-doubts';
import {finishUnaccept} from './unaccept';

/** By the owner's norm ten metres of chasing take 15 m of the cable, of which 100 m lie on the house. */
function withNorm() {
  const books = openOwnerBooks();
  const {db, deps, cable: material_id, work} = books;
  // This request is made only to learn the work type of its line; the norm must hang on the type
  // that later requests carry.
  const [line] = work().lines as {work_type_id: string}[];
  const {work_type_id} = line!;
  upsertNorm(db, {work_type_id, material_id, qty_per_unit: 1.5}, deps);
  // Leaves out other kinds of doubt, so an empty list means only that no lying material is asked
  // about.
  const asked = (request: OwnerRequest) =>
    acceptanceDoubts(db)(request).flatMap(doubt => (doubt.kind === 'lying' ? doubt : []));
  return {...books, asked};
}

const pending = {status: 'pending'} as const;

it('writes off with a crew’s work what lies on the object, and once only if it is accepted anew', async () => {
  const {db, deps, work, apply, asked, figures, at, cable, house} = withNorm();
  const request = work(pending);
  // Moves the clock on by an hour (3,600,000 ms), so that an acceptance and its undoing never
  // share a moment.
  const later = () => deps.at(new Date(Date.parse(deps.now()) + 3_600_000).toISOString());
  const undo = async (done: OwnerRequest) => {
    later();
    const undone = {...done, unaccept_phase: 'requested'} as OwnerRequest;
    // Confirmation and failure get the same reply here, so it is the stock check below that shows
    // whether the undo went through.
    const unacceptConfirm = () => Promise.resolve(done);
    const api = {unacceptConfirm, unacceptFailed: unacceptConfirm};
    await finishUnaccept(db, api, SPACE, undone, deps);
    // All 100 must be back: undoing takes away the material written off beside the work, not just
    // the work's own record.
    expect(at(cable, house)).toEqual([100, 0]);
    later();
  };
  const accept = async (next: OwnerRequest) => {
    const [doubt] = asked(next);
    expect(doubt!.text).toMatch(/«Кабель», 15\sм\. Он лежит на объекте или на складе/);
    const records = await apply({...next, status: 'approved'});
    addLying(db, next, records, doubt!.material, deps);
    // 15 m at 50_00 make 750_00, and 100 - 15 leaves 85. The same figures after the second
    // acceptance show that nothing was counted twice.
    expect([figures().material, at(cable, house)]).toEqual([750_00, [85, 0]]);
  };
  await accept(request);

  await undo(request);
  // The id stays the same, so apply_gen and unaccepted_at are what set this round apart from the
  // first.
  const again = {...request, apply_gen: 1, unaccepted_at: deps.now()};
  await accept(again);
});

it('writes off also what the evening’s receipt brings to the object', async () => {
  const {db, deps, work, apply, asked, at, cable, house, buy} = withNorm();
  // Dated the day before the work, because a single write-off by hand answers for days up to its
  // own and would silence the doubt if it were later.
  const before = {material_id: cable, object_id: house, for_date: '2026-03-08'};
  // Of 600 m within reach, 100 on the house and 500 elsewhere, this leaves 12.
  createManualWriteoff(db, {...before, qty: 588}, deps);
  const request = work(pending);
  const [doubt] = asked(request);
  expect(doubt!.text).toMatch(/15\sм, а там осталось 12\sм - остальное внесите чеком/);
  addLying(db, request, await apply({...request, status: 'approved'}), doubt!.material, deps);
  // Writing off 15 with 12 there left 3 missing. The receipt of 20 fills them first, and 17
  // remain.
  buy(cable, 20, 50_00, house);
  expect([at(cable, house), at(cable, null)]).toEqual([
    [0, 0],
    [17, 0],
  ]);
});

it.each([
  ['the server can’t be told of the acceptance', 'applied'],
  ['its answer got lost', 'approve'],
])('writes it off though %s, and doesn’t ask again', async (_, lost) => {
  const {db, deps, work, context, asked, at, cable, house, hand} = withNorm();
  hand(95, 'own', SPACE);
  const request = work(pending);
  const approved = {...request, status: 'approved'} as const;
  const api = {
    approve: () => Promise.resolve(approved),
    applied: () => Promise.resolve(approved),
    toApply: () => Promise.resolve([approved]),
  };
  // Exactly one call fails, while api stays whole for the second attempt.
  const offline = {...api, [lost]: () => Promise.reject(new Error('Нет сети'))};
  const {material} = asked(request)[0]!;
  // Noted before anything is sent: neither call below is given the material, so they can learn of
  // it only from here.
  noteDecision(db, request.id, {lying: material}, deps);
  await expect(acceptRequest(db, offline, SPACE, request, context)).rejects.toThrow('Нет сети');
  await applyApprovedRequests(db, api, SPACE, context);
  // The 15 m are taken once: 5 that the handover of 95 left on the house, and 10 of the 500
  // elsewhere. A repeat by the second attempt would leave less.
  expect([at(cable, house), at(cable, null)]).toEqual([
    [95, 0],
    [490, 0],
  ]);
  expect(asked(approved)).toEqual([]);
});

it.each([
  ['writes it off with all records of a report at once', true, 70],
  ['leaves it where the owner accepts them as they are', false, 100],
])('%s', async (_, isTaken, left) => {
  const {db, deps, work, context, at, cable, house} = withNorm();
  const requests = ['2026-03-08', '2026-03-09'].map(date => work({...pending, date}));
  await storeFeed(db, requests);
  // A report's line calls the id request_id and needs a total that is a number, hence the renaming
  // and the 0.
  const lines = requests.map(({id, total, ...request}): MemberReportLine => {
    return {...request, request_id: id, counted: true, total: total ?? 0};
  });
  const doubts = reportDoubts(db, lines);
  const [question] = doubtTexts({lines} as OwnerReport, doubts);
  // Two days of 15 m each are put as one question about 30 m.
  expect(question).toMatch(/записей 2, .* «Кабель», 30\sм\. .*«Принять и списать»/);

  // Noting the same lines again with an empty map must take this choice back; otherwise 70 would
  // be left where the owner expects 100.
  noteDecisions(db, lines, withLying(new Map(), doubts), deps);
  // The first attempt has failed.
  if (!isTaken) noteDecisions(db, lines, new Map(), deps);
  const approved = requests.map(request => ({...request, status: 'approved'}) as const);
  const api = {
    approve: notCalled,
    applied: () => Promise.resolve(approved[0]!),
    toApply: () => Promise.resolve(approved),
  };
  await applyApprovedRequests(db, api, SPACE, context);
  expect(at(cable, house)).toEqual([left, 0]);
});

it('knows the material that the owner has chosen for a name of the crew', () => {
  const {db, deps, work, cable, asked} = withNorm();
  const named = {name: 'ВВГ 3×2,5', unit: 'м'};
  const request = work({...pending, materials: [{...named, qty: 3}]});
  const choices = {[MATERIAL_LINE]: {existing: cable}};
  // The crew used 3 m under a name of its own. The choice passed in ties that name to the cable
  // for this call alone; noteMeaning then stores the tie, so the next call needs no choices.
  expect(acceptanceDoubts(db)(request, choices)).toEqual([]);
  noteMeaning(db, CREW, named, cable, deps);
  expect(asked(request)).toEqual([]);
});

it('asks about no other section of the cable that the crew has used', () => {
  const {db, deps, house, work, material, buy} = openOwnerBooks();
  // The second card is created but not kept in a variable: it gives the crew's name an exact match
  // of its own, and even so that counts as use of the thinner cable.
  const [thin] = ['ВВГ 3×1,5', 'ВВГ 3×2,5'].map(name => material({name: `Кабель ${name}`}));
  buy(thin!, 100, 65_00, house);
  const [line] = work().lines as {work_type_id: string}[];
  const {work_type_id} = line!;
  upsertNorm(db, {work_type_id, material_id: thin!, qty_per_unit: 1}, deps);
  const materials = [{name: 'Кабель ВВГ 3×2,5', unit: 'м', qty: 10}];
  expect(acceptanceDoubts(db)(work({...pending, materials}))).toEqual([]);
});

it('asks about another size that lies there unless the crew has used the norm’s own', () => {
  const {db, deps, house, work, material, buy} = openOwnerBooks();
  const [thin, thick] = ['Труба 20', 'Труба 25'].map(name => material({name}));
  // Only the thicker pipe is bought while the norm names the thinner, so the doubt can only be
  // about the replacement.
  buy(thick!, 100, 98_00, house);
  const [line] = work().lines as {work_type_id: string}[];
  const {work_type_id} = line!;
  upsertNorm(db, {work_type_id, material_id: thin!, qty_per_unit: 1.5}, deps);
  const asked = (materials: OwnerRequest['materials']) =>
    acceptanceDoubts(db)(work({...pending, materials})).map(({kind}) => kind);
  expect(asked([])).toContain('lying');
  // Use is looked up under the norm's name as well as that of the replacement, so this silences
  // the doubt.
  expect(asked([{name: 'Труба 20', unit: 'м', qty: 15}])).not.toContain('lying');
});

/**
 * Only 5 m, less than the 15 of the norm: the date of a write-off by hand decides, not its
 * quantity.
 */
const byHand = ({db, deps, house: object_id, cable: material_id}: OwnerBooks, for_date: string) =>
  createManualWriteoff(db, {material_id, object_id, qty: 5, for_date}, deps);

// The work is of 9 March. A write-off by hand on the 12th covers it and one on the 8th doesn't.
// Those of 27 February and 6 March lie seven days apart, so the later one is taken to cover seven
// more, up to the 13th.
it.each<
  [
    what: string,
    before: (books: OwnerBooks) => unknown,
    sent: Partial<OwnerRequest>,
    asked: number[],
  ]
>([
  ['all that the norm asks for', () => {}, {}, [15]],
  ['it before the books have what is accepted', () => {}, {status: 'approved'}, [15]],
  [
    'nothing that the crew has used',
    () => {},
    {materials: [{name: 'Кабель', unit: 'м', qty: 3}]},
    [],
  ],
  ['nothing of a crew that brings its own', () => {}, {material_terms: 'member'}, []],
  ['nothing where a crew has bought it', ({apply, purchase}) => apply(purchase()), {}, []],
  [
    'nothing that the crew has taken over into its own books',
    ({db, purchase}) => storeFeed(db, [purchase({status: 'applied', customer: true})]),
    {},
    [],
  ],
  ['nothing that was written off by hand since', books => byHand(books, '2026-03-12'), {}, []],
  ['it again after that', books => byHand(books, '2026-03-08'), {}, [15]],
  [
    'nothing that is written off by hand every week',
    books => ['2026-02-27', '2026-03-06'].map(day => byHand(books, day)),
    {},
    [],
  ],
  [
    'nothing that the crew writes off by hand',
    ({db, writeoff}) =>
      storeFeed(db, [writeoff({...pending, date: '2026-03-11', lines: [itemLine()]})]),
    {},
    [],
  ],
])('asks about %s', async (_, before, sent, expected) => {
  const books = withNorm();
  await before(books);
  const [doubt] = books.asked(books.work({...pending, ...sent}));
  // No doubt at all reads as an empty list, which is what the silent cases expect.
  expect(doubt?.material.map(({qty}) => qty) ?? []).toEqual(expected);
});

it.each([
  ['that it holds there', 100, /«Кабель», 15\sм\. Он выдан бригаде, .* Пусть она спишет его сама/],
  [
    'that lies there',
    0,
    /«Кабель», 15\sм\. Он лежит на объекте или на складе, .* Включите его в списании/,
  ],
])('names the material %s of work that a crew has reported elsewhere', async (_, held, text) => {
  const {db, deps, cable, house, work, apply, hand} = withNorm();
  const object_id = createObject(db, {name: 'Гараж'}, deps);
  openForTeam(db, object_id, deps);
  const lines = work().lines.map(line => ({...line, ref: deps.newId()}));
  const request = work({object_id, lines});
  await storeFeed(db, [request]);
  const [record] = await apply(request);
  // With 100 handed over the crew holds the cable and should write it off itself; with 0 it merely
  // lies there, and the owner is told to include it.
  hand(held);
  // The record belongs to the garage, but the question is about the house, so the stock there must
  // count.
  const place = {object_id: house, date: request.date};
  const {items} = getOutputForEdit(db, record!.id)!;
  expect(leftOutThere(db, record!.id, place, items, [])).toEqual([expect.stringMatching(text)]);
  const thin = createMaterial(db, {name: 'Кабель 3×1,5', unit: 'м', is_consumable: false}, deps);
  // Naming the cable itself or a similar card among the material taken is enough to end the
  // question.
  for (const material_id of [cable, thin]) {
    const taken = [{material_id, qty: 15}];
    expect(leftOutThere(db, record!.id, place, items, taken)).toEqual([]);
  }
});
