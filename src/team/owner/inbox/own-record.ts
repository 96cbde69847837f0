import {and, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {refusalOf} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {outputs} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {customerZone} from '#/domain';
import type {RecordRef} from '#/ledger/crews/origins';
import {recordOrigins} from '#/ledger/crews/origins';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {normMaterials, qtyByWork} from '#/ledger/output/norm-material';
import {usedForVolumes} from '#/ledger/output/corrected-material';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import {
  asSaved,
  deleteOutputTx,
  getOutputForEdit,
  takenMaterial,
  updateOutput,
} from '#/ledger/output/output-edits';
import {createOutput, qtyByMaterial} from '#/ledger/output/outputs';
import type {RecordedWork} from '#/ledger/output/recorded-work';
import {isMeasured} from '#/ledger/output/recorded-work';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {recordNow} from '#/ledger/trash/versions';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {workSent} from '#/team/owner/apply/recorded-before';
import {decisionOn, noteDecision} from './noted-decisions';

const savedOf = (db: Database, ids: readonly string[]): OutputForEdit[] =>
  ids.flatMap(id => getOutputForEdit(db, id) ?? []);

const volumesSent = (db: Database, request: OwnerRequest) =>
  qtyByWork(workSent(db, request)?.items ?? []);

/** The owner's own records of a crew's work, if the crew has sent all that they hold of it. */
export function ownRecords(
  db: Database,
  request: OwnerRequest,
  {records}: Pick<RecordedWork, 'records'>,
): readonly string[] {
  const saved = savedOf(db, records);
  // Some may only wait in the same report.
  if (saved.length < records.length) return [];
  const origins = recordOrigins(db, records);
  const own = qtyByWork(saved.flatMap(({items}) => items));
  const isCovered = [...volumesSent(db, request)].every(([work, qty]) =>
    isMeasured(qty, own.get(work) ?? 0),
  );
  return isCovered && !records.some(id => origins.get(id)?.member_id) ? records : [];
}

/** Leaves in the owner's record its other works, with the material of their norms, and gives what it had besides. */
function takeOut(
  tx: Database,
  own: OutputForEdit,
  isSent: (line: WorkVolume) => boolean,
  deps: ServiceDeps,
) {
  const {output, photos} = own;
  const used = takenMaterial(own);
  const items = own.items.filter(line => !isSent(line));
  if (items.length === 0) {
    deleteOutputTx(tx, output.id, deps);
    return {used, photos, part: null};
  }
  const norms = normMaterials(tx, items);
  const writeoffs = used.filter(line => norms.has(line.material_id));
  const of = updateOutput(tx, output.id, {...asSaved(own), items, writeoffs}, deps);
  const taken = used.filter(line => !writeoffs.includes(line));
  const part = {of, items: asSaved(own).items.filter(isSent), writeoffs: taken};
  return {used: taken, photos: [], part};
}

/**
 * Enters a crew's work in the place of what the owner had entered of it, if he wants that. His goes first: both may have
 * used the same material. What only he had of it, the crew's record takes over. Part of the caller's transaction.
 */
export function enterInstead(
  tx: Database,
  request: OwnerRequest,
  enter: (now: string) => RecordRef[],
  deps: ServiceDeps,
): RecordRef[] {
  const {replaced = []} = decisionOn(tx, request.id);
  // An edit since, or another record of the crew, may have left something else in its place.
  const own = savedOf(tx, [...new Set(replaced.map(id => recordNow(tx, 'output', id)))]);
  const next = separateMoments(deps);
  const sent = volumesSent(tx, request);
  const isSent = (line: WorkVolume) => sent.has(line.object_work_id);
  const taken = own.map(record => takeOut(tx, record, isSent, next()));
  const parts = taken.flatMap(({part}) => part ?? []);
  if (own.length > 0) {
    const standing = own.map(({output}) => output.id);
    const decision = {...decisionOn(tx, request.id), replaced: standing, parts};
    noteDecision(tx, request.id, decision, deps);
  }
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
  const entered = own.flatMap(({items}) => items.filter(isSent));
  const used = usedForVolumes(
    tx,
    qtyByMaterial(taken.flatMap(one => one.used)),
    entered,
    accepted.items.filter(line => prices.has(line.object_work_id)),
  );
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
    photo_uris: [...saved.photo_uris, ...taken.flatMap(one => one.photos)],
  };
  updateOutput(tx, accepted.output.id, version, next());
  return made;
}

/** The owner's own records stand again where the acceptance is undone. Part of the caller's transaction. */
export function bringOwnBack(tx: Database, requestId: string, deps: ServiceDeps): void {
  const next = separateMoments(deps);
  // At the moment in which the crew's record went, it would pass for a version of that.
  next();
  const {replaced = [], parts = []} = decisionOn(tx, requestId);
  // Accepted anew, the crew's record comes with another one.
  noteDecision(tx, requestId, {}, deps);
  for (const {of, items, writeoffs} of parts) {
    const standing = recordNow(tx, 'output', of);
    const left = getOutputForEdit(tx, standing);
    if (!left) {
      // Another record of the crew may have taken the place of the rest.
      const rest = findRow(tx, outputs, standing);
      const allow_removed_work_ids = items.map(line => line.object_work_id);
      if (rest) createOutput(tx, {...rest, items, writeoffs, allow_removed_work_ids}, next());
      continue;
    }
    const saved = asSaved(left);
    const whole = {
      items: [...saved.items, ...items],
      writeoffs: [...saved.writeoffs, ...writeoffs],
    };
    updateOutput(tx, left.output.id, {...saved, ...whole}, next());
  }
  const inTrash = and(isOneOf(trash.record_id, replaced), isNull(trash.deleted_at));
  for (const {id} of tx.select({id: trash.id}).from(trash).where(inTrash).all()) {
    // What the books refuse stays there.
    refusalOf(() => restoreFromTrash(tx, id, next()));
  }
}
