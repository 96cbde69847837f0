/*
 * Checks what becomes of the owner's record of some work when he accepts a crew's record of the
 * same work in its place. enteredByOwner enters his record and gives an accept that notes his
 * decision and then runs the acceptance against a stub of the server. withSockets adds a second
 * work with a material norm, and withBoth puts that work into his record as well. The tests
 * compare records, write-offs, stock and sums, and several undo the acceptance to see his record
 * return.
 */
import {expect, it} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {asSaved, getOutputForEdit, liveWriteoffs, updateOutput} from '#/ledger/output/output-edits';
import type {OutputInput} from '#/ledger/output/outputs';
import {createOutput, listOutputs, qtyByMaterial} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {ensureObjectWork} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {listTrash} from '#/ledger/trash/trash';
import type {OwnerRequest, RequestWorkLine} from '#/server/formats/team/requests';
import {acceptRequest, applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {dropFromJournal} from '#/team/owner/apply/journal';
import {openOwnerBooks, SPACE, storeFeed} from '../../../../tests/team/owner-books';
import {acceptanceDoubts} from './acceptance-doubts';
import type {Decision} from './noted-decisions';
import {noteDecision} from './noted-decisions';
import {recoverJournal} from './recovery';
import {reverseLocal} from './reversal';

/** The owner has entered ten metres of chasing in the hall himself, with all the cable that lay there. */
function enteredByOwner(changes: Partial<OutputInput> = {}) {
  const books = openOwnerBooks();
  const {db, deps, house, cable, work} = books;
  // Taken from the crew's own line, so that both records are about the same work of the object;
  // volumes are compared by this id.
  const object_work_id = work().lines[0]!.ref!;
  const day = {object_id: house, work_date: '2026-03-09', note: 'Зал', photo_uris: ['own.jpg']};
  const items = [{object_work_id, qty: 10, price: 95_00}];
  const writeoffs = [{material_id: cable, qty: 100}];
  const own = createOutput(db, {...day, items, writeoffs, ...changes}, deps);
  const asked = (request: OwnerRequest) =>
    acceptanceDoubts(db)(request).flatMap(doubt => (doubt.kind === 'own' ? doubt : []));
  const replaceable = (request: OwnerRequest) => asked(request).flatMap(doubt => doubt.own);
  const accept = async (request: OwnerRequest, decision: Decision, isAnswered = true) => {
    const approved = {...request, status: 'approved'} as const;
    const api = {
      approve: () =>
        isAnswered ? Promise.resolve(approved) : Promise.reject(new Error('offline')),
      applied: () => Promise.resolve(request),
      toApply: () => Promise.resolve([approved]),
    };
    // Must come before the acceptance, which reads the decision while it enters the crew's record.
    // If approve fails, the note stays, and applyApprovedRequests works from it later.
    noteDecision(db, request.id, decision, deps);
    const accepted = acceptRequest(db, api, SPACE, request, books.context);
    if (isAnswered) return accepted;
    await expect(accepted).rejects.toThrow('offline');
    return applyApprovedRequests(db, api, SPACE, books.context);
  };
  return {...books, own, asked, replaceable, accept};
}

const pending = {status: 'pending'} as const;

// If the crew names no material, his 100 m pass to its record. If it names 80 m of the same cable,
// that number replaces his and is not added to it, so 100 − 80 = 20 m lie in the house again.
it.each([
  ['with what only his record has', [], 100],
  ['with what the crew has written off of the same', [{name: 'Кабель', unit: 'м', qty: 80}], 80],
])('takes the crew’s record in the place of the owner’s own, %s', async (_, materials, used) => {
  const books = enteredByOwner();
  const {db, deps, work, own, replaceable, accept, at, cable, house, figures} = books;
  const request = work({...pending, materials});
  expect(replaceable(request)).toEqual([own]);
  await accept(request, {replaced: [own]});
  const [output, ...others] = listOutputs(db);
  // The room from his note is joined to the crew's note, and his price is kept: 10 × 95_00 =
  // 950_00.
  expect([output, others]).toMatchObject([{note: 'Бригада «Электрики»: Зал', total: 950_00}, []]);
  expect(getOutputForEdit(db, output!.id)!.photos).toEqual(['own.jpg']);
  expect(liveWriteoffs(db, output!.id)).toMatchObject([{material_id: cable, qty: used}]);
  expect(at(cable, house)).toEqual([100 - used, 0]);
  expect(figures()).toEqual({earned: 950_00, material: used * 50_00, labor: 540_00});
  expect(listTrash(db, deps)).toMatchObject([{label: 'Выработка', amount: 950_00}]);
});

it.each([
  ['asks about both once more', {}, 1],
  ['doesn’t where he has said that the crew’s is more', {again: 900_00}, 0],
])('where both stand, the data check %s', async (_, decision, found) => {
  const {db, deps, own, work, accept} = enteredByOwner();
  const {output, items} = getOutputForEdit(db, own)!;
  // At this price his record comes to 10 × 90_00 = 900_00, the sum that the second case gives in
  // again.
  const line = {object_work_id: items[0]!.object_work_id, qty: 10, price: 90_00};
  updateOutput(db, own, {...output, items: [line], writeoffs: []}, deps);
  await accept(work(pending), decision);
  const repeated = auditFindings(db).filter(({kind}) => kind === 'repeated_entry');
  expect(repeated).toHaveLength(found);
});

it('does so where the server’s answer got lost, and a later pass enters the crew’s record', async () => {
  const {db, work, own, accept, figures} = enteredByOwner();
  await accept(work(pending), {replaced: [own]}, false);
  expect(listOutputs(db)).toHaveLength(1);
  expect(figures().earned).toBe(950_00);
});

it('does so, too, where another device was quicker to enter the crew’s record', async () => {
  const {db, deps, work, own, apply, figures} = enteredByOwner();
  const request = work(pending);
  // Its records come by sync, and the journal doesn't.
  const applied_record_ids = await apply({...request, status: 'approved'});
  dropFromJournal(db, request.id);
  noteDecision(db, request.id, {replaced: [own]}, deps);
  await storeFeed(db, [{...request, status: 'applied', applied_record_ids}]);
  // The second pass must find nothing more to do: his record is replaced once, and the crew's
  // stays the only one.
  for (const _ of ['pass', 'next pass']) await recoverJournal(db, deps);
  expect(listOutputs(db)).toHaveLength(1);
  expect(figures().earned).toBe(950_00);
  await reverseLocal(db, request.id, 0, deps);
  expect(listOutputs(db)).toMatchObject([{note: 'Зал', total: 950_00}]);
});

it('brings his own record back once the acceptance is undone', async () => {
  const {db, deps, work, own, accept, at, cable, house, figures} = enteredByOwner();
  const before = figures();
  const request = work({...pending, materials: [{name: 'Кабель', unit: 'м', qty: 80}]});
  await accept(request, {replaced: [own]});
  await reverseLocal(db, request.id, 0, deps);
  expect(listOutputs(db)).toMatchObject([{note: 'Зал', total: 950_00}]);
  // No cable lies in the house, as before the acceptance, because his restored record has written
  // off all 100 m again.
  expect([figures(), at(cable, house)]).toEqual([before, [0, 0]]);
  expect(listTrash(db, deps)).toEqual([]);
});

it('leaves the owner’s record where the crew’s can’t be entered', async () => {
  const {db, work, own, accept} = enteredByOwner();
  const materials = [{name: 'Кабель', unit: 'м', qty: 900}];
  const request = work({...pending, material_terms: 'compensate', materials});
  // His record is taken out before the crew's is entered, so this failure must roll that back,
  // too; he keeps it under its old id.
  await expect(accept(request, {replaced: [own]})).rejects.toThrow('Не хватает «Кабель»');
  expect(listOutputs(db)).toMatchObject([{id: own}]);
});

/** Each socket takes two metres of pipe. */
function withSockets() {
  const books = enteredByOwner();
  const {db, deps, house, work, material, buy} = books;
  const type = createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 400_00}, deps);
  const pipe = material({name: 'Труба'});
  buy(pipe, 20, 10_00, house);
  upsertNorm(db, {work_type_id: type, material_id: pipe, qty_per_unit: 2}, deps);
  const object_work_id = ensureObjectWork(db, house, type, 400_00, deps);
  const [chasing] = work().lines as RequestWorkLine[];
  const named = {ref: object_work_id, work_type_id: type, name: 'Розетка', unit: 'шт'};
  // A copy of the chasing line with another work put in, so the volume stays at ten. At 2 m of
  // pipe each, the sockets need just the 20 m bought above.
  return {...books, pipe, chasing: chasing!, sockets: {...chasing!, ...named}};
}

