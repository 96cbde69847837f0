import {and, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {objects} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {formatRub, inRussian, localDay, tellApart} from '#/domain';
import {Listeners} from '#/domain/waiting/listeners';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import {memberHasGiven, TAKE_BACK} from '#/ledger/crews/reserve';
import type {KeloClient} from '#/server/client/kelo-client';
import type {TeamApi} from '#/server/client/team/team-api';
import type {Invite} from '#/server/formats/team/crews';
import {spaceOf} from '#/sync/capture/state';
import {ANOTHERS_BOOKS, ANOTHERS_BOOKS_ADVICE, ensureTeamSpace} from '#/sync/pass/space';
import type {appAlert} from '#/ui/dialogs/app-alert';
import {whereabouts} from '#/widgets/places/place-options';
import {inviteShareText} from './codes';
import {lastCrews, loadCrews} from './crew-list';
import type {CrewRow} from './crew-rows';
import {until} from './crew-rows';

export interface OwnerPhone {
  db: Database;
  deps: ServiceDeps;
  /** None while nobody is signed in. */
  session: {account: number; client: KeloClient} | null;
  showError: (error: unknown) => void;
  appAlert: typeof appAlert;
  share: (text: string) => void;
  /** Accepted work of these crews on these objects that they have yet to report. */
  unbilledWork: (crews: readonly string[], objects: readonly string[]) => Money;
}

interface OwnerTeamState {
  space: string | null;
  /** As they were last loaded, where the first load fails. */
  rows: readonly CrewRow[];
  /** The day on which the rows were loaded, or null without any. */
  loadedOn: string | null;
  /** Undefined until the first load. */
  ownerName: string | null | undefined;
  busy: boolean;
  loaded: boolean;
  /** Why the list couldn't be loaded, and what to do about it. */
  loadError: string | null;
}

export interface TeamObject {
  id: string;
  name: string;
}

type Done = () => void;
type Created = (inviteId: string) => void;
type OnServer = (api: TeamApi, space: string) => Promise<unknown>;

const REVOKE_TEXT =
  'Бригада больше не увидит объекты. Её непринятые записи останутся у вас: их можно принять или отклонить.';
const stillGivenText = (after: 'отзыва' | 'этого') =>
  `У бригады остался выданный вами материал. После ${after} закройте его: ${TAKE_BACK}.`;

const CANCEL = {text: 'Отмена', style: 'cancel'} as const;

const unbilledText = (amount: Money) =>
  `Принято без отчёта: ${formatRub(amount)}. Без доступа бригада не пришлёт отчёт по этой работе - сначала дождитесь его.`;

function adviceOn(error: unknown): string {
  if (!(error instanceof DomainError)) return 'Проверьте связь.';
  return error.message === ANOTHERS_BOOKS ? ANOTHERS_BOOKS_ADVICE : error.message;
}

/** The objects that can be shown to a crew, by name. */
export function teamObjects(db: Database): TeamObject[] {
  const {id, name, customer_name, address, shared_at, deleted_at} = objects;
  const shared = db
    .select({id, name, customer_name, address})
    .from(objects)
    .where(and(isNotNull(shared_at), isNull(deleted_at)))
    .all();
  return tellApart(shared, whereabouts).sort((a, b) => inRussian(a.name, b.name));
}

/** The crews of one account as one screen sees them, and all that the owner does to them. */
export class OwnerTeam {
  private state: OwnerTeamState;
  private readonly listeners = new Listeners();
  private isShown = true;
  /** The invite whose answer hasn't come: asked for again, it goes under the same id. */
  private unanswered: {key: string; id: string} | null = null;

  constructor(private readonly phone: OwnerPhone) {
    this.state = {
      space: phone.session && spaceOf(phone.db, phone.session.account),
      rows: [],
      loadedOn: null,
      ownerName: undefined,
      busy: false,
      loaded: false,
      loadError: null,
    };
  }

  readonly getSnapshot = (): OwnerTeamState => this.state;

  readonly subscribe = this.listeners.add;

  /** Answers that come while it isn't shown are dropped. */
  setShown(isShown: boolean): void {
    this.isShown = isShown;
  }

  /** A failure is told by `loadError` alone. What was loaded last shows then, and no sooner: a crew may have changed. */
  async loadOnFocus(): Promise<void> {
    if (!this.phone.session) return;
    await this.reload().catch((error: unknown) => {
      const known = this.state.loaded ? null : lastCrews(this.phone.db, this.state.space);
      this.set({loadError: adviceOn(error), ...(known && {rows: known.rows, loadedOn: known.day})});
    });
  }

  readonly api = (): TeamApi => this.session().client.team;

  /** Asks the books every time: sync may have rebuilt the space since. */
  readonly ensureSpace = async (): Promise<string> => {
    const {db, deps} = this.phone;
    const {client, account} = this.session();
    const space = await ensureTeamSpace(db, client.razu, account, () => deps.newId());
    if (space !== this.state.space) this.set({space});
    return space;
  };

  /** One at a time: while another runs, it does nothing. Its failure becomes a dialog. */
  readonly task = async (action: () => Promise<unknown>): Promise<void> => {
    if (this.state.busy || !this.isShown) return;
    this.set({busy: true});
    try {
      await action();
    } catch (error) {
      if (this.isShown) this.phone.showError(error);
    } finally {
      this.set({busy: false});
    }
  };

  /** A task of one call, whose answer is taken while the screen is shown. */
  readonly ask = <T>(
    call: (api: TeamApi, space: string) => Promise<T>,
    take: (answer: T) => unknown,
  ): Promise<void> =>
    this.task(async () => {
      const answer = await call(this.api(), await this.ensureSpace());
      if (this.isShown) await take(answer);
    });

  readonly load = (): Promise<void> => this.task(() => this.reload());

  readonly saveOwnerName = (name: string, done?: Done): Promise<void> =>
    this.ask(
      (api, space) => api.setOwnerName(space, name),
      saved => {
        this.set({ownerName: saved.owner_name});
        done?.();
      },
    );

  readonly createInvite = (
    name: string,
    objectIds: readonly string[],
    created: Created,
    color: number | null = null,
  ): Promise<void> =>
    this.ask(
      (api, space) => {
        const key = JSON.stringify([[...objectIds].sort(), name.trim(), color]);
        if (this.unanswered?.key !== key) this.unanswered = {key, id: this.phone.deps.newId()};
        return api.invite(space, this.unanswered.id, objectIds, name.trim(), color);
      },
      invite => {
        this.unanswered = null;
        return this.handOut(invite, name.trim(), created);
      },
    );

  /** The old code stops working first, since it holds one of the few places. */
  readonly reissueInvite = (
    {id, label}: CrewRow,
    objectIds: readonly string[],
    created: Created,
  ): Promise<void> =>
    this.ask(
      async (api, space) => {
        await api.revokeInvite(space, id);
        return api.invite(space, this.phone.deps.newId(), objectIds, label);
      },
      invite => this.handOut(invite, label, created),
    );

  readonly rename = ({id, kind}: CrewRow, name: string, done?: Done): Promise<void> =>
    this.change(
      (api, space) => api[kind === 'invite' ? 'renameInvite' : 'rename'](space, id, name.trim()),
      done,
    );

  readonly recolor = ({id, kind}: CrewRow, color: number, done?: Done): Promise<void> =>
    this.change(
      (api, space) => api[kind === 'invite' ? 'recolorInvite' : 'recolor'](space, id, color),
      done,
    );

  readonly setScope = async (
    row: CrewRow,
    objectIds: readonly string[],
    done?: Done,
  ): Promise<void> => {
    const save = () => this.change((api, space) => api.scope(space, row.id, objectIds), done);
    const closed = row.objects.filter(id => !objectIds.includes(id));
    const warnings = this.leftOpen(row, closed);
    if (warnings.length === 0) return save();
    this.phone.appAlert(`Закрыть доступ «${row.label}»?`, warnings.join('\n\n'), [
      CANCEL,
      {text: 'Закрыть', style: 'destructive', onPress: () => void save()},
    ]);
  };

  readonly cancelInvite = ({id}: CrewRow, done?: Done): Promise<void> =>
    this.change((api, space) => api.revokeInvite(space, id), done);

  readonly revoke = (row: CrewRow, done?: Done): void => {
    if (!this.isShown) return;
    const {id, label} = row;
    const texts = [REVOKE_TEXT, ...this.leftOpen(row)];
    this.phone.appAlert(`Отозвать доступ «${label}»?`, texts.join('\n\n'), [
      CANCEL,
      {
        text: 'Отозвать',
        style: 'destructive',
        onPress: () => void this.change((api, space) => api.revoke(space, id), done),
      },
    ]);
  };

  readonly shareCode = (name: string, code: string, expiresAt: string): void =>
    this.phone.share(inviteShareText(name, code, until(expiresAt), this.state.ownerName ?? null));

  /** What the crew can't settle itself once its objects, or those closed to it, are out of its reach. */
  private leftOpen(row: CrewRow, closed?: readonly string[]): string[] {
    const unbilled = this.unbilledOf(row, closed ?? row.objects);
    return [
      ...(unbilled > 0 ? [unbilledText(unbilled)] : []),
      ...(memberHasGiven(this.phone.db, crewsOfPerson(this.phone.db, row.id), closed)
        ? [stillGivenText(closed ? 'этого' : 'отзыва')]
        : []),
    ];
  }

  /** Also what he did before he joined again. */
  private unbilledOf({account}: CrewRow, objectIds: readonly string[]): Money {
    const his = this.state.rows.filter(row => row.account === account);
    return this.phone.unbilledWork(
      his.map(row => row.id),
      objectIds,
    );
  }

  private session() {
    if (!this.phone.session) throw new Error('Войдите в аккаунт с доступом к Razu');
    return this.phone.session;
  }

  private set(change: Partial<OwnerTeamState>): void {
    this.state = {...this.state, ...change};
    this.listeners.tell();
  }

  private async reload(): Promise<void> {
    const api = this.api();
    const space = await this.ensureSpace();
    const {db, deps} = this.phone;
    const [rows, ownerName] = await Promise.all([
      loadCrews(db, api, space, deps),
      api.ownerName(space),
    ]);
    const loadedOn = localDay(deps.now());
    if (this.isShown) this.set({rows, loadedOn, ownerName, loaded: true, loadError: null});
  }

  private change(call: OnServer, done?: Done): Promise<void> {
    return this.ask(call, async () => {
      await this.reload();
      if (this.isShown) done?.();
    });
  }

  private async handOut(invite: Invite, name: string, created: Created): Promise<void> {
    // The invite is made, whether the list can be read or not.
    await this.reload().catch(() => {});
    if (!this.isShown) return;
    this.shareCode(name, invite.code, invite.expires_at);
    created(invite.id);
  }
}
