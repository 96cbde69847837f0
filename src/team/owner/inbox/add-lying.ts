import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {RecordRef} from '#/ledger/crews/origins';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import type {DraftWriteoff} from '#/ledger/output/norm-material';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {appliedGen} from '#/team/owner/apply/journal';
import {standingRecords} from '#/team/owner/apply/standing-records';
import {decisionOn, noteDecision} from './noted-decisions';

/** What the owner has decided about the request, once it is in the books. */
export function carryOutDecision(
  db: Database,
  request: OwnerRequest,
  records: readonly RecordRef[],
  deps: ServiceDeps,
): void {
  const {lying = [], again, ...decision} = decisionOn(db, request.id);
  if (lying.length === 0 && again === undefined) return;
  const {object_id, date} = request;
  // First: where it fails, the next pass still tells the server of the acceptance.
  noteDecision(db, request.id, decision, deps);
  if (again !== undefined && date) acceptRepeated(db, {date, object_id, amount: again}, deps);
  addLying(db, request, records, lying, deps);
}

/**
 * The owner's own correction of the accepted work: the crew's books have nothing of what lies there. What an earlier
 * acceptance of it had taken may have come back with it, and is taken once.
 */
export function addLying(
  db: Database,
  {id}: OwnerRequest,
  records: readonly RecordRef[],
  material: readonly DraftWriteoff[],
  deps: ServiceDeps,
): void {
  if (material.length === 0) return;
  const [work] = standingRecords(db, records, {id, gen: (appliedGen(db, id) ?? 0) + 1});
  const saved = work && getOutputForEdit(db, work.id);
  if (!saved) return;
  const isAdded = (line: Pick<DraftWriteoff, 'material_id'>) =>
    material.some(({material_id}) => material_id === line.material_id);
  const accepted = asSaved(saved);
  const writeoffs = [...accepted.writeoffs.filter(line => !isAdded(line)), ...material];
  updateOutput(db, saved.output.id, {...accepted, writeoffs}, deps);
}
