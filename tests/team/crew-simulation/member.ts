/*
 * Plays a crew member: each act draws from the shared dice and does to his phone's database what
 * his app would do. Records, reports and returns are written to the phone, and `pass` runs the
 * sync with the server, while answers to gives and requests for an undo call the server at once.
 * Acts read the database when they run, so they choose among what is there at that moment.
 * `tidyUp` settles what would otherwise stay open at the end, and `recordsOf` lists the live
 * records for the acts here and for the comparison of outcomes.
 */
import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import type {CrewEntity} from '#/ledger/crews/links';
import type {RecordEntry} from '#/ledger/crews/potential';
import {objectRecords} from '#/ledger/crews/potential';
import {isAccepted, recordRevisions} from '#/ledger/crews/revisions';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {reportForPeriod} from '#/reports/records/records';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import {uuid5} from '#/sync/name-ids';
import {noteUndoAsked} from '#/team/member/drafts/undo-asked';
import {pendingHandovers} from '#/ledger/crews/member-handovers';
import {brigadeMaterialId} from '#/team/member/handovers/given-materials';
import {returnable} from '#/team/member/handovers/returns';
import {
  createReturnQueued,
  disputeHandover,
  receiveHandover,
} from '#/team/member/handovers/sync-handovers';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import {passContext} from '#/team/member/pass/pass-context';
import {syncMember} from '#/team/member/pass/sync-member';
import {queueBrigadeReport, withdrawBrigadeReport} from '#/team/member/reports/queue';
import {isActive} from '#/team/member/reports/report-rows';
import type {TestPhone} from '../../server/phone';
import {JPEG} from '../../server/pictures';
import type {Act, App, Crew, Firm} from './actors';
import {CONDUIT, DAYS, march, NORM, withAny} from './actors';

/**
 * Keyed by the entity of a record, so one drawn at random is deleted by the function for its kind.
 * A new entity would need an entry here and a branch in `save`, which takes whatever is neither a
 * purchase nor a write-off for an output.
 */
const REMOVE = {outputs: deleteOutput, purchases: deletePurchase, writeoffs: deleteWriteoff};

/** A member's live records; `object` is the owner's id. */
export function recordsOf(db: Database, space: string, {objects}: Crew) {
  // The phone keeps objects under ids of its own, derived from the space and the owner's id. The
  // owner's id is put on each record because `save` derives the phone's id from it again and
  // compares it with the house's.
  return objects.flatMap(object =>
    objectRecords(db, brigadeObjectId(space, object)).map(record => ({...record, object})),
  );
}

/** A member's pass, and all that he enters on the owner's objects. */
export class MemberApp implements App {
  readonly db;
  readonly acts: Act[];
  /**
   * The phone's id for the owner's cable, not the owner's own id; ledger calls on this phone need
   * this one.
   */
  private readonly cable: string;

  constructor(
    private readonly phone: TestPhone,
    private readonly firm: Firm,
    private readonly crew: Crew,
  ) {
    this.db = phone.db;
    this.cable = brigadeMaterialId(firm.space, firm.materials.cable);
    const pass = {name: 'syncs', odds: 18, waits: true, run: () => this.pass()};
    this.acts = [pass, ...this.recording(), ...this.billing(), ...this.material()];
  }

  /**
   * The context is made anew each time and looks for photos in the phone's files, where
   * `takePhoto` puts them. An error of the sync goes on to the caller, so 'done' is told only of a
   * pass that got through.
   */
  async pass(): Promise<string> {
    const {db, deps, files, client} = this.phone;
    const context = passContext(deps, uri => files.has(uri));
    await syncMember(db, client.team, context);
    return 'done';
  }

