import {useState} from 'react';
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
  const {busy, opened, session, progress, ...price} = usePriceImport(pending);
  const {offer, sheet} = useObjectPriceOffer(useWorkspaceDb());

  const [saved, setSaved] = useState<ImportOutcome[]>([]);
  const holdsRead = chosen.files.length > 0 && progress !== null && (busy || progress.done > 0);
  // The review asks for itself.
  useLossQuestion(holdsRead && !opened, READING_LOST);

  const save = (outcome: ImportOutcome) => {
    const {rest} = outcome;
    if (!rest) return finish([...saved, outcome]);
    setSaved([...saved, outcome]);
    appAlert('Не всё сохранилось', leftToAnswer(rest.rows));
  };
  const cancel = () => (saved.length > 0 ? finish(saved) : price.close());
  const finish = (outcomes: readonly ImportOutcome[]) => {
    const outcome = outcomes.reduce(joinOutcomes);
    price.finish();
    setSaved([]);
    offer(outcome.updates, onObjects =>
      appAlert('Прайс обновлён', importSummary(outcome, onObjects), [
        {text: 'Готово', onPress: () => leave('/settings/prices')},
      ]),
    );
  };
  return (
    <>
      {opened ? (
        <ImportReview
          key={saved.length}
          {...opened}
          plan={saved.at(-1)?.rest ?? opened.plan}
          isRest={saved.length > 0}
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
