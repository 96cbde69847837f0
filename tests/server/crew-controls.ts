import {approve, reject} from '../../stand-in/crews/decisions';
import {memberCopy} from '../../stand-in/crews/request-views';
import type {Changes, CrewRequest} from '../../stand-in/crews/requests';
import {changeRequest, findRequest, selectRequests} from '../../stand-in/crews/requests';
import {confirmUndo, startUndo} from '../../stand-in/crews/undo';
import type {Services} from '../../stand-in/frame/services';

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

  private step(id: string, changes: (request: CrewRequest) => Changes): void {
    const {store} = this.services;
    const request = findRequest(store, id);
    if (!request) throw new Error(`There is no request ${id}.`);
    changeRequest(store, request, changes(request));
  }
}
