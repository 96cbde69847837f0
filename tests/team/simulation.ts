import {DomainError} from '#/db/domain-error';
import {createObject} from '#/ledger/objects/objects';
import type {PushBatch} from '#/server/formats/team-records';
import {teamSpace} from '#/team/capture/state';
import type {TeamSyncOutcome} from '#/team/sync/sync-team';
import type {Dice} from '../books/random-bookkeeping';
import {diceOf, startBookkeeping} from '../books/random-bookkeeping';
import type {ControlledStandIn} from '../server/controls';
import {ConnectionLost} from '../server/faults';
import type {Contents} from '../server/phone';
import {testStandIn} from '../server/stand-in';
import {referencesOf} from './expected-records';
import {reopened} from './syncing-books';
import type {SyncingPhone, Waiting} from './syncing-phone';
import {OWNER, STRANGER, syncingPhone} from './syncing-phone';

const TURNS = 40;
const LONGEST_BACKOFF_MS = 1_800_000;
/**
 * A lost request never reaches the server, and one whose answer is lost does, but the phone sees a
 * broken connection both times. A late one breaks too and is delivered afterwards. One sent twice
 * reaches the server two times, and a 500 is answered without asking it.
 */
const FAULTS = ['lost', 'answer lost', 'twice', 'late', '500'] as const;
/**
 * Code that awaits this stops there for good, which is how a killed process is kept from doing
 * anything more.
 */
const NEVER = new Promise<never>(() => {});

type Role = 'owner' | 'second';

/** One life of the app on a phone. */
interface Process {
  phone: SyncingPhone;
  /** Resolves when it is killed. */
  killed: Promise<null>;
  /**
   * Syncs and side steps still to be awaited; `turn` empties it.
   */
  steps: Promise<unknown>[];
}

/** Two phones and a server, with a seed that decides on every request and every wait. */
export class Simulation {
  readonly standIn: ControlledStandIn = testStandIn();
  readonly events: string[] = [];
  readonly conflicts = new Set<string>();
  /** Records that reached the server before a row that they name. */
  readonly early: string[] = [];
  private readonly dice: Dice;
  private readonly books: ReturnType<typeof startBookkeeping>;
  private readonly processes = {} as Record<Role, Process>;
  private readonly arrived = new Set<string>();
  private late: {isCreation: boolean; deliver: () => Promise<unknown>}[] = [];
  private signedInAs = OWNER;
  /**
   * True at first, so that both phones start and the first entries are made without faults; `run`
   * then turns it off.
   */
  private isQuiet = true;
  private hasSynced = false;
  /** A step survives one loss of its space, and not before it has had one. */
  private mayLoseSpace = false;

  constructor(seed: number) {
    this.dice = diceOf(-seed);
    this.books = startBookkeeping(seed);
  }

  phone(role: Role): SyncingPhone {
    return this.processes[role].phone;
  }

  async run(): Promise<void> {
    await this.start('owner', this.books);
    await this.startEmpty();
    for (let entry = this.dice.upTo(60); entry > 0; entry--) this.keepBooks();
    this.isQuiet = false;
    for (let turn = 0; turn < TURNS; turn++) {
      for (let entry = this.dice.upTo(3); entry > 0; entry--) this.keepBooks();
      // Renewed at the start of a turn, so a space can be lost at most once before the next one,
      // and not while the server has none for these books.
      this.mayLoseSpace = this.hasSpace();
      await this.meddle(4);
      await this.turn(this.dice.chance(0.7) ? 'owner' : 'second', this.dice.chance(0.5));
    }
    await this.settle();
  }

  /** No faults, the owner's account, time passes, and he presses "Повторить" once. */
  private async settle(): Promise<void> {
    this.isQuiet = true;
    this.events.push('quiet');
    // Late requests arrive before the last syncs, so that these see their effect.
    await this.deliverLate();
    if (this.signedInAs !== OWNER) await this.changeAccount();
    await this.turn('owner', true);
    // The second phone takes what the owner has just sent, and the owner then takes what the
    // second one sent.
    for (const role of ['second', 'owner'] as const) await this.turn(role, false);
  }

