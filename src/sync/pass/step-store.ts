import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Pause} from '#/domain/waiting/pause';
import {giveWay} from '#/domain/waiting/pause';
import {sharePriceList} from '#/sync/capture/price-list';
import type {TeamState} from '#/sync/capture/state';
import {forgetIncoming} from '#/sync/pass/pull/incoming';
import {deleteCancelledExpenses} from '#/sync/pass/pull/payout-expenses';
import {bringBackUsed} from '#/sync/pass/rivals/deleted-objects';
import {handOnPhotos} from '#/sync/pass/rivals/kept-photos';
import {handOnKeptTools} from '#/sync/pass/rivals/kept-tools';
import {joinPresetTwins} from '#/sync/pass/rivals/preset-twins';
import {joinRestored} from '#/sync/pass/rivals/restored-twice';
import {keepLeftStock} from '#/sync/pass/stock/left-stock';
import {TeamStore} from './store';

export interface StepDeps extends ServiceDeps {
  pause?: Pause;
}

/** How often the books of a database have been replaced. */
const replacements = new WeakMap<Database, number>();
const replacementsOf = (db: Database) => replacements.get(db) ?? 0;

/** For when the books have been replaced: nothing learned of the old ones is kept or written. */
export function forgetTeamSync(db: Database): void {
  replacements.set(db, replacementsOf(db) + 1);
  forgetIncoming(db);
}

/** Writes only while the books are those that its step began with. */
export class StepStore extends TeamStore {
  private expected: TeamState = this.state();
  private readonly books = replacementsOf(this.db);

  constructor(
    db: Database,
    override readonly deps: StepDeps,
  ) {
    super(db, deps);
  }

  readonly pause: Pause = async () => {
    await (this.deps.pause ?? giveWay)();
    this.requireSameBooks();
  };

  /** After the step itself has changed the space. */
  follow(): void {
    this.expected = this.state();
  }

  isOvertaken(): boolean {
    if (replacementsOf(this.db) !== this.books) return true;
    const {account, space} = this.state();
    if (account !== this.expected.account) return true;
    // Until the server has confirmed one, the crews' screens may claim it or find it, too.
    return this.expected.space_confirmed && space !== this.expected.space;
  }

  override requireSameBooks(): void {
    if (this.isOvertaken()) throw new Error('The books were replaced under the step');
  }

  override async pulled(isFirst: boolean): Promise<void> {
    this.requireSameBooks();
    bringBackUsed(this.db, this.deps);
    await keepLeftStock(this.db, this.deps, this.pause);
    await joinPresetTwins(this.db, this.deps, {isNew: isFirst, pause: this.pause});
    joinRestored(this.db, this.deps);
    handOnKeptTools(this.db);
    handOnPhotos(this.db);
    deleteCancelledExpenses(this.db, this.deps);
    sharePriceList(this.db);
  }
}
