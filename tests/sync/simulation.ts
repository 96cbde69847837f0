import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {createObject} from '#/ledger/objects/objects';
import type {PushBatch} from '#/server/formats/team-records';
import {rememberAccount} from '#/server/identity/account-store';
import {clashingRecord, hasPulled, readTeamState, teamSpace} from '#/sync/capture/state';
import {comingFiles} from '#/sync/files/coming-files';
import type {TeamSyncOutcome} from '#/sync/pass/sync-team';
import type {Restore} from '../backup/copies';
import {startOver, takeCopy} from '../backup/copies';
import type {Dice} from '../books/random-bookkeeping';
import {diceOf, startBookkeeping} from '../books/random-bookkeeping';
import type {ControlledStandIn} from '../server/controls';
import type {Contents} from '../server/phone';
import {testStandIn} from '../server/stand-in';
import {memoryDb} from '../support';
import {buyNamesake, workAtDesk} from './desk';
import {EnteredRecords, recordsIn} from './entered-records';
import {referencesOf} from './expected-records';
import {pickTrade, presetCards} from './picked-trade';
import type {SyncingPhone} from './syncing-phone';
import {OWNER, STRANGER, syncingPhone} from './syncing-phone';
import {Life, Troubles} from './troubles';

const TURNS = 40;
const TURNS_ANEW = 8;
const LONGEST_BACKOFF_MS = 1_800_000;

const isCreation = (request: string) => request === 'POST spaces';

const DAY_MS = 86_400_000;
const WRONG_CLOCKS_MS = [4 * 365 * DAY_MS, -30 * DAY_MS];
const ROUNDS_OF_SETTLING = 3;

type Role = 'owner' | 'second';
const ROLES: readonly Role[] = ['owner', 'second'];

interface Process {
  life: Life;
  /** The books, whatever becomes of this life. */
  file: Database;
  phone: SyncingPhone;
  steps: Promise<unknown>[];
}

/** Two phones and a server, with a seed that decides on every request and every wait. */
export class Simulation {
  readonly standIn: ControlledStandIn = testStandIn();
  readonly events: string[];
  readonly conflicts = new Set<string>();
  /** What the phones have stopped at. */
  readonly clashes = new Set<string | undefined>();
  /** Records that reached the server before a row that they name. */
  readonly early: string[] = [];
  private readonly dice: Dice;
  private readonly troubles: Troubles;
  private readonly books: ReturnType<typeof startBookkeeping>;
  private readonly processes = {} as Record<Role, Process>;
  private readonly arrived = new Set<string>();
  private signedInAs = OWNER;
  private isAnew = false;
  private hasSynced = false;
  /** A step survives one loss of its space, and not before it has had one. */
  private mayLoseSpace = false;
  private readonly entered = new EnteredRecords();
  /** An old one, or the latest, of the owner's phone. */
  private copy: Restore | null = null;
  private copies = 0;
  /** By how much a phone's clock is wrong. */
  private readonly clockErrors = new Map<Role, number>();

  constructor(seed: number) {
    this.dice = diceOf(-seed);
    this.troubles = new Troubles(this.standIn, this.dice);
    this.events = this.troubles.events;
    this.books = startBookkeeping(seed);
  }

  phone(role: Role): SyncingPhone {
    return this.processes[role].phone;
  }

  faults(): string[] {
    return this.entered.faults([this.phone('owner').db, this.phone('second').db]);
  }

