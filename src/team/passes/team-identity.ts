import {z} from 'zod';
import {Listeners} from '#/domain/waiting/listeners';

/** The team account, and the digest of the auth stamp under which the server named it. */
export const CachedIdentity = z.strictObject({
  account: z.int().positive(),
  stamp: z.string().regex(/^[0-9a-f]{64}$/),
});
export type CachedIdentity = z.infer<typeof CachedIdentity>;

export interface IdentityOperations {
  /** The digest of the present sign-in. */
  stamp(): Promise<string>;
  read(): unknown;
  write(identity: CachedIdentity | null): void;
  status(): Promise<{account_id: number | null}>;
}

/** The number of the signed-in account on the team server. Of operations that overlap, the last begun wins. */
export class TeamIdentity {
  private generation = 0;
  private account: number | null = null;
  private readonly listeners = new Listeners();

  constructor(private readonly operations: IdentityOperations) {}

  readonly getSnapshot = (): number | null => this.account;

  readonly subscribe = this.listeners.add;

  set(account: number | null): void {
    if (account === this.account) return;
    this.account = account;
    this.listeners.tell();
  }

  invalidate(): void {
    this.generation++;
    this.set(null);
  }

  async restoreCached(): Promise<void> {
    const generation = ++this.generation;
    const stamp = await this.operations.stamp();
    if (generation === this.generation) this.applyCached(stamp);
  }

  applyCached(stamp: string): void {
    const cached = CachedIdentity.safeParse(this.operations.read()).data;
    this.set(cached?.stamp === stamp ? cached.account : null);
  }

  /** The cached account holds until the server has answered, and stays when it doesn't. */
  async refresh(): Promise<void> {
    const generation = ++this.generation;
    const stamp = await this.operations.stamp();
    if (generation !== this.generation) return;
    this.applyCached(stamp);
    const {account_id: account} = await this.operations.status();
    if ((await this.operations.stamp()) !== stamp || generation !== this.generation) return;
    this.operations.write(account === null ? null : CachedIdentity.parse({account, stamp}));
    this.set(account);
  }
}