  /** He confirms what he is given, and takes back a report that is refused or holds up an edit. */
  async tidyUp(): Promise<void> {
    const {db, deps, client} = this.phone;
    for (const {id} of pendingHandovers(db)) await receiveHandover(db, client.team, id, deps);
    // Drafts whose cancelling has met an error may be held by a report that contains their
    // request.
    const cancels = db.select().from(teamDrafts).where(eq(teamDrafts.status, 'cancelling')).all();
    for (const {report_id, status, error, request_ids} of this.reports()) {
      const holdsUp = cancels.some(row => row.error && request_ids.includes(row.request_id));
      // A queued report goes only if it has an error itself, and a submitted one only if it holds
      // up a cancel. A queued report without an error stays, even if it contains such a request.
      if (status === 'queued' ? error : status === 'submitted' && holdsUp)
        withdrawBrigadeReport(db, report_id, deps);
    }
  }

  private site(object: string): string {
    return brigadeObjectId(this.firm.space, object);
  }

  private reports() {
    return this.db.select().from(brigadeReports).all().filter(isActive);
  }

  private recording(): Act[] {
    const {db, deps, client} = this.phone;
    const {dice, space} = this.firm;
    const records = () => recordsOf(db, space, this.crew);
    const revisions = ({entity, id}: RecordEntry) => recordRevisions(db, entity, id);
    // A record is open while none of its revisions is accepted; one accepted revision is enough to
    // keep it from being edited or deleted here.
    const open = () => records().filter(record => !revisions(record).some(isAccepted));
    const enter = () => {
      const entity = dice.pick(['outputs', 'purchases', 'writeoffs'] as const);
      return this.save(entity, dice.pick(this.crew.objects));
    };
    // The record keeps its object and its kind; day and quantities are drawn again.
    const edit = () =>
      withAny(dice, open(), ({entity, object, id}) => this.save(entity, object, id));
    const remove = () => withAny(dice, open(), ({entity, id}) => REMOVE[entity](db, id, deps));
    const bringBack = () =>
      withAny(dice, listTrash(db, deps), ({id}) => restoreFromTrash(db, id, deps));
    // Goes through accepted revisions, not records, so a record with two of them has two chances.
    // The server is asked first and its answer noted on the phone after that, so a refused request
    // leaves no note.
    const askToUndo = () =>
      withAny(dice, records().flatMap(revisions).filter(isAccepted), async ({request_id}) => {
        noteUndoAsked(db, await client.team.askUnaccept(space, request_id, 'Ошибся'), deps.now());
        return request_id;
      });
    return [
      {name: 'records', odds: 10, run: enter},
      {name: 'edits', odds: 5, run: edit},
      {name: 'deletes', odds: 2, run: remove},
      {name: 'brings back from the trash', odds: 1, run: bringBack},
      {name: 'asks to undo', odds: 5, run: askToUndo},
    ];
  }