/** The owner's record has ten sockets, too. */
function withBoth() {
  const books = withSockets();
  const {db, deps, own, pipe, sockets} = books;
  const saved = asSaved(getOutputForEdit(db, own)!);
  // No price is given here; the sockets count at 400_00 each, which makes 4000_00 + 950_00 =
  // 4950_00 for the whole record.
  const items = [...saved.items, {object_work_id: sockets.ref, qty: 10}];
  const writeoffs = [...saved.writeoffs, {material_id: pipe, qty: 20}];
  // The update returns the id of the record that stands now, so tests on this fixture name both
  // and not own.
  return {...books, both: updateOutput(db, own, {...saved, items, writeoffs}, deps)};
}

it('writes off with it what lies there for work that the owner hadn’t entered', async () => {
  const {db, deps, work, own, chasing, sockets, pipe, cable, asked, accept, material, buy} =
    withSockets();
  // He was asked about that as he entered the chasing.
  const gypsum = material({name: 'Алебастр', unit: 'кг'});
  buy(gypsum, 20, 24_00, null);
  const {work_type_id} = chasing;
  upsertNorm(db, {work_type_id, material_id: gypsum, qty_per_unit: 0.1}, deps);
  const request = work({...pending, lines: [chasing, sockets]});
  // By its norm the chasing would take 10 × 0.1 = 1 kg of gypsum, but only the pipe for the
  // sockets may turn up here.
  const [doubt, ...others] = asked(request)[0]!.besides;
  expect([doubt, others]).toMatchObject([{material: [{material_id: pipe, qty: 20}]}, []]);
  await accept(request, {replaced: [own], lying: doubt!.material});
  const [output] = listOutputs(db);
  const used = qtyByMaterial(liveWriteoffs(db, output!.id));
  expect([cable, pipe].map(id => used.get(id))).toEqual([100, 20]);
});

