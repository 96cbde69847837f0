import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import {customerZone, summedQty} from '#/domain';
import type {RecordRef} from '#/ledger/crews/origins';
import {recordOrigins} from '#/ledger/crews/origins';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import {
  asSaved,
  deleteOutputTx,
  getOutputForEdit,
  takenMaterial,
  updateOutput,
} from '#/ledger/output/output-edits';
import type {OutputLine} from '#/ledger/output/outputs';
import {qtyByMaterial} from '#/ledger/output/outputs';
import type {RecordedWork} from '#/ledger/output/recorded-work';
import {isMeasured} from '#/ledger/output/recorded-work';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {workSent} from '#/team/owner/apply/recorded-before';

const savedOf = (db: Database, ids: readonly string[]): OutputForEdit[] =>
  ids.flatMap(id => getOutputForEdit(db, id) ?? []);

const volumes = (lines: readonly OutputLine[]) =>
  summedQty(lines.map(line => [line.object_work_id, line.qty]));

/** The owner's own records of a crew's work, if nothing is lost with them: they may have other work, or more of it. */
export function ownRecords(
  db: Database,
  request: OwnerRequest,
  {records}: Pick<RecordedWork, 'records'>,
): readonly string[] {
  const origins = recordOrigins(db, records);
  const sent = volumes(workSent(db, request)?.items ?? []);
  const own = volumes(savedOf(db, records).flatMap(({items}) => items));
  const isCovered = [...own].every(([work, qty]) => isMeasured(sent.get(work) ?? 0, qty));
  return isCovered && !records.some(id => origins.get(id)?.member_id) ? records : [];
}

const SETTING = 'replaced_by_crews';

/** The owner's own records by request. */
type Replaced = Readonly<Partial<Record<string, readonly string[]>>>;

const replacedBy = (db: Database) => (getJsonSetting(db, SETTING) ?? {}) as Replaced;

/** Noted before the server is told: its answer may get lost, and a later pass then enters the crew's work. */
export function noteReplaced(
  db: Database,
  {id}: Pick<OwnerRequest, 'id'>,
  records: readonly string[],
  deps: ServiceDeps,
): void {
  const {[id]: before, ...others} = replacedBy(db);
  if (records.length > 0) setJsonSetting(db, SETTING, {...others, [id]: records}, deps);
  else if (before) setJsonSetting(db, SETTING, others, deps);
}

/**
 * Enters a crew's work in the place of the owner's own records, if he wants that. They go first: both may have used the
 * same material. What only those have of it, it takes over. Part of the caller's transaction.
 */
export function enterInstead(
  tx: Database,
  request: Pick<OwnerRequest, 'id'>,
  enter: (now: string) => RecordRef[],
  deps: ServiceDeps,
): RecordRef[] {
  const own = savedOf(tx, replacedBy(tx)[request.id] ?? []);
  noteReplaced(tx, request, [], deps);
  const next = separateMoments(deps);
  for (const {output} of own) deleteOutputTx(tx, output.id, next());
  const made = enter(next().now());
  const [accepted] = savedOf(
    tx,
    made.map(({id}) => id),
  );
  if (!accepted || own.length === 0) return made;

  const saved = asSaved(accepted);
  const {note} = accepted.output;
  const room = customerZone(note)
    ? null
    : own.map(one => customerZone(one.output.note)).find(Boolean);
  const prices = new Map(
    own.flatMap(({items}) => items.map(line => [line.object_work_id, line.price])),
  );
  const used = qtyByMaterial(own.flatMap(takenMaterial));
  for (const {material_id} of saved.writeoffs) used.delete(material_id);
  const version = {
    ...saved,
    note: [note, room].filter(Boolean).join(': '),
    items: saved.items.map(line => ({
      ...line,
      price: prices.get(line.object_work_id) ?? line.price,
    })),
    writeoffs: [
      ...saved.writeoffs,
      ...Array.from(used, ([material_id, qty]) => ({material_id, qty})),
    ],
    photo_uris: [...saved.photo_uris, ...own.flatMap(({photos}) => photos)],
  };
  updateOutput(tx, accepted.output.id, version, next());
  return made;
}