  private async turn(role: Role, retry: boolean): Promise<void> {
    const {phone, killed, steps} = this.processes[role];
    // Half an hour passes in about nine turns of ten, enough to outlast the longest backoff; in
    // the others a sync may still fall within it.
    if (this.isQuiet || this.dice.chance(0.9)) {
      phone.deps.at(new Date(Date.parse(phone.deps.now()) + LONGEST_BACKOFF_MS).toISOString());
    }
    this.events.push(`${role} syncs`);
    steps.push(phone.sync(retry).then(outcome => this.note(role, outcome)));
    // A step beside may join the list while the sync is running, so the loop goes on until the
    // list is empty.
    for (let step = steps.shift(); step; step = steps.shift()) {
      // `note` returns nothing, so a finished step gives undefined and null can only mean that the
      // process was killed.
      if ((await Promise.race([step, killed])) !== null) continue;
      // The new process goes on with the old one's contents and a reopened database. It has its
      // own list of steps, and those of the dead process are dropped.
      await this.start(role, {...phone, db: reopened(phone.db)});
      break;
    }
    // Later it would bring a lost space back, or take the name from the other phone.
    await this.deliverLate(({isCreation}) => isCreation);
  }

  private note(role: Role, outcome: TeamSyncOutcome): void {
    this.events.push(`${role}: ${JSON.stringify(outcome)}`);
    if (outcome.kind === 'conflict') this.conflicts.add(outcome.reason);
    if (outcome.kind === 'done' && role === 'owner') this.hasSynced = true;
  }

  private keepBooks(): void {
    const {name, run} = this.dice.chance(0.35) ? this.books.nextPaperwork() : this.books.next();
    try {
      run();
      this.events.push(name);
    } catch (error) {
      // A random entry may be one that the ledger refuses; it is skipped without an event, and any
      // other error ends the run.
      if (!(error instanceof DomainError)) throw error;
    }
  }

  private async startEmpty(): Promise<void> {
    const {db, deps} = await this.start('second');
    createObject(db, {name: 'Баня'}, deps);
  }

  private async start(role: Role, contents?: Contents): Promise<SyncingPhone> {
    // The promise runs its callback at once, so `kill` is set before anything can call it.
    let kill!: (nothing: null) => void;
    const killed = new Promise<null>(resolve => (kill = resolve));
    let isDead = false;
    const moment = async (name: string) => {
      // Checked before `isQuiet`, since a dead process must stay dead when the faults are over.
      if (isDead) return NEVER;
      if (this.isQuiet) return;
      if (role === 'owner') await this.meddle();
      if (!this.dice.chance(0.012)) return;
      this.events.push(`${role} is killed ${name}`);
      isDead = true;
      kill(null);
      return NEVER;
    };
    const waiting: Waiting = async (name, work) => {
      await moment(`before ${name}`);
      try {
        return await work();
      } finally {
        // Runs after a failure too. If the process dies here, neither the result nor the error of
        // `work` gets out.
        await moment(`after ${name}`);
      }
    };
    const phone = await syncingPhone(this.standIn, {contents, waiting, fetch: this.network(role)});
    this.processes[role] = {phone, killed, steps: []};
    return phone;
  }

  /** What else happens while the owner's phone waits; `odds` makes the rare things likelier. */
  private async meddle(odds = 1): Promise<void> {
    const {dice} = this;
    if (dice.chance(0.06)) this.keepBooks();
    if (dice.chance(0.03)) await this.deliverLate(({isCreation}) => !isCreation);
    // Changes of account, side steps and the loss of a space wait for the owner's first finished
    // sync.
    if (!this.hasSynced || !this.hasSpace()) return;
    const isAway = this.signedInAs !== OWNER;
    // A stranger signed in is likelier to give way to the owner than the reverse. Between turns
    // `odds` is 4, so the chances are 0.4 and 0.016 where they are 0.1 and 0.004 during a wait.
    if (dice.chance(odds * (isAway ? 0.1 : 0.004))) await this.changeAccount();
    // Between turns no sync of the owner's is running for a step to go beside.
    if (odds === 1 && dice.chance(0.01)) this.stepBeside();
    if (this.mayLoseSpace && dice.chance(odds * 0.003)) await this.loseSpace();
  }

