import type {Database} from '#/db/database';
import {queryHandle} from '#/db/database';
import type {SqlConnection} from '#/db/sql-connection';
import type {Dice} from '../books/random-bookkeeping';
import type {ControlledStandIn} from '../server/controls';
import {ConnectionLost} from '../server/faults';
import {connectionOf} from '../sqlite';

const FAULTS = ['lost', 'answer lost', 'twice', 'late', '500'] as const;
const FAULT_ODDS = 0.1;
const KILL_ODDS = 0.012;

type Meddle = () => Promise<void>;

interface Line {
  /** What else happens while a request is on its way. */
  meddle?: Meddle;
  /** Whether the request after an answer of this status gets through untroubled. */
  sparesAfter?: (status: number) => boolean;
  /** Sees each request that the server has answered, whether or not the phone hears of it. */
  answered?: (
    name: string,
    request: {url: string; body: unknown},
    response: Response,
  ) => void | Promise<void>;
}

/** The bad network and the kills of a simulation, decided by its dice, and the story of the run. */
export class Troubles {
  readonly events: string[] = [];
  isQuiet = true;
  private late: {name: string; deliver: () => Promise<unknown>}[] = [];

  constructor(
    private readonly standIn: ControlledStandIn,
    readonly dice: Dice,
  ) {}

  async quietly<T>(work: () => Promise<T>): Promise<T> {
    const wasQuiet = this.isQuiet;
    this.isQuiet = true;
    // Codes are sent only so often.
    this.standIn.moveClock(3600);
    const result = await work();
    this.isQuiet = wasQuiet;
    return result;
  }

  async deliverLate(isDue: (name: string) => boolean = () => true): Promise<void> {
    const due = this.late.filter(({name}) => isDue(name));
    this.late = this.late.filter(request => !due.includes(request));
    for (const {deliver} of due) await deliver();
  }

  network({meddle, sparesAfter, answered}: Line): ControlledStandIn['fetch'] {
    const {dice, events} = this;
    let lastStatus = 0;
    return async (url, init) => {
      const name = `${init?.method ?? 'GET'} ${url.split('/razu/')[1] ?? url}`;
      const deliver = async () => {
        const response = await this.standIn.fetch(url, {...init, signal: null});
        events.push(`  ${name}: ${response.status}`);
        await answered?.(name, {url, body: init?.body}, response);
        return response;
      };
      const isSpared = this.isQuiet || sparesAfter?.(lastStatus);
      const fault = !isSpared && dice.chance(FAULT_ODDS) ? dice.pick(FAULTS) : null;
      lastStatus = 0;
      if (fault) events.push(`  ${name}: ${fault}`);
      if (!this.isQuiet) await meddle?.();
      if (fault === '500') return new Response(null, {status: 500});
      if (fault === 'late') this.late.push({name, deliver});
      if (fault === 'answer lost' || fault === 'twice') await deliver();
      if (fault && fault !== 'twice') throw new ConnectionLost();
      const response = await deliver();
      lastStatus = response.status;
      return response;
    };
  }
}

/**
 * One life of the app on a phone. What it was doing when it is killed runs out with neither books
 * nor network: left waiting, it would hold the chains that all phones of this process share.
 */
export class Life {
  isOver = false;
  /** The phone's file as a new process sees it: nothing is remembered under this handle. */
  readonly db: Database;

  constructor(
    private readonly troubles: Troubles,
    private readonly who: string,
    file: Database,
    private readonly meddle?: Meddle,
  ) {
    this.db = queryHandle(this.whileItLasts(connectionOf(file)));
  }

  /** Stands around whatever the app waits for: it may be killed before and after. */
  readonly waiting = async <T>(name: string, work: () => Promise<T>): Promise<T> => {
    await this.moment(`before ${name}`);
    try {
      return await work();
    } finally {
      await this.moment(`after ${name}`);
    }
  };

  /** Ends with the work or with this life. */
  async upToItsEnd(work: Promise<unknown>): Promise<void> {
    await work.catch((error: unknown) => {
      if (!this.isOver) throw error;
    });
  }

  private async moment(name: string): Promise<void> {
    const {troubles} = this;
    this.assertLasts();
    if (troubles.isQuiet) return;
    await this.meddle?.();
    if (troubles.dice.chance(KILL_ODDS)) {
      troubles.events.push(`${this.who} is killed ${name}`);
      this.isOver = true;
    }
    this.assertLasts();
  }

  private assertLasts(): void {
    if (this.isOver) throw new Error('The app was killed.');
  }

  private whileItLasts(connection: SqlConnection): SqlConnection {
    const checked =
      <Given extends unknown[], T>(run: (...given: Given) => T) =>
      (...given: Given) => {
        this.assertLasts();
        return run(...given);
      };
    return {
      ...connection,
      prepareSync(sql) {
        const statement = connection.prepareSync(sql);
        return {
          executeSync: checked(params => statement.executeSync(params)),
          executeForRawResultSync: checked(params => statement.executeForRawResultSync(params)),
        };
      },
    };
  }
}

/** SEEDS=17 runs one seed alone, SEEDS=1-300,412 all of these. */
export function seedsToRun(usual: string): number[] {
  return String(process.env.SEEDS ?? usual)
    .split(',')
    .flatMap(range => {
      const [first = 1, last = first] = range.split('-').map(Number);
      return Array.from({length: last - first + 1}, (_, i) => first + i);
    });
}