  async run(): Promise<void> {
    pickTrade(this.books, () => false);
    await this.start('owner', this.books);
    await this.startEmpty();
    for (let entry = this.dice.upTo(60); entry > 0; entry--) this.keepBooks();
    this.troubles.isQuiet = false;
    for (let turn = 0; turn < TURNS; turn++) {
      for (let entry = this.dice.upTo(3); entry > 0; entry--) this.keepBooks();
      // Nor before a restored copy has met its rows there.
      this.mayLoseSpace = this.hasSpace() && hasPulled(this.books.db);
      for (let entry = this.dice.upTo(2); entry > 0; entry--) this.useDesk();
      if (this.dice.chance(0.2)) this.useDesk(this.dice.pick(ROLES), buyNamesake);
      if (this.dice.chance(0.05)) this.turnClock(this.dice.pick(['owner', 'second']));
      await this.meddle(4);
      if (this.mayLoseSpace && this.dice.chance(0.04)) await this.startWithTrade();
      if (this.dice.chance(0.05)) await this.startOverSignedOut();
      if (this.dice.chance(0.08)) await this.restoreCopy();
      await this.turn(this.dice.chance(0.7) ? 'owner' : 'second', this.dice.chance(0.5));
    }
    await this.settle();
    if (this.dice.chance(0.3)) await this.startAnew();
  }

  /** Last, since whoever keeps the books goes on with what was in them. */
  private async startAnew(): Promise<void> {
    this.troubles.isQuiet = false;
    this.isAnew = true;
    for (let turn = 0; turn < TURNS_ANEW; turn++) {
      const role = this.dice.pick(ROLES);
      if (turn === 0 || this.dice.chance(0.1)) {
        const {file, phone} = this.processes[role];
        this.enter(role, file, {name: 'start over', run: () => this.startOver(role)});
        createObject(file, {name: 'Сарай'}, phone.deps);
      }
      // The other phone hears of it only later.
      for (let entry = this.dice.upTo(4); entry > 0; entry--) this.useDesk(this.dice.pick(ROLES));
      await this.turn(this.dice.pick(ROLES), this.dice.chance(0.5));
    }
    await this.settle();
  }

  /** No faults, the owner's account, time passes, and he presses "Повторить" wherever it stands. */
  private async settle(): Promise<void> {
    this.troubles.isQuiet = true;
    this.events.push('quiet');
    await this.troubles.deliverLate();
    if (this.signedInAs !== OWNER) await this.changeAccount();
    for (const role of this.clockErrors.keys()) this.turnClock(role);
    await this.turn('owner', true);
    for (let round = 0; round < ROUNDS_OF_SETTLING; round++) {
      for (const role of ['second', 'owner'] as const) await this.turn(role, false);
    }
  }

  private async turn(role: Role, retry: boolean): Promise<void> {
    const {life, file, phone, steps} = this.processes[role];
    if (this.troubles.isQuiet || this.dice.chance(0.9)) {
      phone.deps.at(new Date(Date.parse(phone.deps.now()) + LONGEST_BACKOFF_MS).toISOString());
    }
    const {status, retry_at} = readTeamState(file);
    const stands = status === 'conflict' || (this.troubles.isQuiet && retry_at !== null);
    this.events.push(`${role} syncs`);
    const step = phone.sync(retry || stands);
    steps.push(life.upToItsEnd(step.then(outcome => this.note(role, outcome))));
    for (let step = steps.shift(); step; step = steps.shift()) await step;
    if (life.isOver) await this.start(role, {...phone, db: file});
    // Later it would bring a lost space back, or take the name from the other phone.
    await this.troubles.deliverLate(isCreation);
  }

  private note(role: Role, outcome: TeamSyncOutcome): void {
    this.events.push(`${role}: ${JSON.stringify(outcome)}`);
    if (outcome.kind === 'conflict') {
      this.conflicts.add(outcome.reason);
      this.clashes.add(clashingRecord(this.processes[role].file)?.entity);
    }
    if (outcome.kind === 'done' && role === 'owner') this.hasSynced = true;
  }

  private keepBooks(): void {
    if (this.isAnew) return this.useDesk('owner');
    const next = this.dice.chance(0.35) ? this.books.nextPaperwork() : this.books.next();
    this.enter(`owner ${this.copies}`, this.books.db, next);
  }

  private enter(by: string, db: Database, {name, run}: {name: string; run: () => void}): void {
    try {
      this.entered.track(by, db, run);
      this.events.push(name);
    } catch (error) {
      if (!(error instanceof DomainError)) throw error;
    }
  }

