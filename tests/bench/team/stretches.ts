import v8 from 'node:v8';
import {runInNewContext} from 'node:vm';
import {stopwatch} from '../ledger/timing';

v8.setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

const WAITS_BETWEEN_WEIGHINGS = 1000;

function heapMb(): number {
  collectGarbage();
  return process.memoryUsage().heapUsed / 2 ** 20;
}

/** Times what the phone does between two waits; the server's share of the process is left out. */
export class Stretches {
  heapGrowth = 0;
  private times: number[] = [];
  private heapBefore = heapMb();
  private elapsed = stopwatch();

  async wait<T>(work: () => Promise<T>): Promise<T> {
    this.times.push(this.elapsed());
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
    this.elapsed = stopwatch();
  }

  /** Those since the last call, shortest first. */
  take(): number[] {
    const {times} = this;
    this.times = [];
    return times.sort((a, b) => a - b);
  }
}
