/*
 * Leads a price import from choosing files or showing a computer code, through review, to the
 * final summary. `usePriceImport` holds the opened plan, the session and the reading progress, and
 * `useChosenFiles` the files; what is set decides which of three views is drawn. Partial saves
 * gather in `opened.saved` until nothing is left or the user stops, and are then summed up once.
 */
import {listObjects} from '#/ledger/objects/objects';
import {appAlert} from '#/ui/dialogs/app-alert';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {useObjectPriceOffer} from '#/widgets/prices/useObjectPriceOffer';
import type {ImportOutcome} from './apply-import';
import {joinOutcomes} from './apply-import';
import {ComputerCode} from './ComputerCode';
import {FileChoice} from './FileChoice';
import {ImportReview} from './ImportReview';
import {importSummary, leftToAnswer, READING_LOST} from './review-texts';
import {useChosenFiles} from './useChosenFiles';
import {usePriceImport} from './usePriceImport';

type PriceImportScreenProps = {
  /** Takes the files that another app has shared. */
  shared: boolean;
  /** Opens the price list that a computer has sent. */
  pending: boolean;
};

/** Brings a price list from outside into the default one. */
export function PriceImportScreen({shared, pending}: PriceImportScreenProps) {
  const chosen = useChosenFiles(shared);
  const {busy, opened, session, progress, ...price} = usePriceImport(pending, chosen.setRead);
  const db = useWorkspaceDb();
  const {offer, sheet} = useObjectPriceOffer(db);

  // A reading that failed with nothing done has nothing to lose, so leaving then needs no
  // question.
  const holdsRead = chosen.files.length > 0 && progress !== null && (busy || progress.done > 0);
  useLossQuestion(holdsRead && !opened, READING_LOST);

  // A partial save keeps its outcome with `rest` emptied, and the remainder becomes the new plan.
  // Without a remainder the import ends here.
  const save = (outcome: ImportOutcome) => {
    if (!opened) return;
    const {rest} = outcome;
    const saved = [...opened.saved, {...outcome, rest: null}];
    if (!rest) return finish(saved);
    price.change({...opened, plan: rest, saved});
    appAlert('Не всё сохранилось', leftToAnswer(rest.rows));
  };
  // Stopping after a partial save still reports what was saved.
  const cancel = () => (opened?.saved.length ? finish(opened.saved) : price.close());
  // They were shared while an earlier price list was still to be checked.
  const hasFurtherFiles = opened?.savedAt && chosen.files.length > 0;
  // Needs at least one outcome, as `reduce` has no starting value; both callers see to that. The
  // summary waits for the object price offer, whose answer it includes.
  const finish = (outcomes: readonly ImportOutcome[]) => {
    const outcome = outcomes.reduce(joinOutcomes);
    price.finish();
    offer(outcome.updates, onObjects => {
      const {added, replaced, materials, norms} = outcome;
      const isChanged = added + replaced + materials + norms > 0;
      const summary = importSummary(outcome, onObjects, listObjects(db).length > 0);
      appAlert(isChanged ? 'Прайс обновлён' : 'Прайс проверен', summary, [
        {text: 'Готово', onPress: () => hasFurtherFiles || leave('/settings/prices')},
      ]);
    });
  };
  // An opened plan wins over a session. Its key grows with each partial save, so the review starts
  // afresh for the remainder. Progress reaches the file view only if it belongs to this very
  // `files` array.
  return (
    <>
      {opened ? (
        <ImportReview
          key={opened.saved.length}
          opened={opened}
          onChange={price.change}
          onSaved={save}
          onCancel={cancel}
        />
      ) : session ? (
        <ComputerCode
          {...session}
          busy={busy}
          onRenew={price.startComputer}
          onCancel={price.dropSession}
        />
      ) : (
        <FileChoice
          {...chosen}
          busy={busy}
          progress={progress?.files === chosen.files ? progress : null}
          onComputer={price.startComputer}
          onCheck={() => price.parse(chosen.files)}
          onCheckRead={() => price.openRead(chosen.files)}
        />
      )}
      {sheet}
    </>
  );
}
