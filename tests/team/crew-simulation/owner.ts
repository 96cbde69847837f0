/*
 * Plays the owner on one of his devices: passes that sync his books and then run the team's tail,
 * and acts that do what his screens offer. Decisions go to the server and are followed by a fresh
 * read of the inbox, while changes to his own records, payouts and gives are written to his
 * database and sent later. The flags and titles of the real screens decide what may be drawn, so
 * an act doesn't try what the app wouldn't offer. `tidyUp` ends the story by freeing, giving and
 * undoing in an order that matters.
 */
import {cancelTitle} from '#/crews/material/crew-material';
import {editBody, startTexts} from '#/crews/requests/edit-form';
import {inboxFlags} from '#/crews/requests/inbox-card';
import {DomainError} from '#/db/domain-error';
import {localDay} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {
  deleteOutput,
  getOutputForEdit,
  takenMaterial,
  updateOutput,
} from '#/ledger/output/output-edits';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {KeloError} from '#/server/errors';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {readTeamState, teamSpace} from '#/sync/capture/state';
import {OwnerTeam} from '#/team/crews/owner-team';
import {acceptRequest, applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {cancelHandover, createHandover} from '#/team/owner/handovers/gives';
import {handoversNeedingOwner, listHandovers} from '#/team/owner/handovers/handover-rows';
import {decideReturn, takeBackRemainder} from '#/team/owner/handovers/returns';
import {syncHandovers} from '#/team/owner/handovers/sync-handovers';
import {inboxViews} from '#/team/owner/inbox/stored-requests';
import {finishUnaccept} from '#/team/owner/inbox/unaccept';
import {isStanding} from '#/team/owner/payouts/payout-rows';
import {cancelPayment, editPayment, listPayments} from '#/team/owner/payouts/payments';
import {planPayout, queuePayout} from '#/team/owner/payouts/payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {OwnerTail} from '#/team/passes/owner-tail';
import {teamSteps} from '#/team/passes/steps';
import {column} from '../../sync/syncing-books';
import type {SyncingPhone} from '../../sync/syncing-phone';
import {applyDepsInMemory, commandDepsInMemory} from '../applying';
import type {Act, App, Crew, Firm} from './actors';
import {OWN_DAY, withAny} from './actors';
import {correctedAmong, sum} from './outcome';

export const OPENS_CREWS = "opens the crews' screen";

/** So begins the supplier of what a crew has bought. */
const BY_CREW = 'Бригада';

/** No sum of work at these shares comes to a price of the owner's. */
const SHARES = [45_00, 60_00, 65_00];

/**
 * Lets go of a `KeloError` alone. Anything else is thrown again, so a bug in the code can't pass
 * for a refusal.
 */
function ignoreRefusal(error: unknown): void {
  if (!(error instanceof KeloError)) throw error;
}

/** The owner's passes, and what his screens let him do with what they show. */
export class OwnerApp implements App {
  readonly db;
  readonly acts: Act[];
  readonly team;
  /**
   * One tail for the passes and for `readInboxAgain`, so both refresh the inbox in the same way.
   */
  private readonly tail: OwnerTail;

  constructor(
    private readonly phone: SyncingPhone,
    private readonly firm: Firm,
  ) {
    const {db, deps, files, client} = phone;
    this.db = db;
    this.team = client.team;
    // Photos and applied files go to the phone's map in memory. The dependencies are built for the
    // space that the tail hands in, as none may be known when the constructor runs.
    this.tail = new OwnerTail(
      {
        ...{db, deps, scopedClient: () => client},
        applyDeps: (api, space) => applyDepsInMemory(deps, files, api, space),
        commandDeps: (api, space) => commandDepsInMemory(deps, files, api, space),
      },
      teamSteps().tail,
    );
    // Only `run` is replaced below; name, odds and `waits` stay. The space is looked up at each
    // run, so these acts begin to work as soon as it is confirmed, and do nothing before.
    const onScreens = [...this.decisions(), ...this.money(), ...this.material()];
    this.acts = [
      {name: 'syncs', odds: 14, waits: true, run: () => this.pass()},
      {name: OPENS_CREWS, odds: 5, run: () => this.openCrews()},
      ...this.ownRecords(),
      // The others open only once the server has confirmed the space.
      ...onScreens.map(act => ({...act, run: () => (teamSpace(db) ? act.run() : undefined)})),
    ];
  }

  /** Where the last one has stopped for good, he presses "Повторить". */
  async pass(): Promise<string> {
    // The argument is true just when the last state was a conflict. If this sync ends in one
    // again, the tail is left out, so no team step runs on books that are out of step with the
    // server.
    const {kind} = await this.phone.sync(readTeamState(this.db).status === 'conflict');
    if (kind !== 'conflict') await this.tail.run(0);
    return kind;
  }

  /** The one screen that asks for the space whether or not a pass has made it yet. */
  private async openCrews(): Promise<string> {
    const {db, deps, client, account} = this.phone;
    // A new screen for each visit, so nothing loaded earlier hides a failure. A `DomainError` is
    // kept as a refusal; other errors show only as 'failed', as a bad network may cause them.
    const screen = new OwnerTeam({
      ...{db, deps, session: {account: account(), client}},
      ...{appAlert() {}, share() {}, unbilledWork: () => 0},
      showError: error => {
        if (error instanceof DomainError) this.firm.refusals.push(error.message);
      },
    });
    await screen.load();
    return screen.getSnapshot().loaded ? 'done' : 'failed';
  }

  /** He frees what undos wait for, gives a crew what it has used beyond its stock, and accepts returns. */
  async tidyUp(isSecondDevice: boolean): Promise<void> {
    const {db, team, firm} = this;
    const {deps} = this.phone;
    // Comes first because conduit that the owner has used up keeps the purchase from being undone.
    for (const id of this.ownWriteoffs()) deleteWriteoff(db, id, deps);
    for (const {id, status} of listHandovers(db)) {
      if (status === 'failed') cancelHandover(db, id, deps);
    }
    // What follows acts on the server's state for the whole space, which both devices share. Done
    // on both, the missing cable would be given twice.
    if (isSecondDevice) return;
    // Opens all objects of each crew again, as 'closes and opens objects' may have left some
    // closed.
    for (const {id, objects} of firm.crews) await team.scope(firm.space, id, objects);
    for (const crew of firm.crews) {
      for (const row of (await team.given(firm.space, crew.id)).rows) {
        // Say 30 m are written off, 5 m returned and 5 m on the way back: 40 m used. Against 25 m
        // received, 5 m in transit and 4 m still queued here, 6 m are missing and are given.
        // Without the queued metres they would be given again on each round.
        const used = row.written_accepted + row.returned + row.returned_pending;
        // A sync that waits for "Повторить" holds a give back until the next round.
        const given = row.received + row.in_transit + this.yetToSend(crew, row.object_id);
        if (used > given) this.give(crew, row.object_id, null, used - given);
      }
    }
    for (const {id} of this.sentReturns()) await decideReturn(db, team, firm.space, id, true, deps);
    // The views below come from stored requests, so the inbox is read first to know what has been
    // accepted or undone meanwhile.
    await this.readInboxAgain();
    const accepted = inboxViews(db).filter(request => {
      const {undoable, undoOpen} = inboxFlags(request);
      return undoable || undoOpen;
    });
    // Worked out once for all accepted requests before the first undo, since it compares sums
    // within a crew and not single requests.
    const corrected = correctedAmong(db, accepted);
    for (const request of accepted) {
      // What an accepted report holds stays as it was billed.
      if (corrected.has(request.id)) await this.undo(request).catch(ignoreRefusal);
    }
  }

  /**
   * Built at each use, for the firm's space; the tail gets its own from the constructor.
   */
  private get applyDeps() {
    const {deps, files, client} = this.phone;
    return applyDepsInMemory(deps, files, client.razu, this.firm.space);
  }

  private ownRecords(): Act[] {
    const {db, deps} = this.phone;
    const {dice, house, conduit: material_id} = this.firm;
    // Writes off the whole own stock of conduit at the house. The date marks the record as the
    // owner's: crews work in March, so `ownWriteoffs` and the comparison of outcomes can tell it
    // from theirs by the day alone.
    const useUp = () => {
      const qty = placeQty(db, material_id, house.id).own;
      const writeoff = {material_id, qty, object_id: house.id, for_date: OWN_DAY};
      return qty > 0 ? createManualWriteoff(db, writeoff, deps) : undefined;
    };
    const putBack = () => withAny(dice, this.ownWriteoffs(), id => deleteWriteoff(db, id, deps));
    const accepted = () => column(db, 'SELECT id FROM outputs WHERE deleted_at IS NULL');
    // The update takes the whole record, so items, photos and material are read and handed back;
    // the note is the one thing changed.
    const rewrite = (id: string) => {
      const {output, items, photos, ...taken} = getOutputForEdit(db, id)!;
      const kept = {items, photo_uris: photos, writeoffs: takenMaterial(taken)};
      return updateOutput(db, id, {...output, ...kept, note: `Этаж ${dice.upTo(9)}`}, deps);
    };
    // If the draw gives 6, each item becomes 6.5. Photos and used material stay as they were, so
    // the cable no longer follows from the volume.
    const remeasure = (id: string) => {
      const {output, items, photos, ...taken} = getOutputForEdit(db, id)!;
      // `isCorrected` knows them by the half.
      const corrected = items.map(item => ({...item, qty: 0.5 + dice.upTo(30)}));
      const kept = {photo_uris: photos, writeoffs: takenMaterial(taken)};
      return updateOutput(db, id, {...output, ...kept, items: corrected}, deps);
    };
    // Only outputs are brought back. The trash also holds the write-offs that `putBack` deletes,
    // and restoring those would use up the conduit again.
    const bringBack = () =>
      withAny(
        dice,
        listTrash(db, deps).filter(({kind}) => kind === 'output'),
        ({id}) => restoreFromTrash(db, id, deps),
      );
    // Finds the crews' purchases by how the supplier begins.
    const bought = () =>
      column(
        db,
        `SELECT id FROM purchases WHERE deleted_at IS NULL AND supplier LIKE '${BY_CREW}%'`,
      );
    // The new supplier keeps that beginning, as in 'Бригада: чек 4'; without it the purchase would
    // drop out of `bought` after one change.
    const rename = (id: string) => {
      const {purchase, items, photos} = getPurchaseForEdit(db, id)!;
      const supplier = `${BY_CREW}: чек ${dice.upTo(9)}`;
      return updatePurchase(db, id, {...purchase, supplier, items, photo_uris: photos}, deps);
    };
    return [
      {
        name: 'notes something on accepted work',
        odds: 4,
        run: () => withAny(dice, accepted(), rewrite),
      },
      {
        name: 'corrects the volume of accepted work',
        odds: 2,
        run: () => withAny(dice, accepted(), remeasure),
      },
      {
        name: 'deletes accepted work',
        odds: 1,
        run: () => withAny(dice, accepted(), id => deleteOutput(db, id, deps)),
      },
      {name: 'brings accepted work back', odds: 1, run: bringBack},
      {
        name: 'notes something on an accepted purchase',
        odds: 4,
        run: () => withAny(dice, bought(), rename),
      },
      {name: 'uses up what crews have bought', odds: 4, run: useUp},
      {name: 'deletes a write-off of his', odds: 2, run: putBack},
    ];
  }

  private ownWriteoffs(): string[] {
    const own = `SELECT id FROM writeoffs WHERE deleted_at IS NULL AND for_date = '${OWN_DAY}'`;
    return column(this.db, own);
  }

  private decisions(): Act[] {
    const {db, team} = this;
    const {space, dice, crews, works} = this.firm;
    type Flags = ReturnType<typeof inboxFlags>;
    // Makes an act of a button in the inbox: `isOffered` says from the flags which requests have
    // it, and `decide` is what pressing it does.
    const decision = (
      name: string,
      odds: number,
      isOffered: (flags: Flags, request: OwnerRequest) => unknown,
      decide: (request: OwnerRequest) => Promise<unknown>,
    ): Act => ({
      ...{name, odds, waits: true},
      run: () => {
        // Read when the act runs, so the choice is among the requests as they are stored then.
        const shown = inboxViews(db).filter(request => isOffered(inboxFlags(request), request));
        // The inbox is read again after a refused decision too, since a refusal often means that
        // the stored request is out of date. The error itself still reaches the caller.
        return withAny(dice, shown, request =>
          decide(request).finally(() => this.readInboxAgain()),
        );
      },
    });
    const setShare = ({id}: Crew) => {
      const share = {mode: 'share', value: dice.pick(SHARES)} as const;
      return team.saveRates(space, id, [{work_type_id: works.chasing, ...share}]);
    };
    // Each object stays open with even odds, so a crew may be left with none until a later draw or
    // `tidyUp` opens them again. `scope` gets the full list of open ones, not a change to it.
    const openSome = async ({id, objects}: Crew) => {
      const open = objects.filter(() => dice.chance(0.5));
      await team.scope(space, id, open);
      return open.join();
    };
    // The conditions overlap: an editable request can be drawn by 'accepts' and by 'corrects', at
    // odds of 12 to 2.
    return [
      decision(
        'accepts',
        12,
        ({editable, postable}) => editable || postable,
        request => acceptRequest(db, team, space, request, this.applyDeps),
      ),
      decision(
        'rejects',
        1,
        ({pending}) => pending,
        ({id}) => team.reject(space, id, 'Не то'),
      ),
      decision(
        'corrects',
        2,
        ({editable}) => editable,
        request => this.correct(request),
      ),
      decision(
        'undoes',
        8,
        ({undoOpen}) => undoOpen,
        id => this.undo(id),
      ),
      decision(
        'undoes unasked',
        1,
        ({undoable}) => undoable,
        id => this.undo(id),
      ),
      decision(
        'keeps',
        3,
        ({asked}) => asked,
        ({id}) => team.keepAccepted(space, id),
      ),
      {name: 'sets a rate', odds: 1, run: () => withAny(dice, crews, setShare)},
      {name: 'closes and opens objects', odds: 4, run: () => withAny(dice, crews, openSome)},
    ];
  }

  /**
   * The server takes the acceptance back first, and the books follow from the request it returns,
   * not from the one shown in the inbox. If the server refuses, the owner's books aren't touched.
   */
  private async undo({id}: OwnerRequest) {
    const {space} = this.firm;
    const request = await this.team.unaccept(space, id);
    return finishUnaccept(this.db, this.team, space, request, this.phone.deps);
  }

  private readInboxAgain(): Promise<void> {
    return this.tail.refreshInbox(0, true);
  }

  private correct(request: OwnerRequest): Promise<unknown> {
    // Quantities are texts here, as in the form. A whole 1 can't be mistaken for the halves of
    // `remeasure`, by which corrected work is known.
    const lines = startTexts(request).map(line => ({...line, qty: '1'}));
    const edit = editBody(this.db, request, {date: request.date, note: request.note ?? '', lines});
    return this.team.ownerEdit(this.firm.space, request.id, edit);
  }

  private money(): Act[] {
    const {db, team} = this;
    const {deps} = this.phone;
    const {space, dice, crews} = this.firm;
    // If the draw gives 250, the amount is 251 × 100 + 1 = 25101. The 1 at the end keeps it from
    // being a round hundred.
    const amount = () => (1 + dice.upTo(900)) * 100 + 1;
    const standing = () => listPayments(db).filter(({parts}) => parts.some(isStanding));

    const decideReport = async () => {
      // A failed sync of payouts is passed over, as the reports to decide on are asked from the
      // server next, and that call does report its errors.
      await syncPayouts(db, team, space, deps).catch(() => {});
      return withAny(dice, await team.memberReports(space), async ({id}) => {
        // About one report in four goes back to the crew. For the others the acceptance must reach
        // the server before `applyApprovedRequests` can bring the approved work into the books.
        if (dice.chance(0.25)) return team.returnReport(space, id, 'Проверьте');
        await team.acceptReport(space, id);
        await applyApprovedRequests(db, team, space, this.applyDeps);
        return 'accepted';
      });
    };
    const pay = async ({id, name, objects}: Crew) => {
      const accepted = await team.allMemberReports(space, 'accepted');
      // The server lists accepted reports of all crews, so those of others are taken out; the
      // payout must be planned on this crew's alone.
      const reports = accepted.filter(report => report.member_id === id);
      const lines = planPayout(db, [id], amount(), reports, dice.pick(objects));
      const pay_date = localDay(deps.now());
      // Only queued here; a later sync of payouts sends it.
      return queuePayout(db, {space, member_id: id, brigade: name, pay_date, lines}, deps);
    };
    return [
      {name: 'decides on a report', odds: 4, waits: true, run: decideReport},
      {name: 'pays', odds: 3, run: () => withAny(dice, crews, pay)},
      {
        name: 'edits a payout',
        odds: 2,
        // `parts[0]!` holds because `standing` keeps only payments with at least one standing
        // part. The whole payment is rewritten from its first part with a new amount.
        run: () =>
          withAny(dice, standing(), ({id, parts}) =>
            editPayment(db, id, {...parts[0]!, amount: amount()}, deps),
          ),
      },
      {
        ...{name: 'cancels a payout', odds: 1, waits: true},
        run: () => withAny(dice, standing(), ({id}) => cancelPayment(db, id, deps)),
      },
    ];
  }

  private material(): Act[] {
    const {db, team} = this;
    const {deps} = this.phone;
    const {space, dice, crews} = this.firm;
    // The source is either null or the very object that the crew works on, so both ways of giving
    // occur.
    const give = (crew: Crew) => {
      const object = dice.pick(crew.objects);
      return this.give(crew, object, dice.pick([null, object]), 5 + dice.upTo(20));
    };
    // `cancelTitle` serves as the test: a handover for which the screen has no title for
    // cancelling isn't drawn.
    const cancel = () =>
      withAny(dice, listHandovers(db).filter(cancelTitle), ({id}) => cancelHandover(db, id, deps));
    const decide = () =>
      withAny(dice, this.sentReturns(), ({id}) =>
        decideReturn(db, team, space, id, dice.chance(0.7), deps),
      );
    const takeBack = ({id, objects}: Crew) =>
      takeBackRemainder(db, team, space, id, dice.pick(objects), deps);
    // Opening the screen syncs the handovers; its result is replaced by an empty text, as the
    // story needs nothing of it.
    const look = () => syncHandovers(db, team, space, deps).then(() => '');
    return [
      {name: 'gives', odds: 5, run: () => withAny(dice, crews, give)},
      {name: 'cancels a give', odds: 1, run: cancel},
      {name: 'decides on a return', odds: 5, run: decide},
      {name: 'takes back', odds: 1, run: () => withAny(dice, crews, takeBack)},
      {name: "opens a crew's material", odds: 3, run: look},
    ].map(act => ({...act, waits: true}));
  }

  private sentReturns() {
    return handoversNeedingOwner(this.db).filter(({kind}) => kind === 'return');
  }

  /**
   * Adds up the lines without looking at the material, which fits as `give` writes cable alone.
   * For `tidyUp` these metres count as given although the server doesn't know of them yet.
   */
  private yetToSend({id}: Crew, object: string): number {
    const gives = listHandovers(this.db, {memberId: id, objectId: object});
    const queued = gives.filter(({status}) => status === 'queued');
    return sum(queued.flatMap(({parsed}) => parsed.map(({qty}) => qty)));
  }

  /**
   * Queues one line of cable from the owner's own part and returns the new id with the metres for
   * the story. Nothing is sent until a sync, so right after it the metres are found by
   * `yetToSend`.
   */
  private give(crew: Crew, object_id: string, source_object_id: string | null, qty: number) {
    const {deps} = this.phone;
    const {space, materials} = this.firm;
    const lines = [{material_id: materials.cable, qty, part: 'own' as const}];
    const to = {space, member_id: crew.id, brigade: crew.name, object_id, source_object_id};
    return `${createHandover(this.db, {...to, lines, date: localDay(deps.now())}, deps)} ${qty} m`;
  }
}
