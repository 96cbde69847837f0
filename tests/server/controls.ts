import type {AppVersion} from '#/content/app-version';
import type {WireRecord} from '#/server/formats/team-records';
import {phoneNumber} from '../../stand-in/account/addresses';
import {listConsentEvents} from '../../stand-in/account/consents';
import {confirmMaxLogin} from '../../stand-in/account/max-sign-in';
import {listSourceAnswers} from '../../stand-in/account/source-survey';
import type {Pack} from '../../stand-in/content';
import {publishPack} from '../../stand-in/content';
import {listLetters} from '../../stand-in/feedback';
import {digestOf} from '../../stand-in/frame/secrets';
import type {Clock, Services} from '../../stand-in/frame/services';
import {secondsFromNow} from '../../stand-in/frame/services';
import {Store} from '../../stand-in/frame/store';
import {listPushTokens} from '../../stand-in/notify';
import type {FiscalNumbers, FiscalReceipt} from '../../stand-in/recognition/fiscal-receipts';
import {fileFiscalReceipt} from '../../stand-in/recognition/fiscal-receipts';
import type {Fetch} from '../../stand-in/stand-in';
import {API_PATH, createStandIn} from '../../stand-in/stand-in';
import {listRecords, saveRecords} from '../../stand-in/team/changes';
import {listOutputDrafts} from '../../stand-in/team/output-drafts';
import type {SpaceFile} from '../../stand-in/team/space-files';
import {keepSpaceFile, listSpaceFiles, spaceFiles} from '../../stand-in/team/space-files';
import {listSpaces, spaceWithId} from '../../stand-in/team/spaces';
import {publishVersion} from '../../stand-in/versions';
import {CabinetControls} from './cabinet-controls';
import {CrewControls} from './crew-controls';
import type {Target} from './faults';
import {Faults, isTarget} from './faults';
import {ScriptedModel} from './scripted-model';

export const MESSENGER_ORIGIN = 'https://max.example';

export interface SeenRequest {
  method: string;
  /** Under the base address; a customer's page has its whole path. */
  path: string;
  /** With its "?", or empty. */
  query: string;
  headers: Headers;
}

/** A stand-in with all that a test can do to it and learn from it. None of this is a route. */
export class ControlledStandIn {
  readonly faults = new Faults();
  readonly model = new ScriptedModel();
  readonly services: Services;
  readonly crews: CrewControls;
  readonly cabinet: CabinetControls;
  private readonly serve: Fetch;
  private readonly seen: SeenRequest[] = [];
  private readonly codes = new Map<string, string>();
  private maxToken = '';
  private secondsAhead = 0;

  constructor(clock: Clock, store = new Store()) {
    this.services = {
      store,
      clock: {now: () => secondsFromNow(clock, this.secondsAhead)},
      model: this.model,
      deliverCode: ({address, code}) => this.codes.set(address, code),
      tell() {},
      messenger: {linkTo: token => `${MESSENGER_ORIGIN}/login?start=${(this.maxToken = token)}`},
      asksSource: false,
      offersLocalObjects: true,
    };
    this.crews = new CrewControls(this.services);
    this.cabinet = new CabinetControls(this.services);
    this.serve = createStandIn(this.services);
  }

  /** Like the network's: it raises when the connection is lost or the caller gives up. */
  readonly fetch = (url: string, init?: RequestInit): Promise<Response> =>
    new Promise((resolve, reject) => {
      const signal = init?.signal;
      signal?.throwIfAborted();
      const giveUp = () => reject(signal?.reason as Error);
      signal?.addEventListener('abort', giveUp);
      // Node keeps a request's signal for long, and through the listener it would keep the body.
      this.receive(new Request(url, init))
        .finally(() => signal?.removeEventListener('abort', giveUp))
        .then(resolve, reject);
    });

