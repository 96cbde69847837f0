import {memberCopy, pricingOf} from '../../stand-in/crews/request-content';
import type {CrewRequest} from '../../stand-in/crews/requests';
import {findRequest, saveRequest, selectRequests} from '../../stand-in/crews/requests';
import type {Services} from '../../stand-in/frame/services';

/** What a test can learn of the crews' requests and do to them, past the routes. */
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

  /** At the prices and terms of this moment. */
  accept(id: string): void {
    const {store, clock} = this.services;
    this.change(id, request => ({
      status: 'approved',
      decided_at: clock.now(),
      frozen: pricingOf(store, request),
    }));
  }

  reject(id: string, reject_reason: string): void {
    const decided_at = this.services.clock.now();
    this.change(id, () => ({status: 'rejected', decided_at, reject_reason}));
  }

  undoAcceptance(id: string): void {
    this.change(id, () => ({status: 'pending', decided_at: null, frozen: null}));
  }

  private change(id: string, changes: (request: CrewRequest) => Partial<CrewRequest>): void {
    const {store} = this.services;
    const request = findRequest(store, id);
    if (!request) throw new Error(`There is no request ${id}.`);
    saveRequest(store, {...request, ...changes(request)});
  }
}