  /** A new record, or one in the place of `old`. He uses no more of the owner's cable than he has. */
  private save(entity: CrewEntity, object: string, old?: string): string | undefined {
    const {db, deps} = this.phone;
    const {dice, space, house, garage} = this.firm;
    const object_id = this.site(object);
    const day = march(1 + dice.upTo(DAYS - 1));
    const qty = 2 + dice.upTo(20);
    // With a `qty` of 8 the norm gives 8 × 0.25 = 2 m. If only 1.5 m can still be returned on this
    // object, 1.5 m is used, and with nothing left it is 0, which the branches below must handle.
    const used = {
      material_id: this.cable,
      qty: Math.min(
        dice.chance(0.5) ? qty * NORM : 2 + dice.upTo(4),
        returnable(db, object_id, this.cable),
      ),
    };
    // The line for the story. For a purchase the cable is only a drawn figure, as nothing of it is
    // booked.
    const told = (id: string) => `${entity} ${id} ${qty}, cable ${used.qty}`;
    if (entity === 'purchases') {
      const cards = cardsByName(db);
      // The card is made with the first purchase and found by its name after that, so later
      // purchases add to the same one.
      const material_id = cards.named(CONDUIT)[0] ?? cards.add(CONDUIT, deps);
      const items = [{material_id, qty, price: 30_01}];
      const purchase = {doc_date: day, object_id, items};
      return told(
        old ? updatePurchase(db, old, purchase, deps) : createManualPurchase(db, purchase, deps),
      );
    }
    if (entity === 'writeoffs') {
      // Without cable there is nothing to write off: no record is made, and on an edit the old one
      // stays as it was.
      if (used.qty === 0) return undefined;
      const writeoff = {...used, object_id, for_date: day};
      return told(
        old ? updateWriteoff(db, old, writeoff, deps) : createManualWriteoff(db, writeoff, deps),
      );
    }
    // Crews work on these two objects, so whatever isn't the house is the garage.
    const {chasing} = object === house.id ? house : garage;
    // `uuid5` gives the same id for the same space and line, so the phone's price line is found
    // from the owner's id without a lookup. An output without cable gets no write-off at all, not
    // one of 0.
    const output = {
      ...{object_id, work_date: day, items: [{object_work_id: uuid5(space, chasing), qty}]},
      writeoffs: used.qty > 0 && dice.chance(0.6) ? [used] : [],
      photo_uris: dice.chance(0.15) ? [this.takePhoto()] : [],
    };
    return told(old ? updateOutput(db, old, output, deps) : createOutput(db, output, deps));
  }

  /**
   * The file must be stored before the record that names it is synced, since the pass asks the
   * phone's files whether the photo exists.
   */
  private takePhoto(): string {
    const {deps, files} = this.phone;
    const uri = `file:///documents/photos/${deps.newId()}.jpg`;
    files.set(uri, JPEG);
    return uri;
  }

  private billing(): Act[] {
    const {db, deps} = this.phone;
    const {dice, space} = this.firm;
    // The period starts on the day of a live record, so there is something to bill. It may end
    // after the last working day: from 2026-03-09 with 3 more days it runs to 2026-03-12.
    const bill = ({object, date}: {object: string; date: string}) => {
      const period = {from: date, to: march(Number(date.slice(-2)) + dice.upTo(3))};
      const id = reportForPeriod(db, this.site(object), period, deps);
      // Joined into one string because `withAny` tells only of results that are text.
      return queueBrigadeReport(db, id, brigadeReportWriter, deps).requestIds.join();
    };
    const withdraw = () =>
      withAny(dice, this.reports(), ({report_id}) => withdrawBrigadeReport(db, report_id, deps));
    return [
      {name: 'reports', odds: 4, run: () => withAny(dice, recordsOf(db, space, this.crew), bill)},
      {name: 'withdraws a report', odds: 1, run: withdraw},
    ];
  }

  private material(): Act[] {
    const {db, deps, client} = this.phone;
    const {dice} = this.firm;
    // About 85 of 100 gives are confirmed and the others disputed. Both go straight to the server.
    const answer = () =>
      withAny(dice, pendingHandovers(db), ({id}) =>
        dice.chance(0.85)
          ? receiveHandover(db, client.team, id, deps)
          : disputeHandover(db, client.team, id, '', deps),
      );
    const giveBack = () => {
      const sites = this.crew.objects.map(object => this.site(object));
      // Objects without returnable cable are dropped before the draw, so the quantity below is
      // never drawn from an empty stock.
      const stocked = sites.filter(site => returnable(db, site, this.cable) > 0);
      return withAny(dice, stocked, object_id => {
        // With 12 m returnable the draw is `upTo(11)`; if that gives 11, all 12 m go back.
        const qty = 1 + dice.upTo(returnable(db, object_id, this.cable) - 1);
        return createReturnQueued(db, {object_id, lines: [{material_id: this.cable, qty}]}, deps);
      });
    };
    return [
      {name: 'answers a give', odds: 10, waits: true, run: answer},
      {name: 'returns', odds: 3, waits: true, run: giveBack},
    ];
  }
}
