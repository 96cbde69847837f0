import {randomUUID} from 'node:crypto';
import type {PayoutEdit} from '#/server/client/team/settlement-calls';
import {crewsWith} from '../../stand-in/crews/crew';
import {approve, reject} from '../../stand-in/crews/decisions';
import {cancelPayout, createPayouts, editPayout, findPayout} from '../../stand-in/crews/payouts';
import {memberCopy} from '../../stand-in/crews/request-views';
import type {Changes, CrewRequest} from '../../stand-in/crews/requests';
import {changeRequest, findRequest, selectRequests} from '../../stand-in/crews/requests';
import {confirmUndo, startUndo} from '../../stand-in/crews/undo';
import type {Services} from '../../stand-in/frame/services';

type PayoutChanges = Omit<PayoutEdit, 'base_rev'>;
type CabinetPayout = PayoutChanges & {object_id: string; amount: number};

/** What a test can learn of the crews' requests and decide on them without the owner's phone. */
export class CrewControls {
  constructor(private readonly services: Services) {}

  /** From now on members' phones are told to keep no mirrors. */
  withoutLocalObjects(): void {
    this.services.offersLocalObjects = false;
  }

  /** Of all spaces, in order of arrival: what was sent, with the `lines` and `total` of today. */
  requests() {
    const {store} = this.services;
    return selectRequests(store, 'true ORDER BY arrival').map(request => {
      const {lines, total, material_terms} = memberCopy(store, request);
      return {...request, lines, total, material_terms};
    });
  }

  waiting() {
    return this.requests().filter(request => request.status === 'pending');
  }

  accept(id: string): void {
    this.step(id, request => approve(this.services, request));
  }

  reject(id: string, reason: string): void {
    this.step(id, request => reject(this.services, request, reason));
  }

  undoAcceptance(id: string): void {
    this.step(id, startUndo);
    this.step(id, request => confirmUndo(this.services, request, request.apply_gen));
  }

  /** Enters a payout as the web cabinet does, and gives its id. */
  pay(member: string, {pay_date = '2026-03-10', note = '', ...line}: CabinetPayout): string {
    const id = randomUUID();
    const batch = {batch_id: null, pay_date, note, lines: [{id, report_id: null, ...line}]};
    createPayouts(this.services, crewsWith(this.services.store, 'id', member)[0]!, batch, 'lk');
    return id;
  }

  editPayout(id: string, changes: PayoutChanges): void {
    const payout = findPayout(this.services.store, id)!;
    editPayout(this.services, payout, {base_rev: payout.rev, ...changes});
  }

  cancelPayout(id: string, reason: string | null = null): void {
    cancelPayout(this.services, findPayout(this.services.store, id)!, reason);
  }

  private step(id: string, changes: (request: CrewRequest) => Changes): void {
    const {store} = this.services;
    const request = findRequest(store, id);
    if (!request) throw new Error(`There is no request ${id}.`);
    changeRequest(store, request, changes(request));
  }
}
