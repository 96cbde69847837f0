import {and, asc, eq, gt, isNull, max, not, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {teamDirty, teamFiles, teamPending, teamQuarantine, teamVersions} from '#/db/schema/team';
import {HEARD} from '#/ledger/crews/heard';
import type {Entity, PendingBatch, WireRecord} from '#/server/formats/team-records';
import {PushResult, RecordId, RemoteRecord} from '#/server/formats/team-records';
import {ENTITY_ORDER, recordKey} from '#/sync/capture/entity-order';
import {syncColumn, syncTable} from '#/sync/capture/fields';
import {checkContent, validateTeamRecord} from '#/sync/capture/record-check';
import type {Clash, QuarantinedRecord, Settles, TeamState} from '#/sync/capture/state';
import {
  noteSilence,
  quarantineInForce,
  readTeamState,
  settlingAs,
  teamQuarantine as listQuarantine,
  teamSpace,
  writeTeamState,
} from '#/sync/capture/state';
import {expectAgain} from '#/sync/files/coming-files';
import {Intake} from '#/sync/pass/pull/intake';
import {applyRows, recountStock} from '#/sync/pass/pull/remote-rows';
import {slicesOf} from '#/sync/pass/pull/slices';
import {TouchedPlaces} from '#/sync/pass/stock/object-stock';
import {ERROR_TEXT_MAX, failureReason} from './failures';
import {checkedBatch, confirms, dropBatch, storedBatch} from './pending-batch';
import type {RecordName} from './versions';
import {knownOf, leaveOutbox, setVersions} from './versions';

/** The user was quicker than the batch; it has to be built anew. */
export class QueueChangedError extends DomainError {
  constructor() {
    super('Очередь изменилась во время подготовки пачки');
  }
}

export interface OutboxRow extends RecordName {
  seq: number;
  body: string;
}

interface OutboxItem {
  record: WireRecord;
  seq: number;
}

export type SetAside = QuarantinedRecord & {seq: number};

export const NO_FAILURE = {
  status: 'ok',
  last_error: null,
  retry_at: null,
  attempts: 0,
  settling: 0,
  clash: null,
};

interface ConflictDetails {
  keepBatch?: boolean;
  clash?: Clash | null;
}

const OUTBOX_ROW = {
  entity: teamDirty.entity,
  id: teamDirty.record_id,
  seq: teamDirty.seq,
  body: teamDirty.body,
};

const cut = (reason: string) => reason.slice(0, ERROR_TEXT_MAX);

/** The record that an outbox row holds; raises when it can't be sent. */
export function outboxRecord(row: OutboxRow): WireRecord {
  const {[HEARD]: _, ...body} = JSON.parse(row.body) as Record<string, unknown>;
  const record = validateTeamRecord(body, true);
  if (recordKey(record) !== recordKey(row)) {
    throw new DomainError('Очередь синхронизации повреждена');
  }
  return record;
}

export function recordFailure(error: unknown): string {
  return failureReason(error, 'Запись не прошла проверку');
}

/** The durable side of sync. Every write is one transaction, and goes through `tx`. */
export class TeamStore {
  /** Something has come or gone: the network is not to blame for what fails now. */
  hasProgressed = false;

  constructor(
    readonly db: Database,
    readonly deps: ServiceDeps,
  ) {}

  /** Raises in a store whose work has been overtaken, as by a restore; this one's never is. */
  requireSameBooks(): void {}

  /** Follows a pull that may have brought something; `isFirst` when the phone had nothing of the space before. */
  pulled(_isFirst: boolean): Promise<void> {
    return Promise.resolve();
  }

  tx<T>(work: (tx: Database) => T): T {
    this.requireSameBooks();
    return immediately(this.db, work);
  }

  state(): TeamState {
    return readTeamState(this.db);
  }

  space(): string {
    this.requireSameBooks();
    const space = teamSpace(this.db);
    if (!space) throw new DomainError('Общий учёт ещё не создан на сервере');
    return space;
  }

  cursor(): number {
    return this.state().cursor;
  }

  /** Reads every version there is. */
  maxVersion(): number {
    const highest = max(teamVersions.revision);
    return this.db.select({highest}).from(teamVersions).get()?.highest ?? 0;
  }

  version(entity: string, id: string, db = this.db): number {
    return knownOf(db, [{entity, id}])[0]!.version;
  }

  /** The whole outbox, checked and in order. A run reads it piecemeal, with `outboxRows`. */
  dirty(): OutboxItem[] {
    const skipped = new Set(this.quarantined().map(recordKey));
    const items: OutboxItem[] = [];
    const unfit: SetAside[] = [];
    for (const row of this.db.select(OUTBOX_ROW).from(teamDirty).all()) {
      try {
        if (!skipped.has(recordKey(row))) items.push({record: outboxRecord(row), seq: row.seq});
      } catch (error) {
        unfit.push({...row, reason: recordFailure(error)});
      }
    }
    this.quarantineAll(unfit);
    const place = ({record}: OutboxItem) => ENTITY_ORDER.indexOf(record.entity);
    return items.sort((a, b) => place(a) - place(b) || a.seq - b.seq);
  }

  /** The next rows of an entity, by id. */
  outboxRows(entity: Entity, afterId: string, limit: number): OutboxRow[] {
    return this.db
      .select(OUTBOX_ROW)
      .from(teamDirty)
      .where(and(eq(teamDirty.entity, entity), gt(teamDirty.record_id, afterId)))
      .orderBy(asc(teamDirty.record_id))
      .limit(limit)
      .all();
  }

  quarantine(entity: string, id: string, seq: number, reason: string): void {
    this.quarantineAll([{entity, id, seq, reason}]);
  }

  quarantineAll(records: readonly SetAside[]): void {
    if (records.length === 0) return;
    const target = [teamQuarantine.entity, teamQuarantine.record_id];
    this.tx(tx => {
      tx.delete(teamQuarantine)
        .where(not(quarantineInForce(tx)))
        .run();
      for (const {entity, id, seq, reason} of records) {
        const set = {seq, reason: cut(reason)};
        tx.insert(teamQuarantine)
          .values({entity, record_id: id, ...set})
          .onConflictDoUpdate({target, set})
          .run();
      }
    });
  }

  quarantined(): QuarantinedRecord[] {
    return listQuarantine(this.db);
  }

  /** The captures that are set aside, by record key. */
  quarantinedSeqs(): Map<string, number> {
    const rows = this.db.select().from(teamQuarantine).where(quarantineInForce(this.db)).all();
    return new Map(rows.map(({entity, record_id: id, seq}) => [recordKey({entity, id}), seq]));
  }

  markSuccess(): void {
    const {status, last_error, retry_at, attempts, settling} = this.state();
    const isClear = status === 'ok' && last_error === null && retry_at === null && attempts === 0;
    // Nearly every step ends here, and a write would wake whoever watches the state.
    if (isClear && !settling) return;
    this.tx(tx => writeTeamState(tx, NO_FAILURE));
  }

  /** Restored books have heard by now what was done since their copy was made, and who else is at work. */
  noteUpToDate(): void {
    if (this.state().restored) this.tx(tx => writeTeamState(tx, {restored: 0}));
    noteSilence(this.db, this.deps.now());
  }

  /** Without any progress between them. */
  failuresInRow(): number {
    return this.hasProgressed ? 0 : this.state().attempts;
  }

  /** Gives the number of failures in a row. */
  markTransient(reason: string, retryAt: string): number {
    return this.tx(tx => {
      const attempts = this.failuresInRow() + 1;
      writeTeamState(tx, {last_error: cut(reason), attempts, retry_at: retryAt});
      return attempts;
    });
  }

  /** A batch that the server may have taken is to be kept: only its own id makes the repeat harmless. */
  markConflict(reason: string, {keepBatch = false, clash = null}: ConflictDetails = {}): void {
    this.tx(tx => {
      const conflict = storedBatch(tx);
      const failure = {status: 'conflict', last_error: cut(reason), retry_at: null, settling: 0};
      writeTeamState(tx, {
        ...failure,
        conflict,
        clash: clash && JSON.stringify([clash.entity, clash.id, clash.deleted]),
      });
      if (!keepBatch) dropBatch(tx);
    });
  }

  clearConflict(): void {
    this.tx(tx => {
      writeTeamState(tx, {...NO_FAILURE, conflict: null, settling: settlingAs('all')});
    });
  }

  /** Nobody has to be asked about edits, and the exchange doesn't wait. */
  settleEdits(): void {
    this.tx(tx => writeTeamState(tx, {settling: settlingAs('edits')}));
  }

  /** For a batch that the server has refused as a whole. */
  forgetPending(): void {
    this.tx(dropBatch);
  }

  pending(db = this.db): PendingBatch | undefined {
    const text = storedBatch(db);
    return text === undefined ? undefined : checkedBatch(JSON.parse(text));
  }

  savePending(stored: PendingBatch): void {
    const checked = checkedBatch(stored);
    const {changes} = checked.batch;
    this.tx(tx => {
      if (hasAny(tx, teamPending)) throw new DomainError('Предыдущая пачка ещё не подтверждена');
      const stands = knownOf(tx, changes).every(
        ({version, waits}, i) => waits && version === changes[i]!.base_revision,
      );
      if (!stands) throw new QueueChangedError();
      tx.insert(teamPending)
        .values({id: 1, batch: JSON.stringify(checked)})
        .run();
    });
  }

  acknowledge(answer: PushResult): void {
    const result = PushResult.parse(answer);
    this.tx(tx => {
      const stored = this.pending(tx);
      if (!stored) throw new DomainError('Нет отправленной пачки');
      if (!confirms(result, stored)) {
        throw new DomainError('Подтверждение не соответствует отправленной пачке');
      }
      const sent = new Map(stored.batch.changes.map(change => [recordKey(change), change]));
      setVersions(
        tx,
        result.saved.map(saved => ({...sent.get(recordKey(saved)), ...saved})),
      );
      leaveOutbox(tx, stored.dirty);
      dropBatch(tx);
    });
    this.hasProgressed = true;
  }

  setVersion(tx: Database, entity: string, id: string, revision: number): void {
    setVersions(tx, [{entity, id, revision}]);
  }

  fileInfo(fileId: string): typeof teamFiles.$inferSelect | undefined {
    return this.db.select().from(teamFiles).where(eq(teamFiles.file_id, fileId)).get();
  }

  fileForUri(uri: string, sha256?: string): string | undefined {
    // Of what a restored copy has in common with the server nobody has compared the content.
    const isSame = or(eq(teamFiles.sha256, sha256 ?? ''), isNull(teamFiles.sha256));
    const content = sha256 === undefined ? undefined : isSame;
    const same = and(eq(teamFiles.local_uri, uri), content);
    return this.db.select({id: teamFiles.file_id}).from(teamFiles).where(same).get()?.id;
  }

  /** A file may move, but an id never changes its content. */
  rememberFile(fileId: string, uri: string, sha256: string): void {
    const file_id = RecordId.parse(fileId);
    if (!uri.startsWith('file://') || !/^[\da-f]{64}$/.test(sha256)) {
      throw new DomainError('Некорректный файл бригады');
    }
    this.tx(tx => {
      const known = this.fileInfo(file_id);
      if (known?.sha256 && known.sha256 !== sha256) {
        throw new DomainError('Нельзя заменить файл бригады');
      }
      if (known?.local_uri === uri && known.sha256) return;
      tx.insert(teamFiles)
        .values({file_id, local_uri: uri, sha256})
        .onConflictDoUpdate({target: teamFiles.file_id, set: {local_uri: uri, sha256}})
        .run();
    });
    this.hasProgressed = true;
  }

  expectFile(fileId: string): void {
    this.tx(tx => expectAgain(tx, fileId));
  }

  /** All of it or nothing. Unless it `settles`, it refuses what was changed on both sides. */
  applyRemote(pulled: readonly RemoteRecord[], cursor: number, settles: Settles = false): void {
    const records = pulled.map(record => checkContent(RemoteRecord.parse(record)));
    if (new Set(records.map(recordKey)).size < records.length) {
      throw new DomainError('Повтор записи в снимке сервера');
    }
    if (records.length === 0 && cursor === this.cursor()) return;
    this.receiving(tx => {
      const reaches = (revision: number) => cursor >= revision;
      const revisions = [this.cursor(), ...records.map(({revision}) => revision)];
      if (!Number.isSafeInteger(cursor) || !revisions.every(reaches)) {
        throw new DomainError('Неверный курсор синхронизации');
      }
      const places = new TouchedPlaces();
      const intake = new Intake(this.deps, settles, places);
      const slices = slicesOf(records);
      for (const slice of slices) intake.survey(tx, slice);
      if (settles) for (const slice of slices) intake.check(tx, slice);
      const wanted = (isWanted = (_: Entity) => true) =>
        slices.filter(({entity}) => isWanted(entity));
      for (const {run} of intake.takings(wanted)) run(tx);
      places.sum(tx, this.deps);
      intake.correct(tx);
      writeTeamState(tx, {cursor});
    });
  }

  /** A transaction that takes pulled records: a pull never runs past an unconfirmed push. */
  receiving(work: (tx: Database) => void): void {
    this.tx(tx => {
      if (hasAny(tx, teamPending)) throw new DomainError('Сначала подтвердите отправленную пачку');
      work(tx);
    });
  }

  localExists(tx: Database, {entity, id}: WireRecord): boolean {
    return hasAny(tx, syncTable(entity), sql`${syncColumn(entity, 'id')} = ${id}`);
  }

  applyRow(tx: Database, record: WireRecord): void {
    applyRows(tx, record.entity, [record]);
  }

  recountStock(tx: Database, materialIds: readonly string[]): void {
    recountStock(tx, materialIds);
  }
}
