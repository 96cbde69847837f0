import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {MATERIAL_MISSING} from '#/ledger/buying/purchases';
import {clearManualDraft, readManualDraft} from '#/ledger/output/output-drafts';
import {updateOutput} from '#/ledger/output/output-edits';
import type {OutputLine, OutputMaterial} from '#/ledger/output/outputs';
import {requireVolumes} from '#/ledger/output/outputs';
import {inItsRooms} from '#/ledger/output/same-room';
import {isBegun} from '#/ledger/prices/typed-work';
import {changeWork, enterWork} from '#/reports/sending/owed-by-word';
import {sameData} from '#/ui/hooks/query-runs';
import type {OpenedOutput} from './open-output';
import type {OutputState} from './output-state';
import {outputInput} from './output-state';
import {UNREADABLE} from './output-writeoffs';

const NOT_ADDED = 'Новая работа ещё не в выработке: добавьте её или сотрите её поля';
const DRAFT_GONE = 'Этот черновик уже проведён или изменён на другом экране';

interface FilledForm {
  state: OutputState;
  items: readonly OutputLine[];
  /** The works whose volumes can't be recorded. */
  refused: readonly string[];
  writeoffs: readonly OutputMaterial[];
}

export function postOutput(
  db: Database,
  {mode, edited}: OpenedOutput,
  {state, items, refused, writeoffs}: FilledForm,
  deps: ServiceDeps,
): void {
  if (writeoffs.some(line => line.qty === UNREADABLE)) {
    throw new DomainError('Проверьте количество списания');
  }
  // Without its material the quantity would be dropped, and the stock left as it is.
  if (state.entry.extraWo.some(line => !line.material_id && line.qty.trim())) {
    throw new DomainError(MATERIAL_MISSING);
  }
  requireVolumes(refused);
  const {newWork} = state.entry;
  if (newWork && isBegun(newWork)) throw new DomainError(NOT_ADDED);
  const input = outputInput(state, items, writeoffs, edited);
  // Together, or an app killed in between would offer the posted work once more.
  db.transaction(tx => {
    if (mode === 'new') takeDraft(tx, state, deps);
    if (edited) {
      const {id} = edited.output;
      const update = (books: Database) =>
        void updateOutput(books, id, input, deps, state.move?.plan);
      return changeWork(tx, id, update, deps);
    }
    for (const part of inItsRooms(tx, input)) enterWork(tx, part, deps);
  });
}

/** A new entry is always stored as it is typed: without its draft it has been posted already. */
function takeDraft(tx: Database, {objectId, entry}: OutputState, deps: ServiceDeps): void {
  const draft = objectId && readManualDraft(tx, objectId);
  if (!draft || !sameData(draft.qty, entry.qty)) throw new DomainError(DRAFT_GONE);
  clearManualDraft(tx, objectId, deps);
}
