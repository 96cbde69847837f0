import {DomainError} from '#/db/domain-error';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {upsertNorm} from '#/ledger/prices/norms';
import {createMaterial} from '#/ledger/stock/materials';
import {KeloError} from '#/server/errors';
import {ensureTeamTriggers} from '#/sync/capture/triggers';
import {teamSpace} from '#/sync/capture/state';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import type {Restore} from '../../backup/copies';
import {takeCopy} from '../../backup/copies';
import type {Dice} from '../../books/random-bookkeeping';
import {diceOf} from '../../books/random-bookkeeping';
import type {ControlledStandIn} from '../../server/controls';
import type {CrewOwner} from '../../server/crew';
import {crewOwner, joinCrew, MEMBER, SECOND_MEMBER} from '../../server/crew';
import type {Contents} from '../../server/phone';
import {testPhone} from '../../server/phone';
import {testStandIn} from '../../server/stand-in';
import {fixedDeps, memoryDb} from '../../support';
import type {Waiting} from '../../sync/syncing-phone';
import {syncingPhone} from '../../sync/syncing-phone';
import {Life, Troubles} from '../../sync/troubles';
import type {Act, App, Crew, Firm} from './actors';
import {CONDUIT, NORM, OWN_DAY} from './actors';
import {addBadPartner} from './bad-partner';
import {MemberApp} from './member';
import {OPENS_CREWS, OwnerApp} from './owner';

const TURNS = 100;
const LONGEST_BACKOFF_S = 1800;
const QUIET_ROUNDS = 4;
const REBUILDING_TURNS = 6;
/** For an act that has something to be done to: after a restore there may be none. */
const MOST_TRIES = 20;

/** Of the works and of the cable, and the names under which a reply would carry them. */
const OWNERS_PRICE = /[:"](9000|35000|4700)[,}"]|"(owner_price|owner_amount|base_price)"/;

type Start = (
  contents: Contents,
  fetch: ControlledStandIn['fetch'],
  isNew: boolean,
  waiting: Waiting,
) => Promise<App>;

interface Copy {
  copiedAt: string;
  restore: Restore;
}

export interface Phone {
  name: string;
  /** Null for the owner's. */
  crew: Crew | null;
  contents: Contents;
  start: Start;
  life: Life;
  app: App;
  starting?: Promise<void>;
  /** How many acts are under way on it. */
  busy: number;
  copy?: Copy;
  restores: {copiedAt: string}[];
  wasChanged?: boolean;
}

/**
 * An owner, two crews and the server, with a seed that decides on every act, request and kill. In every
 * third story the owner works on a tablet, too, and in every fourth the crews change their phones.
 */
export class CrewSimulation {
  private readonly clock = fixedDeps();
  readonly standIn = testStandIn(this.clock);
  readonly phones: Phone[] = [];
  tablet?: Phone;
  readonly events: string[];
  /** Replies to a member that hold a price of the owner, or an object that his crew wasn't given. */
  readonly leaks: string[] = [];
  firm!: Firm;
  /** The owner's way to the server, once all is quiet. */
  team!: CrewOwner['team'];
  private readonly dice: Dice;
  private readonly troubles: Troubles;
  /** Whether an act that waits is under way, of the owner and of a member: both members' share a chain. */
  private readonly gates = new Set<boolean>();
  private inOwnersHand?: Phone;

  constructor(private readonly seed: number) {
    this.dice = diceOf(seed);
    this.troubles = new Troubles(this.standIn, this.dice);
    this.events = this.troubles.events;
  }

  async run(): Promise<void> {
    const {dice, troubles} = this;
    await this.setUp();
    troubles.isQuiet = false;
    for (let turn = 0; turn < TURNS; turn++) {
      this.wait(dice.chance(0.2) ? LONGEST_BACKOFF_S : 1 + dice.upTo(120));
      const phone = dice.chance(0.15) ? this.phones[0]! : dice.pick(this.devices);
      if (phone.crew && this.changesPhones && dice.chance(0.06)) await this.changePhone(phone);
      else if (!phone.copy && dice.chance(0.03)) this.copy(phone);
      else if (phone.copy && dice.chance(0.08)) await this.restore(phone, phone.copy);
      else await this.actOn(phone);
    }
    await this.settle();
    this.team = (this.phones[0]!.app as OwnerApp).team;
  }