  private hasSpace(): boolean {
    const space = teamSpace(this.books.db);
    return this.standIn.spaces().some(({id}) => id === space);
  }

  private async changeAccount(): Promise<void> {
    this.signedInAs = this.signedInAs === OWNER ? STRANGER : OWNER;
    this.events.push(`sign-in as ${this.signedInAs}`);
    await this.quietly(() => this.phone('owner').signIn(this.signedInAs));
  }

  private stepBeside(): void {
    const {phone, steps} = this.processes.owner;
    this.events.push('a step beside');
    steps.push(phone.step().then(outcome => this.note('owner', outcome)));
  }

  private async loseSpace(): Promise<void> {
    this.mayLoseSpace = false;
    this.events.push('the space is lost');
    this.standIn.loseSpace(teamSpace(this.books.db)!);
    // The second phone starts over with empty books of its own.
    await this.quietly(() => this.startEmpty());
  }

  private async quietly(work: () => Promise<unknown>): Promise<void> {
    // The earlier value is put back, because this may be called when it is quiet already.
    const wasQuiet = this.isQuiet;
    this.isQuiet = true;
    // Codes are sent only so often.
    this.standIn.moveClock(3600);
    await work();
    this.isQuiet = wasQuiet;
  }

  private async deliverLate(isDue: (request: {isCreation: boolean}) => boolean = () => true) {
    const due = this.late.filter(isDue);
    // Taken off the list before they are delivered, so that none is delivered again.
    this.late = this.late.filter(request => !due.includes(request));
    for (const {deliver} of due) await deliver();
  }

  private network(role: Role): ControlledStandIn['fetch'] {
    let lastStatus = 0;
    return async (url, init) => {
      const name = `${init?.method ?? 'GET'} ${url.split('/razu/')[1] ?? url}`;
      const deliver = async () => {
        // The phone's abort signal is removed, or a late request would fail once the phone had
        // given up on it.
        const response = await this.standIn.fetch(url, {...init, signal: null});
        this.events.push(`  ${name}: ${response.status}`);
        if (response.ok && /^POST .*changes$/.test(name))
          this.noteArrival(url, init!.body as string);
        return response;
      };
      // A 404 that the list of spaces can't explain is a conflict, by design.
      const isSpared = this.isQuiet || lastStatus === 404;
      const fault = !isSpared && this.dice.chance(0.1) ? this.dice.pick(FAULTS) : null;
      // Cleared before the request, so a 404 spares just the one that follows it, even if that one
      // throws.
      lastStatus = 0;
      if (fault) this.events.push(`  ${name}: ${fault}`);
      if (role === 'owner' && !this.isQuiet) await this.meddle();
      if (fault === '500') return new Response(null, {status: 500});
      if (fault === 'late') this.late.push({isCreation: name === 'POST spaces', deliver});
      // For `twice` this is the first delivery; the phone gets the answer to the second one below.
      if (fault === 'answer lost' || fault === 'twice') await deliver();
      if (fault && fault !== 'twice') throw new ConnectionLost();
      const response = await deliver();
      lastStatus = response.status;
      return response;
    };
  }

  private noteArrival(address: string, body: string): void {
    for (const {entity, id, data} of (JSON.parse(body) as PushBatch).changes) {
      for (const [, named] of referencesOf(data)) {
        // A reference counts as met if its row came to the same address in an earlier push or
        // higher up in this one. The row itself is added after its references are checked.
        if (!this.arrived.has(address + named)) this.early.push(`${entity}:${id} before ${named}`);
      }
      this.arrived.add(`${address}${entity}:${id}`);
    }
  }
}