  /** The second phone is used too, as soon as it holds what is the owner's. */
  private useDesk(role: Role = 'second', work = workAtDesk): void {
    const {file, phone} = this.processes[role];
    if (!this.hasSpace() || !hasPulled(phone.db)) return;
    // A version is known by its time, and nobody enters two things at the very same.
    phone.deps.at(new Date(Date.parse(phone.deps.now()) + 1).toISOString());
    const run = () =>
      void this.events.push(`${role} at the desk: ${work(this.dice, file, phone.deps)}`);
    this.enter(role, file, {name: 'desk', run});
  }

  private onServer() {
    const records = this.standIn.spaces().flatMap(({id}) => this.standIn.spaceRecords(id));
    return new Map(records.map(({id, entity, deleted}) => [id, {table: entity, isLive: !deleted}]));
  }

  /** Wrong, or right again. */
  private turnClock(role: Role): void {
    const {deps} = this.phone(role);
    const error = this.clockErrors.get(role);
    const turned = error === undefined ? this.dice.pick(WRONG_CLOCKS_MS) : -error;
    if (error === undefined) this.clockErrors.set(role, turned);
    else this.clockErrors.delete(role);
    this.events.push(`${role}'s clock is ${error === undefined ? 'wrong' : 'right again'}`);
    deps.at(new Date(Date.parse(deps.now()) + turned).toISOString());
  }

  private async startEmpty(): Promise<void> {
    const {db, deps} = await this.start('second');
    createObject(db, {name: 'Баня'}, deps);
  }

  /** The second phone gives way to a new one, which was used for a while before its owner signed in. */
  private async startWithTrade(): Promise<void> {
    await this.giveUpSecond();
    this.events.push('a new phone with a price list of its own');
    await this.troubles.quietly(async () => {
      const {db, deps} = await this.start('second');
      // Versions of a purchase are known by its time, and no two phones enter something at the very same.
      deps.at(new Date(Date.parse(this.phone('owner').deps.now()) + 1).toISOString());
      this.entered.track('second', db, () => pickTrade({db, deps}, this.dice.chance));
    });
  }

  /** Mostly it has sent all it had. */
  private async giveUpSecond(): Promise<void> {
    await this.troubles.quietly(() => this.turn('second', true));
    this.entered.forgetAllBut(recordsIn(this.books.db), this.onServer());
  }

  private startOver(role: Role): void {
    this.events.push(`${role} starts over`);
    const {db, deps} = this.phone(role);
    startOver(db, deps);
  }

  /** Nothing of it may reach the account, but all that is entered before the next sign-in. */
  private async startOverSignedOut(): Promise<void> {
    await this.giveUpSecond();
    const {db, deps, signIn} = this.phone('second');
    rememberAccount(db, null, deps);
    this.startOver('second');
    if (this.dice.chance(0.5)) createObject(db, {name: 'Гараж'}, deps);
    await this.troubles.quietly(() => signIn(OWNER));
  }

  /** The owner's phone breaks, and he goes on with a copy of this moment or of an earlier one. */
  private async restoreCopy(): Promise<void> {
    if (this.signedInAs !== OWNER) return;
    const {life, phone, file} = this.processes.owner;
    const {db, signIn} = life.isOver ? await this.start('owner', {...phone, db: file}) : phone;
    const isOld = this.copy !== null && this.dice.chance(0.5);
    if (!isOld) this.copy = this.copyOf(db, new Map(phone.files));
    this.events.push(`the owner restores ${isOld ? 'an old' : 'a new'} copy`);
    this.copy!(db);
    this.copies++;
    this.entered.forgetAllBut(recordsIn(db), recordsIn(this.phone('second').db), this.onServer());
    this.mayLoseSpace = false;
    await this.troubles.quietly(() => signIn(OWNER));
  }

  private copyOf(db: Database, files: ReadonlyMap<string, Uint8Array<ArrayBuffer>>): Restore {
    const restore = takeCopy(db);
    return into => {
      restore(into);
      for (const [uri, bytes] of files) this.phone('owner').files.set(uri, bytes);
    };
  }

