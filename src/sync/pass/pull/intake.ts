import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {boughtInstead, settlePlaces} from '#/ledger/buying/place-taken';
import {hasRecords} from '#/ledger/trash/object-tables';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {openForTeamTx} from '#/sync/capture/opening';
import type {Clash, Settles} from '#/sync/capture/state';
import {noteOtherDevice, readTeamState, withoutCapture} from '#/sync/capture/state';
import {expectFiles} from '#/sync/files/coming-files';
import {captureAdopted, dropSame} from '#/sync/pass/copies/adopted-rows';
import {RestoredCopy} from '#/sync/pass/copies/restored-copy';
import {ifAllowed} from '#/sync/pass/if-allowed';
import {Agreement, overruledDifferences} from '#/sync/pass/rivals/agreement';
import {dropOwnLines, refuseRivalLines} from '#/sync/pass/rivals/bill-versions';
import {dropBilledDrafts} from '#/sync/pass/rivals/billed-drafts';
import {trashDeletedWork} from '#/sync/pass/rivals/deleted-work';
import {
  deletedPlacesOf,
  hasUnsentRecords,
  unsentDeletions,
} from '#/sync/pass/rivals/deleted-objects';
import {joinedRecord, takeBothChanges} from '#/sync/pass/rivals/field-changes';
import type {ComingPrice} from '#/sync/pass/rivals/followed-prices';
import {comingPrices, followPrices} from '#/sync/pass/rivals/followed-prices';
import {
  EDITED_IN_PLACE,
  hasUnsentLines,
  isAlike,
  carriesNothing,
  isLater,
  REFIGURED,
  waitingState,
} from '#/sync/pass/rivals/later-change';
import {followLinks} from '#/sync/pass/rivals/rival-links';
import type {SettledClash} from '#/sync/pass/rivals/settled-clashes';
import {isOwnChange, tellSettled} from '#/sync/pass/rivals/settled-clashes';
import {followParent} from '#/sync/pass/rivals/retired-versions';
import type {Overruled} from '#/sync/pass/rivals/rival-versions';
import {RivalVersions} from '#/sync/pass/rivals/rival-versions';
import {reviveDeletedWith, Settlement} from '#/sync/pass/rivals/settlement';
import {laterTwins, retireTwins, takeInTwin} from '#/sync/pass/rivals/twins';
import {followMerges} from '#/sync/pass/stock/merged-records';
import {CorrectedPrices, lackedHere, priceByNews} from '#/sync/pass/stock/corrected-prices';
import type {TouchedPlaces} from '#/sync/pass/stock/object-stock';
import {followInWarehouse, followHeirs, noteElsewhere} from '#/sync/pass/stock/own-warehouse';
import {noteReceived} from '#/sync/pass/stock/received-prices';
import {applyStockRows} from '#/sync/pass/stock/stock-rows';
import {leaveOutbox, newerRecords, setVersions, untoldRecords} from '#/sync/pass/versions';
import type {Arrival} from './arrivals';
import {arrivals, isRestored} from './arrivals';
import {withoutKnownPayouts} from './payout-expenses';
import {applyRows, ClashError} from './remote-rows';
import type {Slice} from './slices';

/**
 * Objects may have lost all that was entered on them, and the lines of a report go by which version of it stands. A
 * restored one stays at the version 0 till then, so that a repeat still knows it for one.
 */
const ADOPTED_LAST: readonly Entity[] = ['objects', 'reports'];

/** What a customer's answer changes in a bill. */
const FOLLOWING = ['link_status', 'accepted_by', 'accepted_at', 'comments_json'];

/** Both phones have heard from a customer, or the same was set on both. */
function isSameEdit(db: Database, record: RemoteRecord): boolean {
  if (record.deleted || !EDITED_IN_PLACE.includes(record.entity)) return false;
  const local = waitingState(db, record);
  const data = Object.entries(record.data).filter(([field]) => !FOLLOWING.includes(field));
  const isSame = local !== null && isAlike({...record, data: Object.fromEntries(data)}, local);
  return isSame && !hasUnsentLines(db, record.id);
}

/** Nobody has to decide what a correction there and one here have made of a later record. */
const isRefigured = ({record, here}: Arrival) =>
  REFIGURED.includes(record.entity) &&
  here !== null &&
  !(here.deleted && record.deleted && !carriesNothing(record));

