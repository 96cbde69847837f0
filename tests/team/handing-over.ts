/*
 * Builds a scene in which an owner hands cable to a member, with the books of both at hand. A
 * handover is written into the owner's database, reaches the member through a round of passes, is
 * received there, and becomes known to the owner on his next pass. The helpers build on each other
 * in that order, so a test can stop at the stage it needs and read the balances of both sides.
 */
import {reserveOf} from '#/ledger/crews/reserve';
import {createMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {brigadeMaterialId} from '#/team/member/handovers/given-materials';
import {createReturn} from '#/team/member/handovers/returns';
import {receiveHandover} from '#/team/member/handovers/sync-handovers';
import type {GiveInput} from '#/team/owner/handovers/gives';
import {createHandover} from '#/team/owner/handovers/gives';
import {syncHandovers} from '#/team/owner/handovers/sync-handovers';
import {workingMember} from './member-books';

export type HandingOver = Awaited<ReturnType<typeof handingOver>>;

/** A working member, and his owner with 100 m of cable in the warehouse. */
export async function handingOver() {
  const crew = await workingMember();
  const {owner, member, space, site, db, deps, pass} = crew;
  const {cable} = owner.materials;
  const house = owner.house.id;
  const date = '2026-03-10';
  const stocked = {material_id: cable, from_object_id: house, qty: 100, move_date: date};
  // The cable is taken out of the house first, since a handover draws on the warehouse by default.
  createMove(owner.db, stocked, owner.deps);
  // The member's books hold the cable under an id derived from the space and the owner's id, so
  // his returns and balances must use this one.
  const membersCable = brigadeMaterialId(space, cable);

  const ownerPass = () => syncHandovers(owner.db, owner.team, space, owner.deps);
  const receive = (id: string) => receiveHandover(db, member.team, id, deps);

  async function bothPass(): Promise<void> {
    // The owner goes first so that a new handover can reach the member in the same round, and
    // again to learn what the member's pass changed.
    await ownerPass();
    await pass();
    await ownerPass();
  }

  /** From the warehouse, unless told otherwise. */
  function give(qty: number, changes: Partial<GiveInput> = {}): string {
    const lines = [{material_id: cable, qty, part: 'own' as const}];
    const to = {space, member_id: member.id, brigade: 'Электрики', object_id: house};
    // The changes come last and replace whole fields: with other lines given, qty has no effect.
    const input = {...to, source_object_id: null, lines, date, ...changes};
    return createHandover(owner.db, input, owner.deps);
  }

  /** Given, and known to both phones. */
  async function sent(qty: number, changes?: Partial<GiveInput>): Promise<string> {
    const id = give(qty, changes);
    await bothPass();
    return id;
  }

  async function received(qty: number, changes?: Partial<GiveInput>): Promise<string> {
    const id = await sent(qty, changes);
    // Receiving needs the handover on the member's side, hence the full round before it.
    await receive(id);
    await ownerPass();
    return id;
  }

  // Written to the member's database alone; the owner can learn of it after later passes.
  const giveBack = (qty: number) =>
    createReturn(db, {object_id: site, lines: [{material_id: membersCable, qty}]}, deps);

  /** The owner's own cable in the warehouse, in the house and reserved there; then what the member has. */
  const metres = () => [
    placeQty(owner.db, cable, null).own,
    placeQty(owner.db, cable, house).own,
    reserveOf(owner.db, house, cable).own,
    placeQty(db, membersCable, site).customer,
  ];

  const steps = {ownerPass, bothPass, give, sent, receive, received, giveBack};
  return {...crew, ...steps, cable, house, membersCable, metres};
}
