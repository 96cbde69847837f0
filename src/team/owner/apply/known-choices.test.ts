import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {listMaterials, updateMaterial} from '#/ledger/stock/materials';
import {forgetSuccessors} from '#/ledger/successors';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {handOnMeanings} from '#/ledger/crews/material-names';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {uuid} from '../../../../tests/server/team-replies';
import {itemLine, notCalled, openOwnerBooks, SPACE} from '../../../../tests/team/owner-books';
import {acceptRequest, applyApprovedRequests} from './acceptance';
import {packedLines} from '#/team/owner/inbox/packed-lines';
import {knownChoices, noteChoices} from './known-choices';
import {MATERIAL_LINE} from './request-terms';

const BOX = {name: 'Подрозетник 68 мм', unit: 'шт', qty: 5};

/** The owner calls "Подрозетник" what the crew calls "Подрозетник 68 мм". */
function openChoice() {
  const books = openOwnerBooks();
  const {db, deps, context, house, material, buy} = books;
  const box = material({name: 'Подрозетник', unit: 'шт'});
  buy(box, 100, 20_00, house);
  const waiting: OwnerRequest[] = [];
  const api = {
    approve: notCalled,
    // Hands out the live array, so a request that could not be applied is offered again on the
    // next `pass`.
    toApply: () => Promise.resolve(waiting),
    applied: (_: string, id: string) => {
      // Reporting a request takes it off the list, which keeps a later `pass` from meeting it
      // again.
      const [request] = waiting.splice(
        waiting.findIndex(one => one.id === id),
        1,
      );
      return Promise.resolve(request!);
    },
  };
  const wait = (request: OwnerRequest) => {
    waiting.push(request);
    return request;
  };
  /** As the screens do. */
  const accept = async (request: OwnerRequest, choices = knownChoices(db, request)) => {
    // The choices are noted before the acceptance, and with the default argument this notes again
    // what is already known. A line without a choice has its meaning cleared.
    noteChoices(db, request, choices, deps);
    await acceptRequest(db, api, SPACE, request, context, choices);
  };
  const pass = async () => (await applyApprovedRequests(db, api, SPACE, context)).applied;
  const left = () => books.at(box, house)[0];
  return {...books, box, wait, accept, pass, left};
}

// Each request uses 5 of the 100 pieces bought: 95 are left after the owner's own acceptance, 90
// after the waiting write-off and 85 after the last work.
test('what the owner has chosen for one record holds for all that use the name', async () => {
  const {work, writeoff, box, wait, accept, pass, left} = openChoice();
  const first = wait(work({materials: [BOX]}));
  wait(writeoff({lines: [itemLine({...BOX, name: 'подрозетник  68 мм'})]}));
  // No card bears the crew's name yet and nothing was chosen, so neither request can be applied
  // and both stay waiting.
  expect([await pass(), await pass()]).toEqual([0, 0]);
  await accept(first, {[MATERIAL_LINE]: {existing: box}});
  expect(left()).toBe(95);
  // The one that had failed for the same name, and one that comes later.
  expect(await pass()).toBe(1);
  wait(work({materials: [BOX]}));
  expect(await pass()).toBe(1);
  expect(left()).toBe(85);
});