const recordsIn = (found: readonly Arrival[]) => found.map(({record}) => record);

const idsOf = (records: readonly RemoteRecord[]) => records.map(({id}) => id);

/** One transaction's worth of a pull, and the slice that it takes in. */
interface Taking {
  slice?: Slice;
  isAdopted?: boolean;
  run: (tx: Database) => void;
}

/**
 * Decides what one pull does to the books. All slices go through `survey`, and then come in by
 * `takings`.
 */
export class Intake {
  private readonly copy = new RestoredCopy();
  private readonly prices = new CorrectedPrices();
  private readonly rivals: RivalVersions;
  /** Settles each slice before it is applied, so that nothing in it clashes. */
  private readonly settlement: Settlement | null;
  /** What the user is told once it is settled, by record. */
  private readonly toTell = new Map<string, SettledClash>();
  private readonly agreement = new Agreement();
  /** The purchases that others have changed: whether one stood here until they deleted it. */
  private readonly changed = new Map<string, boolean>();
  /** The work that stood here until others deleted it. */
  private readonly deletedWork: string[] = [];
  private deletedHere: ReadonlyMap<string, string> | null = null;
  /** With what has been corrected or deleted since. */
  private readonly boughtElsewhere = new Set<string>();
  private readonly usedElsewhere: string[] = [];
  private readonly newPrices: ComingPrice[] = [];
  private hasBills = false;

  /** Unless it `settles`, it refuses what was changed on both sides. It notes the places that it touches. */
  constructor(
    private readonly deps: ServiceDeps,
    private readonly settles: Settles,
    private readonly places?: TouchedPlaces,
  ) {
    this.rivals = new RivalVersions(deps, this.prices, (tx, record, overruled) =>
      this.tell(tx, record, overruled),
    );
    this.settlement = settles ? new Settlement(this.rivals) : null;
  }

  needsSurveyOf(db: Database, entity: Entity): boolean {
    return (
      this.settlement !== null || this.copy.needsSurveyOf(entity) || this.agreement.needsSurvey(db)
    );
  }

  survey(db: Database, slice: Slice): void {
    this.settlement?.survey(db, slice);
    this.agreement.survey(db, slice);
    if (!this.copy.needsSurveyOf(slice.entity)) return;
    for (const arrival of arrivals(db, slice)) this.copy.survey(arrival);
  }

  /** Between the survey and the takings: refuses what has changed here too, unless it can be settled. */
  check(db: Database, slice: Slice): void {
    // Whatever the server holds of stock is taken, and summed anew.
    if (slice.entity === 'material_stock') return;
    for (const arrival of arrivals(db, withoutKnownPayouts(db, slice))) {
      if (isRestored(arrival) || arrival.isHeard) continue;
      if (!this.settlement) this.assertNoClash(db, arrival);
      else this.foresee(db, arrival, this.settlement);
    }
  }

  private foresee(db: Database, arrival: Arrival, settlement: Settlement): void {
    const clash = this.clashOf(db, arrival);
    if (!clash || !isOwnChange(db, arrival) || this.agreement.isReached(db, arrival)) return;
    if (clash.deleted && !settlement.isOutlasting(db, arrival)) {
      if (this.settles === 'edits') throw new ClashError(clash);
      return;
    }
    const {entity, id} = arrival.record;
    const differs = this.agreement.differences(db, arrival);
    if (differs.length > 0) this.toTell.set(id, {entity, id, differs});
  }

  /** Where one change gives way to the other. */
  private tell(tx: Database, {entity, id}: RemoteRecord, overruled?: Overruled): void {
    const clash = overruled
      ? {entity, id, differs: overruledDifferences(tx, entity, overruled)}
      : this.toTell.get(id);
    if (clash && clash.differs.length > 0) tellSettled(tx, clash);
  }

  /** In their order. */
  *takings(
    slicesOf: (isWanted?: (entity: Entity) => boolean) => Iterable<Slice>,
  ): Generator<Taking> {
    const adopting = (slice: Slice): Taking => ({
      ...{slice, isAdopted: true},
      run: tx => this.adopt(tx, slice),
    });
    for (const slice of slicesOf()) {
      yield {slice, run: tx => this.apply(tx, slice)};
      if (!ADOPTED_LAST.includes(slice.entity)) yield adopting(slice);
    }
    yield {run: tx => this.finish(tx)};
    for (const slice of slicesOf(entity => ADOPTED_LAST.includes(entity))) yield adopting(slice);
  }