  receive(request: Request): Promise<Response> {
    const {method, headers} = request;
    const {pathname, search} = new URL(request.url);
    const path = pathname.startsWith(API_PATH) ? pathname.slice(API_PATH.length) : pathname;
    this.seen.push({method, path, query: search, headers});
    const fault = this.faults.take(method, path);
    return fault ? fault(request, this.serve) : this.serve(request);
  }

  /** Oldest first, those that met a fault too. */
  requests(target: Target = /^/): SeenRequest[] {
    return this.seen.filter(({method, path}) => isTarget(target, method, path));
  }

  /** For a number or an e-mail address, however it is typed. */
  lastCode(address: string): string {
    const code = this.codes.get(phoneNumber(address) ?? address.trim().toLowerCase());
    if (!code) throw new Error(`No code was sent to ${address}.`);
    return code;
  }

  /** Answers the messenger's bot for the login started last; false when the bot refuses. */
  confirmMax(code: string, phone: string): boolean {
    return confirmMaxLogin(this.services, {token: this.maxToken, code, phone});
  }

  publishPack(pack: Pack): void {
    publishPack(this.services.store, pack);
  }

  /** Null takes the channel's record back. */
  publishVersion(record: AppVersion | null, channel: 'site' | 'rustore' = 'site'): void {
    publishVersion(this.services.store, channel, record);
  }

  /** From now on the tax service knows the receipt whose QR code holds these numbers. */
  fileReceipt(numbers: FiscalNumbers, receipt: FiscalReceipt): void {
    fileFiscalReceipt(this.services.store, numbers, receipt);
  }

  /** As the customer does on the page of the link. */
  acceptLink(url: string, name: string): Promise<Response> {
    return this.postForm(url, {part: 'acceptance', name});
  }

  commentOnLink(url: string, name: string, text: string): Promise<Response> {
    return this.postForm(url, {part: 'comment', name, text});
  }

  letters() {
    return listLetters(this.services.store);
  }

  pushTokens() {
    return listPushTokens(this.services.store);
  }

  consentEvents() {
    return listConsentEvents(this.services.store);
  }

  askSource(): void {
    this.services.asksSource = true;
  }

  sourceAnswers() {
    return listSourceAnswers(this.services.store);
  }

  /** The team spaces of all accounts, oldest first. */
  spaces() {
    return listSpaces(this.services.store);
  }

  /** The latest state of each, by revision, deleted ones too. */
  spaceRecords(space: string) {
    return listRecords(this.services.store, space);
  }

  spaceFiles(space: string) {
    return listSpaceFiles(this.services.store, space);
  }

  outputDrafts(space: string) {
    return listOutputDrafts(this.services.store, space);
  }

  /** As another phone of the account would, but unchecked. */
  writeRecords(space: string, ...records: WireRecord[]): void {
    saveRecords(this.services.store, this.spaceWithId(space), records);
  }

  writeFile(space: string, file: SpaceFile): void {
    keepSpaceFile(this.services.store, space, file);
  }

  /** With all that it holds; the account stays. */
  loseSpace(space: string): void {
    spaceFiles.forgetAccount?.(this.services, this.spaceWithId(space).account_id);
    this.services.store.run('DELETE FROM spaces WHERE id = ?', space);
  }

  /** Its next request gets 401. Without a token, every device's does. */
  forgetToken(token?: string): void {
    this.services.store.run(
      'UPDATE devices SET token_digest = NULL WHERE token_digest = coalesce(?, token_digest)',
      token === undefined ? null : digestOf(token),
    );
  }

  moveClock(seconds: number): void {
    this.secondsAhead += seconds;
  }

  /** Ends the test, and fails it if the model was asked without a script. */
  finish(): void {
    const {unscripted} = this.model;
    if (unscripted.length > 0) throw new Error(`The model had no script for: ${unscripted.join()}`);
  }

  private postForm(url: string, fields: Record<string, string>): Promise<Response> {
    return this.serve(new Request(url, {method: 'POST', body: new URLSearchParams(fields)}));
  }

  private spaceWithId(id: string) {
    return spaceWithId(this.services.store, id);
  }
}