  private async start(role: Role, contents: Partial<Contents> = {}): Promise<SyncingPhone> {
    const file = contents.db ?? memoryDb();
    const meddle = role === 'owner' ? () => this.meddle() : undefined;
    const life = new Life(this.troubles, role, file, meddle);
    const phone = await syncingPhone(this.standIn, {
      contents: {...contents, db: life.db},
      waiting: life.waiting,
      fetch: this.network(meddle),
    });
    this.processes[role] = {life, file, phone, steps: []};
    return phone;
  }

  /** What else happens while the owner's phone waits; `odds` makes the rare things likelier. */
  private async meddle(odds = 1): Promise<void> {
    const {dice} = this;
    if (dice.chance(0.06)) this.keepBooks();
    if (dice.chance(0.03)) await this.troubles.deliverLate(request => !isCreation(request));
    if (!this.hasSynced || !this.hasSpace()) return;
    const isAway = this.signedInAs !== OWNER;
    // An emptied phone is anybody's.
    if (dice.chance(odds * (isAway ? 0.1 : 0.004)) && !this.isAnew) await this.changeAccount();
    if (odds === 1 && dice.chance(0.01)) this.stepBeside();
    if (this.mayLoseSpace && dice.chance(odds * 0.003) && !this.hasOnlyThere())
      await this.loseSpace();
  }

  /**
   * Till the owner's phone has met the cards of another price list, and the one that sent its own later has
   * joined them: a space lost before that leaves them to the user.
   */
  private hasDoubledPresets(): boolean {
    const cards = presetCards(this.books.db);
    for (const {entity, id, data, deleted} of this.standIn.spaceRecords(
      teamSpace(this.books.db)!,
    )) {
      if (data.preset_key && !deleted) cards.set(id, `${entity} ${data.preset_key as string}`);
    }
    return new Set(cards.values()).size < cards.size;
  }

  /** What nobody could rebuild from the owner's phone. */
  private hasOnlyThere(): boolean {
    return this.hasDoubledPresets() || comingFiles(this.books.db).length > 0;
  }

  private hasSpace(): boolean {
    const space = teamSpace(this.books.db);
    return this.standIn.spaces().some(({id}) => id === space);
  }

  private async changeAccount(): Promise<void> {
    this.signedInAs = this.signedInAs === OWNER ? STRANGER : OWNER;
    this.events.push(`sign-in as ${this.signedInAs}`);
    await this.troubles.quietly(() => this.phone('owner').signIn(this.signedInAs));
  }

  private stepBeside(): void {
    const {life, phone, steps} = this.processes.owner;
    this.events.push('a step beside');
    steps.push(life.upToItsEnd(phone.step().then(outcome => this.note('owner', outcome))));
  }

  private async loseSpace(): Promise<void> {
    this.mayLoseSpace = false;
    // An earlier one may name files that only the space had, or break off the rebuilding amid a purchase.
    this.copy = null;
    this.events.push('the space is lost');
    // What only the second phone and the space have held is gone with them.
    this.entered.forgetAllBut(recordsIn(this.books.db));
    this.standIn.loseSpace(teamSpace(this.books.db)!);
    await this.troubles.quietly(() => this.startEmpty());
  }

  private network(meddle?: () => Promise<void>): ControlledStandIn['fetch'] {
    return this.troubles.network({
      meddle,
      // A 404 that the list of spaces can't explain is a conflict, by design.
      sparesAfter: status => status === 404,
      answered: (name, {url, body}, {ok}) => {
        if (ok && /^POST .*changes$/.test(name)) this.noteArrival(url, body as string);
      },
    });
  }

  private noteArrival(address: string, body: string): void {
    for (const {entity, id, data, deleted} of (JSON.parse(body) as PushBatch).changes) {
      // What is gone may name what left before the server saw it.
      for (const [, named] of deleted ? [] : referencesOf(data)) {
        if (!this.arrived.has(address + named)) this.early.push(`${entity}:${id} before ${named}`);
      }
      this.arrived.add(`${address}${entity}:${id}`);
    }
  }
}