  private apply(tx: Database, slice: Slice): void {
    const {entity, records} = slice;
    const ids = idsOf(records);
    expectFiles(tx, slice);
    this.places?.note(tx, entity, ids);
    if (entity === 'material_stock') applyStockRows(tx, newerRecords(tx, records));
    else if (entity === 'reports') {
      followLinks(tx, arrivals(tx, slice), this.deps, () => this.takeIn(tx, slice));
    } else this.takeIn(tx, withoutKnownPayouts(tx, slice));
    this.places?.note(tx, entity, ids);
  }

  private takeIn(tx: Database, slice: Slice): void {
    const {entity} = slice;
    const settles = this.settlement !== null;
    for (const {record, waits} of arrivals(tx, slice)) {
      if (!waits) continue;
      if (!record.deleted || EDITED_IN_PLACE.includes(entity)) this.tell(tx, record);
      takeBothChanges(tx, record, settles);
    }
    if (entity === 'report_lines') refuseRivalLines(tx, slice, settles);
    this.settlement?.settle(tx, slice);
    const found = arrivals(tx, slice);
    for (const arrival of found) {
      const {record, here, waits} = arrival;
      const isGone = record.deleted && here?.deleted === false && !isRestored(arrival);
      // One that this device has deleted is sent anew where a deletion there has but changed its place in the order.
      if (entity === 'purchases' && (record.deleted || !here?.deleted)) {
        this.changed.set(record.id, isGone);
      }
      if (entity === 'outputs' && isGone) this.deletedWork.push(record.id);
      if (isRestored(arrival)) this.rivals.noteOpen(record, here!);
      else if (waits && !this.settlement && this.agreement.isReached(tx, arrival)) {
        this.rivals.noteOpen(record, here!, {mayJoin: true, areAlike: true});
      }
      // What this phone has made of it may have stayed here, as a payment that belongs to no object.
      else if (here?.deleted && !waits) this.rivals.noteOpen(record, here, {isSent: true});
    }
    const winners = this.winners(tx, found);
    if (winners.length === 0) return;
    const arrived = recordsIn(winners);
    if (entity === 'reports') {
      const replacing = winners.filter(arrival => arrival.waits || isRestored(arrival));
      for (const record of recordsIn(replacing)) dropOwnLines(tx, record);
    }
    this.hasBills ||= entity === 'reports' && arrived.some(({data}) => data.sent_at !== null);
    const later = laterTwins(tx, entity, arrived);
    const records = arrived.map(record =>
      later.has(record) ? {...record, deleted: true} : record,
    );
    const twins = retireTwins(tx, entity, records, {settles});
    const ids = idsOf(records);
    if (entity === 'object_works') this.newPrices.push(...comingPrices(tx, records));
    followInWarehouse(tx, entity, ids, this.deps, () => {
      withoutCapture(tx, () =>
        followMerges(tx, entity, records, this.deps, () => applyRows(tx, entity, records)),
      );
      followParent(tx, entity, ids);
      noteElsewhere(tx, entity, idsOf(recordsIn(winners.filter(({hasRow}) => !hasRow))));
    });
    followHeirs(tx, entity, ids, this.deps);
    noteReceived(tx, entity, ids, this.deps);
    this.prices.noteReceived(entity, ids);
    // What restored books lack was mostly entered on this very device.
    const isOthers = ({here, record}: Arrival) => here === null && !record.deleted;
    const entered = recordsIn(winners.filter(isOthers));
    if (entered.length > 0 && !readTeamState(tx).restored) {
      const times = entered.map(({updated_at}) => updated_at);
      noteOtherDevice(tx, times.sort().at(-1)!, this.deps.now());
      if (entity === 'writeoffs') this.usedElsewhere.push(...idsOf(entered));
      if (entity === 'purchases') {
        const isNew = ({here}: Arrival) => here === null;
        for (const id of idsOf(recordsIn(winners.filter(isNew)))) this.boughtElsewhere.add(id);
      }
    }
    leaveOutbox(tx, recordsIn(winners.filter(({waits}) => waits)));
    const isNew = (arrival: Arrival) => entity !== 'objects' || !isRestored(arrival);
    setVersions(tx, recordsIn(winners.filter(isNew)));
    for (const twin of twins) takeInTwin(tx, twin);
    if (entity === 'objects') for (const winner of winners) this.revive(tx, winner);
  }