test('it is the crew’s own word, goes with a merged card, and can be taken back', async () => {
  const {db, deps, work, box, material, accept, wait, member, other} = {
    ...openChoice(),
    member: uuid(901),
    other: uuid(902),
  };
  const request = wait(work({materials: [BOX]}));
  await accept(request, {[MATERIAL_LINE]: {existing: box}});
  // Asks about the same lines as if another crew had sent them, since meanings are kept by member.
  const chosen = (member_id: string) => knownChoices(db, {...request, member_id});
  expect(chosen(member)).toEqual({[MATERIAL_LINE]: {existing: box}});
  expect(chosen(other)).toEqual({});
  handOnMeanings(db, member, other, deps);
  expect(chosen(other)).toEqual(chosen(member));

  const kept = material({name: 'Коробка', unit: 'шт'});
  mergeMaterials(db, kept, box, deps);
  expect(chosen(member)).toEqual({[MATERIAL_LINE]: {existing: kept}});
  // A card that now bears the very name outranks the noted choice, which is only hidden: deleting
  // the namesake brings it back.
  const namesake = material({name: BOX.name, unit: BOX.unit});
  expect(chosen(member)).toEqual({});
  deleteMaterial(db, namesake, deps);
  expect(chosen(member)).toEqual({[MATERIAL_LINE]: {existing: kept}});
  // Empty choices pass null for the line, and that takes the noted meaning back.
  noteChoices(db, request, {}, deps);
  expect(chosen(member)).toEqual({});
});

// No choice is ever made here; the merges alone must teach the name. Every purchase adds 15, so
// the surviving card shows 30 after the second and 45 after the third.
test('joining the card that a crew’s purchase has made with the owner’s tells what its name means', async () => {
  const {db, deps, house, purchase, material, accept, wait, at, card} = openChoice();
  const pipe = material({name: 'Гофротруба ПВХ 20 мм'});
  const buy = () =>
    accept(wait(purchase({lines: [itemLine({name: 'гофра', unit: 'м', qty: 15})]})));
  await buy();
  const made = listMaterials(db).find(({name}) => name === 'гофра')!.id;
  mergeMaterials(db, pipe, made, deps);
  deps.at('2026-03-12T10:00:00.000Z');
  // The app is started anew, and a later merge covers what the card remembers of this one.
  mergeMaterials(db, pipe, material({name: 'Гофра ПВХ'}), deps);
  forgetSuccessors();
  await buy();
  expect(listMaterials(db).map(({name}) => name)).not.toContain('гофра');
  expect(at(pipe, house)[0]).toBe(30);

  const best = material({name: 'Гофротруба'});
  // The name must now be followed through two merges, from the purchase's card to `pipe` and on to
  // `best`.
  mergeMaterials(db, best, pipe, deps);
  forgetSuccessors();
  await buy();
  expect(card(best)[0]).toBe(45);
});

// The card's name gives 30 kg to a sack, so 2 sacks of work take 60 once the card counts kilos.
// Stock is then 10 + 290 = 300, and two requests leave 180.
test('sacks for which he has chosen a card are counted in its kilos, once it has them', async () => {
  const {db, deps, house, material, buy, purchase, work, accept, wait, pass, at} = openChoice();
  const card = {name: 'Штукатурка Ротбанд 30 кг', unit: 'мешок', is_consumable: false};
  const plaster = material(card);
  buy(plaster, 10, 500_00, house);
  const sacks = {name: 'Ротбанд', unit: 'мешок', qty: 2};
  const use = () => wait(work({materials: [sacks]}));
  const choices = {[MATERIAL_LINE]: {existing: plaster}};
  // `use()` also puts its request on the waiting list, as does the call inside `packedLines`
  // below, which is why the next `pass` applies two.
  noteChoices(db, use(), choices, deps);
  updateMaterial(db, plaster, {...card, unit: 'кг'}, deps);
  buy(plaster, 290, 20_00, house);
  expect(packedLines(db, {...use(), status: 'pending'}, choices).size).toBe(0);
  expect(await pass()).toBe(2);
  expect(at(plaster, house)[0]).toBe(180);

  // A purchase in sacks doesn't follow the choice to a card in kilos, so it gets a card named
  // «Ротбанд» with 10 sacks. The next work finds that exact name and takes 2 from it, leaving 8
  // there and the 180 kilos untouched.
  await accept(wait(purchase({lines: [itemLine({...sacks, qty: 10, price: 500_00})]})));
  use();
  expect(await pass()).toBe(1);
  const bought = listMaterials(db).find(({name}) => name === sacks.name)!;
  expect([plaster, bought.id].map(id => at(id, house)[0])).toEqual([180, 8]);
});