  private async setUp(): Promise<void> {
    const {standIn, dice} = this;
    forgetOutcomes();
    const owner = await crewOwner(standIn);
    const conduit = createMaterial(owner.db, CONDUIT, owner.deps);
    const {works, materials} = owner;
    const norm = {work_type_id: works.chasing, material_id: materials.cable, qty_per_unit: NORM};
    upsertNorm(owner.db, norm, owner.deps);
    await stockUp(owner);
    const {house, garage} = owner;
    this.firm = {...owner, conduit, crews: [], dice, refusals: []};
    await this.addPhone('owner', null, owner, async (contents, fetch, _, waiting) => {
      return new OwnerApp(await syncingPhone(standIn, {contents, fetch, waiting}), this.firm);
    });
    if (dice.chance(0.5)) await this.loseSpace();
    owner.space = this.firm.space;
    if (dice.chance(0.3)) {
      this.events.push('the crews also work for an owner whose object no phone can mirror');
      addBadPartner(standIn);
    }
    for (const [name, number, objects] of [
      ['Электрики', MEMBER, [house.id]],
      ['Отделочники', SECOND_MEMBER, [house.id, garage.id]],
    ] as const) {
      const member = await joinCrew(owner, {name, number, objects: [...objects]});
      const crew = {id: member.id, name, objects: [...objects]};
      this.firm.crews.push(crew);
      await this.addPhone(name, crew, member, async (contents, fetch, isNew) => {
        const signedInAs = isNew ? number : undefined;
        const phone = await testPhone(standIn, {contents, signedInAs, device: {fetch}});
        ensureTeamTriggers(phone.db);
        return new MemberApp(phone, this.firm, crew);
      });
    }
    for (const {app} of this.phones) await app.pass();
    if (this.seed % 3 === 0) await this.addTablet();
  }

  get changesPhones(): boolean {
    return this.seed % 4 === 0;
  }

  private get devices(): Phone[] {
    return this.tablet ? [...this.phones, this.tablet] : this.phones;
  }

  private async addTablet(): Promise<void> {
    const {standIn, firm} = this;
    const {contents, app} = this.phones[0]!;
    // A card that no object uses stays on its device, and each would make its own.
    const items = [{material_id: firm.conduit, qty: 1, price: 1_00}];
    const bought = {doc_date: OWN_DAY, object_id: firm.house.id, items};
    createManualPurchase(contents.db, bought, contents.deps);
    await app.pass();
    const empty = {db: memoryDb(), deps: contents.deps, files: new Map()};
    await this.troubles.quietly(() =>
      this.addPhone('tablet', null, empty, async (own, fetch, _, waiting) => {
        return new OwnerApp(await syncingPhone(standIn, {contents: own, fetch, waiting}), firm);
      }),
    );
    this.tablet = this.phones.pop()!;
    await this.passOf(this.tablet);
  }

  /** The owner's phone builds it anew, among all that can happen meanwhile. */
  private async loseSpace(): Promise<void> {
    const {standIn, firm, phones, troubles} = this;
    this.events.push('the space is lost');
    standIn.loseSpace(firm.space);
    troubles.isQuiet = false;
    for (let turn = 0; turn < REBUILDING_TURNS; turn++) {
      this.wait(LONGEST_BACKOFF_S);
      await this.actOn(phones[0]!, ({name}) => name === 'syncs' || name === OPENS_CREWS);
    }
    troubles.isQuiet = true;
    await troubles.deliverLate();
    for (let round = 0; round < 2; round++) await this.passOf(phones[0]!);
    firm.space = teamSpace(phones[0]!.app.db)!;
    await this.launch(phones[0]!);
  }

  private async addPhone(name: string, crew: Crew | null, own: Contents, start: Start) {
    const deps = {...this.clock, newId: () => own.deps.newId()};
    const contents = {db: own.db, deps, files: own.files};
    const phone = {name, crew, contents, start, busy: 0, restores: []} as Partial<Phone> as Phone;
    this.phones.push(phone);
    await this.launch(phone);
  }

  /** The requests of a closed screen outlive the app, and what they set off may find it starting. */
  private async launch(phone: Phone, isNew = false): Promise<void> {
    phone.starting ??= this.start(phone, isNew).finally(() => (phone.starting = undefined));
    await phone.starting;
  }

  private async start(phone: Phone, isNew: boolean): Promise<void> {
    const life = new Life(this.troubles, phone.name, phone.contents.db);
    const network = this.troubles.network({
      meddle: () => this.meddle(),
      // Whether his space is lost the owner's phone asks but once, and then waits for "Повторить".
      sparesAfter: status => !phone.crew && status === 404,
      answered: async (name, _, response) => {
        if (phone.crew) this.noteLeaks(phone.crew, name, await response.clone().text());
      },
    });
    if (!phone.crew) forgetOutcomes();
    const app = await phone.start(
      {...phone.contents, db: life.db},
      (url, init) => {
        // Nor do the steps of a pass share a moment, or an undo would take others' records for edits.
        this.wait(0.001);
        return life.waiting('a request', () => network(url, init));
      },
      isNew,
      (name, work) => (name === 'pause' ? life.waiting(name, () => this.atPause(work)) : work()),
    );
    phone.life = life;
    phone.app = app;
  }

  private async atPause<T>(work: () => Promise<T>): Promise<T> {
    // The pauses of a pass are few, and what asks for the space while it is made is what matters.
    const isAsked = !this.troubles.isQuiet && this.dice.chance(0.3);
    if (isAsked) await this.actOn(this.phones[0]!, ({name}) => name === OPENS_CREWS);
    return work();
  }