  /** An object that a restored copy held as deleted comes back with its price list and reports. */
  private revive(tx: Database, arrival: Arrival): void {
    const {record, here} = arrival;
    if (!isRestored(arrival) || !here!.deleted || record.deleted) return;
    reviveDeletedWith(tx, {...record, updated_at: here!.updated_at});
    openForTeamTx(tx, record.id, this.deps);
  }

  /** Where the phone's row stands, it only takes the revision, and goes to the server. */
  private adopt(tx: Database, {entity, records}: Slice): void {
    const taken = newerRecords(tx, records).filter(record => !this.isOpen(record));
    setVersions(tx, taken);
    captureAdopted(tx, entity, taken, this.deps);
    dropSame(tx, entity, taken);
  }

  /** Until `finish`. */
  isOpen(record: RemoteRecord): boolean {
    return this.rivals.isOpen(record) || (this.settlement?.isPostponed(record) ?? false);
  }

  /** Once the places are summed. */
  correct(tx: Database): void {
    this.prices.settle(tx, this.changed, this.deps);
    const bought = [...this.boughtElsewhere];
    const used = [...untoldRecords(tx, 'writeoffs'), ...lackedHere(tx, bought)];
    priceByNews(tx, bought, used, this.deps);
    priceByNews(tx, untoldRecords(tx, 'purchases'), this.usedElsewhere, this.deps);
    this.rivals.correctPairs(tx);
    for (const id of boughtInstead(tx, bought)) {
      ifAllowed(tx, one => settlePlaces(one, id, this.deps));
    }
    trashDeletedWork(tx, this.deletedWork, this.deps);
    followPrices(tx, this.newPrices, this.deps);
    if (this.hasBills) dropBilledDrafts(tx, this.deps);
  }

  private finish(tx: Database): void {
    this.settlement?.finish(tx);
    this.rivals.settle(tx, this.places);
  }

  private winners(db: Database, found: readonly Arrival[]): Arrival[] {
    this.copy.endSurvey();
    return found.filter(arrival => {
      const {record, waits, here} = arrival;
      if (this.isOpen(record)) return false;
      if (isRestored(arrival)) return !this.copy.keeps(arrival) && !this.isInUse(db, record);
      if (arrival.isHeard) return true;
      if (!this.settlement) this.assertNoClash(db, arrival);
      const needsNobody = waits && this.needsNobody(db, arrival);
      return !(needsNobody && isLater(here!, record));
    });
  }

  private needsNobody(db: Database, arrival: Arrival): boolean {
    return (
      isRefigured(arrival) ||
      isSameEdit(db, arrival.record) ||
      (!this.settlement && this.agreement.isReached(db, arrival))
    );
  }

  /** What was entered on the object since its deletion would vanish with it. */
  private isInUse(db: Database, {entity, id, deleted, updated_at}: RemoteRecord): boolean {
    return entity === 'objects' && deleted && hasRecords(db, id, updated_at);
  }

  private assertNoClash(db: Database, arrival: Arrival): void {
    const clash = this.clashOf(db, arrival);
    if (clash) throw new ClashError(clash);
  }

  private clashOf(db: Database, arrival: Arrival): Clash | null {
    const {record, waits, version, hasRow} = arrival;
    const {entity, id, deleted} = record;
    // A start over leaves no row, and the server may have heard of it though its answer was lost.
    if (deleted && !hasRow) return null;
    if (waits && !this.needsNobody(db, arrival) && !joinedRecord(db, record)) {
      // What an edit replaces goes as well, and nobody has deleted anything.
      return {entity, id, deleted: deleted && EDITED_IN_PLACE.includes(entity)};
    }
    if (entity === 'objects' && deleted && version > 0 && hasUnsentRecords(db, id)) {
      return {entity, id, deleted};
    }
    this.deletedHere ??= unsentDeletions(db);
    const [place] = deletedPlacesOf(this.deletedHere, arrival);
    return place ? {entity: 'objects', id: place} : null;
  }
}
