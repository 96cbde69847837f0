import {createManualPurchase} from '#/ledger/buying/purchases';
import {createObject} from '#/ledger/objects/objects';
import {upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMaterial} from '#/ledger/stock/materials';
import type {NewHandover} from '#/server/client/team/handover-calls';
import type {NewReport} from '#/server/client/team/member-calls';
import type {PayoutBatch} from '#/server/client/team/settlement-calls';
import type {MemberCommand} from '#/server/formats/team/requests';
import {teamSpace} from '#/sync/capture/state';
import type {Clock} from '../../stand-in/frame/services';
import {OWNER, syncingPhone} from '../sync/syncing-phone';
import type {ControlledStandIn} from './controls';
import {testPhone} from './phone';
import {testStandIn} from './stand-in';

export {OWNER};
export const MEMBER = '+79005550001';
export const SECOND_MEMBER = '+79005550002';

export type CrewOwner = Awaited<ReturnType<typeof crewOwner>>;
export type CrewMember = Awaited<ReturnType<typeof joinCrew>>;

/**
 * An owner whose books are on the server: "Дом" and "Гараж", each with "Штроба" at 90 ₽ a metre and
 * "Розетка" at 350 ₽. The house has 100 m of "Кабель" in stock; a socket takes one "Подрозетник".
 */
export async function crewOwner(standIn: ControlledStandIn) {
  const phone = await syncingPhone(standIn);
  const {db, deps, client} = phone;
  const works = {
    chasing: createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 90_00}, deps),
    socket: createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 350_00}, deps),
  };
  const materials = {
    cable: createMaterial(db, {name: 'Кабель', unit: 'м', is_consumable: false}, deps),
    box: createMaterial(db, {name: 'Подрозетник', unit: 'шт', is_consumable: false}, deps),
  };
  upsertNorm(db, {work_type_id: works.socket, material_id: materials.box, qty_per_unit: 1}, deps);

  /** With the ids of its price lines. */
  function site(name: string, address: string) {
    const id = createObject(db, {name, address}, deps);
    const line = (work: string) =>
      listObjectPrice(db, id).find(line => line.work_type_id === work)!.object_work_id;
    return {id, chasing: line(works.chasing), socket: line(works.socket)};
  }
  const [house, garage] = [site('Дом', 'Лесная, 5'), site('Гараж', 'Полевая, 7')];
  const items = [{material_id: materials.cable, qty: 100, price: 47_00}];
  createManualPurchase(db, {doc_date: '2026-03-09', object_id: house.id, items}, deps);

  /** Sends what has been entered into his books since. */
  async function push(): Promise<void> {
    const outcome = await phone.sync();
    if ('reason' in outcome) throw new Error(`The owner's books were not sent: ${outcome.reason}`);
  }
  await push();
  const space = (await client.razu.spaces())[0]!.id;

  /** One share for both works: in general, or on one object. */
  async function setShare(member: string, percent: number, object?: string): Promise<void> {
    const share = {mode: 'share', value: percent * 100} as const;
    const rates = Object.values(works).map(work_type_id => ({work_type_id, ...share}));
    await client.team.saveRates(teamSpace(db)!, member, rates, object);
  }

  /** Forty metres of cable from the warehouse to the house: straight to the server, past his books. */
  const give = (member_id: string, changes?: Partial<NewHandover>) =>
    client.team.createHandover(space, {
      ...{id: deps.newId(), member_id, object_id: house.id, source_object_id: null, note: ''},
      lines: [{material_id: materials.cable, name: 'Кабель', unit: 'м', qty: 40, part: 'own'}],
      ...changes,
    });

  const {team} = client;
  return {...phone, standIn, team, space, works, materials, house, garage, push, setShare, give};
}

interface Joining {
  number?: string;
  name?: string;
  objects?: string[];
  /** In percent; null leaves him without rates. */
  share?: number | null;
}

/** A signed-in phone that has joined and run no pass yet. `id` is the crew's, for the owner's calls. */
export async function joinCrew(
  owner: CrewOwner,
  {number = MEMBER, name = 'Электрики', objects = [owner.house.id], share = 60}: Joining = {},
) {
  const {standIn, space} = owner;
  const phone = await testPhone(standIn, {signedInAs: number});
  const {team} = phone.client;
  const {code} = await owner.team.invite(space, owner.deps.newId(), objects, name);
  await team.join(code);
  const {id, account_id: account} = (await owner.team.members(space)).at(-1)!;
  if (share !== null) await owner.setShare(id, share);

  /** Ten metres of chasing in the house, unless told otherwise. */
  const command = (changes: Partial<MemberCommand> = {}): MemberCommand => ({
    id: phone.deps.newId(),
    object_id: owner.house.id,
    kind: 'work',
    date: '2026-03-10',
    items: [{ref: owner.house.chasing, qty: 10}],
    note: '',
    customer: false,
    files: [],
    ...changes,
  });

  /** Straight to the server, past his own books. */
  const post = (changes?: Partial<MemberCommand>) => team.createRequest(space, command(changes));

  /** Of these requests, for the first ten days of March in the house unless told otherwise. */
  const report = (requests: string[], changes: Partial<NewReport> = {}): NewReport => ({
    id: phone.deps.newId(),
    object_id: owner.house.id,
    period_from: '2026-03-01',
    period_to: '2026-03-10',
    requests,
    ...changes,
  });

  const submit = (requests: string[], changes?: Partial<NewReport>) =>
    team.submitReport(space, report(requests, changes));

  /** The batch with which the owner pays him so much on his first object. */
  const advance = (amount: number, line: Partial<PayoutBatch['lines'][number]> = {}) => ({
    ...{member_id: id, batch_id: null, pay_date: '2026-03-10', note: ''},
    lines: [{id: owner.deps.newId(), object_id: objects[0]!, report_id: null, amount, ...line}],
  });

  return {...phone, team, id, account, code, command, post, report, submit, advance};
}

/** The owner and one crew on his house at 60 %: chasing is 54 ₽ for it, a socket 210 ₽. */
export async function withCrew(clock?: Clock) {
  const standIn = testStandIn(clock);
  const owner = await crewOwner(standIn);
  return {standIn, owner, member: await joinCrew(owner), space: owner.space};
}

/** With another crew beside it, on the garage at 45 %. */
export async function withTwoCrews(clock?: Clock) {
  const first = await withCrew(clock);
  const {owner} = first;
  const other = {number: SECOND_MEMBER, name: 'Отделочники', objects: [owner.garage.id], share: 45};
  return {...first, second: await joinCrew(owner, other)};
}
