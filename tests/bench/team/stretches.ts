import v8 from 'node:v8';
import {runInNewContext} from 'node:vm';

v8.setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

const WAITS_BETWEEN_WEIGHINGS = 1000;

function cpuMs(): number {
  const {user, system} = process.cpuUsage();
  return (user + system) / 1000;
}

function heapMb(): number {
  collectGarbage();
  return process.memoryUsage().heapUsed / 2 ** 20;
}

/** Times what the phone does between two waits; the server's share of the process is left out. */
export class Stretches {
  heapGrowth = 0;
  private times: number[] = [];
  private heapBefore = heapMb();
  private since = {wall: performance.now(), cpu: cpuMs()};

  async wait<T>(work: () => Promise<T>): Promise<T> {
    // On a busy machine the clock runs on without us, and the processor's time counts other threads.
    this.times.push(Math.min(performance.now() - this.since.wall, cpuMs() - this.since.cpu));
    if (this.times.length % WAITS_BETWEEN_WEIGHINGS === 0) {
      this.heapGrowth = Math.max(this.heapGrowth, heapMb() - this.heapBefore);
    }
    try {
      return await work();
    } finally {
      this.begin();
    }
  }

  /** Growth counts from here. */
  weigh(): void {
    this.heapBefore = heapMb();
    this.heapGrowth = 0;
  }

  begin(): void {
    this.since = {wall: performance.now(), cpu: cpuMs()};
  }

  /** Those since the last call, shortest first. */
  take(): number[] {
    const {times} = this;
    this.times = [];
    return times.sort((a, b) => a - b);
  }
}

export interface Spent {
  wall: number;
  cpu: number;
}

export async function spentOn(work: () => Promise<unknown>): Promise<Spent> {
  const [wall, cpu] = [performance.now(), cpuMs()];
  await work();
  return {wall: performance.now() - wall, cpu: cpuMs() - cpu};
}