  private noteLeaks({objects}: Crew, request: string, reply: string): void {
    const {house, garage} = this.firm;
    const hidden = [house.id, garage.id].filter(id => !objects.includes(id));
    const found = OWNERS_PRICE.exec(reply)?.[0] ?? hidden.find(id => reply.includes(id));
    if (found) this.leaks.push(`${request}: ${found}`);
  }

  private wait(seconds: number): void {
    this.clock.at(new Date(Date.parse(this.clock.now()) + seconds * 1000).toISOString());
  }

  /** What else happens while a request is on its way. */
  private async meddle(): Promise<void> {
    const {dice} = this;
    this.wait(1);
    if (dice.chance(0.03)) await this.troubles.deliverLate();
    if (dice.chance(0.08)) await this.actOn(dice.pick(this.devices));
  }

  /** One of the things that can be done on the phone now. */
  private async actOn(phone: Phone, isMeant: (act: Act) => boolean = () => true): Promise<void> {
    const gate = phone.crew === null;
    this.takeInHand(phone);
    const acts = phone.app.acts.filter(
      act => isMeant(act) && (!act.waits || !this.gates.has(gate)),
    );
    const lots = acts.flatMap(act => Array<Act>(act.odds).fill(act));
    for (let left = MOST_TRIES; left > 0 && !phone.life.isOver; left--) {
      const act = this.dice.pick(lots);
      if (act.waits) this.gates.add(gate);
      phone.busy++;
      const isDone = await this.attempt(phone, act);
      // By its moment an edit tells what it was made of: no two acts share one.
      this.wait(0.001);
      phone.busy--;
      if (act.waits) this.gates.delete(gate);
      if (isDone) break;
    }
    if (phone.life.isOver && phone.busy === 0) await this.launch(phone);
  }

  /** What the owner's app remembers of its tries lives in the process, which his devices share here. */
  private takeInHand(phone: Phone): void {
    if (phone.crew || phone === this.inOwnersHand) return;
    this.inOwnersHand = phone;
    forgetOutcomes();
  }

  /** False when there was nothing to do it to. The user is told of a refusal and of a bad network. */
  private async attempt({name, life}: Phone, act: Act): Promise<boolean> {
    const {events} = this;
    const start = events.push(`${name} ${act.name}`);
    try {
      const told = await act.run();
      if (typeof told === 'string') events[start - 1] += ` ${told}`;
      else if (events.length === start) return !events.pop();
    } catch (error) {
      const isShown = error instanceof DomainError || error instanceof KeloError;
      if (!isShown && !life.isOver) throw error;
      events[start - 1] += ` - ${(error as Error).message}`;
    }
    return true;
  }

  private copy(phone: Phone): void {
    this.events.push(`${phone.name} makes a copy`);
    phone.copy = {copiedAt: this.clock.now(), restore: takeCopy(phone.contents.db)};
  }

  /** A crew's next phone is empty, and what had not left the old one is gone. */
  async changePhone(phone: Phone): Promise<void> {
    await phone.starting;
    this.events.push(`${phone.name} signs in on a new phone`);
    phone.contents.db = memoryDb();
    phone.wasChanged = true;
    await this.troubles.quietly(() => this.launch(phone, true));
  }

  private async restore(phone: Phone, {copiedAt, restore}: Copy): Promise<void> {
    await phone.starting;
    const onNewPhone = this.dice.chance(0.4);
    this.events.push(`${phone.name} restores the copy${onNewPhone ? ' on a new phone' : ''}`);
    if (onNewPhone) phone.contents.db = memoryDb();
    await this.troubles.quietly(() => this.launch(phone, onNewPhone));
    restore(phone.app.db);
    if (this.dice.chance(0.7)) phone.copy = undefined;
    phone.restores.push({copiedAt});
  }

  /** No faults, time passes, and each user sees to what his phone shows him as gone wrong. */
  private async settle(): Promise<void> {
    this.troubles.isQuiet = true;
    this.events.push('quiet');
    await this.troubles.deliverLate();
    for (let round = 0; round < QUIET_ROUNDS; round++) {
      for (const phone of this.devices) {
        await this.passOf(phone);
        this.wait(1);
        await phone.app.tidyUp(phone === this.tablet);
      }
    }
    for (const phone of [...this.devices, ...this.devices]) await this.passOf(phone);
  }

  async passOf(phone: Phone): Promise<void> {
    this.wait(LONGEST_BACKOFF_S);
    // A screen gives up at its first failure, and the requests beside it may be out when the app ends.
    if (phone.life.isOver) await this.launch(phone);
    this.takeInHand(phone);
    await phone.app.pass();
  }
}

/** Enough cable everywhere: only what a crew was given can run short. */
async function stockUp({db, deps, house, garage, materials, push}: CrewOwner): Promise<void> {
  const items = [{material_id: materials.cable, qty: 1000, price: 47_00}];
  for (const object_id of [null, house.id, garage.id]) {
    createManualPurchase(db, {doc_date: OWN_DAY, object_id, items}, deps);
  }
  await push();
}