it('asks about nothing that he has entered already', () => {
  const {db, deps, work, own, asked, chasing, sockets, pipe} = withSockets();
  const saved = asSaved(getOutputForEdit(db, own)!);
  // Less than the 20 m that ten sockets need by the norm. Pipe that he has written off himself is
  // still not asked about again.
  const writeoffs = [...saved.writeoffs, {material_id: pipe, qty: 15}];
  const corrected = updateOutput(db, own, {...saved, writeoffs}, deps);
  const request = work({...pending, lines: [chasing, sockets]});
  expect(asked(request)).toMatchObject([{own: [corrected], besides: []}]);
});

it('leaves in the owner’s record what the crew hasn’t sent', async () => {
  const {db, deps, work, both, pipe, cable, replaceable, accept, figures} = withBoth();
  const before = figures();
  const request = work(pending);
  expect(replaceable(request)).toEqual([both]);
  // The chasing leaves his record and the sockets stay. The pipe stays with them because their
  // norm names it, while the cable goes over to the crew's record; the photo remains with what is
  // left of his.
  await accept(request, {replaced: [both]});
  const records = listOutputs(db).map(({id, note, total}) => {
    const used = liveWriteoffs(db, id).map(({material_id, qty}) => [material_id, qty]);
    return [note, total, used, getOutputForEdit(db, id)!.photos.length];
  });
  expect(records).toHaveLength(2);
  expect(records).toContainEqual(['Зал', 4000_00, [[pipe, 20]], 1]);
  expect(records).toContainEqual(['Бригада «Электрики»: Зал', 950_00, [[cable, 100]], 0]);
  expect(figures()).toEqual({...before, labor: 540_00});
  await reverseLocal(db, request.id, 0, deps);
  expect(listOutputs(db)).toMatchObject([{note: 'Зал', total: 4950_00}]);
  expect(figures()).toEqual(before);
});

it('takes by the norm what the volume of the crew needs', async () => {
  const {db, work, both, pipe, cable, accept, chasing, sockets} = withBoth();
  // Twelve sockets against his ten: the pipe grows from 20 m to 12 × 2 = 24 m, while the cable of
  // the unchanged chasing stays at 100 m.
  const request = work({...pending, lines: [chasing, {...sockets, qty: 12}]});
  await accept(request, {replaced: [both]});
  const used = qtyByMaterial(listOutputs(db).flatMap(({id}) => liveWriteoffs(db, id)));
  expect([cable, pipe].map(id => used.get(id))).toEqual([100, 24]);
});

it.each([
  ['the last first', [1, 0], ['Зал 4950']],
  ['the first first', [0, 1], ['Зал 4000', 'Зал 950']],
])('takes two records in the place of one, and undoes %s', async (_, order, left) => {
  const {db, deps, work, both, pipe, cable, accept, chasing, sockets, figures} = withBoth();
  const before = figures();
  const requests = [chasing, sockets].map(line => work({...pending, lines: [line]}));
  const later = () => deps.at(new Date(Date.parse(deps.now()) + 3_600_000).toISOString());
  for (const request of requests) {
    later();
    // Both decisions name the same id, though the first acceptance has already cut that record
    // down. The second has to find what stands in its place by then.
    await accept(request, {replaced: [both]});
  }
  const records = listOutputs(db).map(({id}) => [...qtyByMaterial(liveWriteoffs(db, id))]);
  expect(records).toHaveLength(2);
  expect(records).toEqual(expect.arrayContaining([[[pipe, 20]], [[cable, 100]]]));
  // Undone last first, the sockets come back from the trash and the chasing is added to them: one
  // record of 4950. The other way round, the crew's sockets still stand in for the rest, so the
  // chasing gets a record of its own and two remain.
  for (const at of order) {
    later();
    await reverseLocal(db, requests[at]!.id, 0, deps);
  }
  const own = listOutputs(db).map(({note, total}) => `${note} ${total / 100}`);
  expect(own.sort()).toEqual(left);
  expect(figures()).toEqual(before);
});

it('replaces no record that has more of the work than the crew’s, nor one of a crew', async () => {
  const {work, both, replaceable, chasing, sockets} = withBoth();
  const sent = (qty: number) => work({...pending, lines: [chasing, {...sockets, qty}]});
  // Nine sockets against his ten still pass for the same work; with five, his record holds too
  // much that the crew hasn't sent.
  expect([9, 5].map(qty => replaceable(sent(qty)))).toEqual([[both], []]);

  const {work: ofCrew, apply, replaceable: again} = enteredByOwner({note: 'Кухня'});
  await apply(ofCrew({note: 'Зал'}));
  // What stands for the hall is the crew's record by now, and his own is for the kitchen, so there
  // is nothing to replace.
  expect(again(ofCrew({...pending, note: 'Зал'}))).toEqual([]);
});
