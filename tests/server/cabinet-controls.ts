import {randomUUID} from 'node:crypto';
import type {PortalClient} from '#/server/formats/team/cabinet';
import {ownerOf} from '../../stand-in/account/accounts';
import type {Outcome} from '../../stand-in/cabinet/commands';
import {cancelCommand, leaveCommand, outcomeOf} from '../../stand-in/cabinet/commands';
import {issuePairingCode} from '../../stand-in/cabinet/pairing-codes';
import {enterSession, liveSession, openSession} from '../../stand-in/cabinet/sessions';
import {askSignIn} from '../../stand-in/cabinet/sign-in-requests';
import type {Bytes} from '../../stand-in/frame/files';
import type {Services} from '../../stand-in/frame/services';
import {keepSpaceFile} from '../../stand-in/team/space-files';
import {spaceOfAccount} from '../../stand-in/team/spaces';

export const OFFICE_PC = {user_agent: 'Firefox, Windows', ip_net: '203.0.113.0/24'};

/** A browser with the web cabinet open. All but `isIn` raises unless it has been let in. */
export class Computer {
  constructor(
    private readonly services: Services,
    /** Also that of its sign-in request, and of its entry in the owner's list. */
    readonly id: string,
  ) {}

  isIn(): boolean {
    return liveSession(this.services, this.id) !== undefined;
  }

  /** Gives the file's id, for a payload. */
  upload(bytes: Bytes, mime = 'image/jpeg'): string {
    const file = {id: randomUUID(), mime, bytes};
    return keepSpaceFile(this.services.store, this.space(), file).id;
  }

  /** Gives the command's id. */
  leave(kind: string, payload: unknown, id: string = randomUUID()): string {
    leaveCommand(this.services, this.space(), this.id, {id, kind, payload});
    return id;
  }

  cancel(command: string): void {
    cancelCommand(this.services.store, this.space(), command);
  }

  outcome(command: string): Outcome {
    return outcomeOf(this.services.store, this.space(), command);
  }

  private space(): string {
    const {account_id} = enterSession(this.services, this.id);
    const space = spaceOfAccount(this.services.store, account_id);
    if (!space) throw new Error('The account has no team space yet.');
    return space.id;
  }
}

/** Plays the maker's web cabinet. An account is named by its phone number. */
export class CabinetControls {
  constructor(private readonly services: Services) {}

  showCode(client: PortalClient = OFFICE_PC): {code: string; computer: Computer} {
    const {id, code} = issuePairingCode(this.services, client);
    return {code, computer: new Computer(this.services, id)};
  }

  askSignIn(phone: string, client: PortalClient = OFFICE_PC): {number: number; computer: Computer} {
    const {id, number} = askSignIn(this.services, this.accountOf(phone), client);
    return {number, computer: new Computer(this.services, id)};
  }

  /** A computer that the owner has approved by its number before the test began. */
  letIn(phone: string): Computer {
    const id = randomUUID();
    openSession(this.services, this.accountOf(phone), 'number', {id, ...OFFICE_PC});
    return new Computer(this.services, id);
  }

  private accountOf(phone: string): number {
    const account = ownerOf(this.services.store, 'phone', phone);
    if (account === undefined) throw new Error(`There is no account of ${phone}.`);
    return account;
  }
}
