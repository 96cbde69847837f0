import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {ReviewRow} from '#/domain';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useSave} from '#/ui/hooks/useSave';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useObjectPriceOffer} from '#/widgets/prices/useObjectPriceOffer';
import {applyReviewTx} from './price-import';
import {PriceReview} from './PriceReview';
import {importSummary, templateWarnings} from './review-texts';
import type {SourceNames} from './Variants';

type ImportReviewProps = {
  rows: readonly ReviewRow[];
  files: SourceNames;
  onCancel: () => void;
};

/** Shows what an edited price list would change, saves it and offers the new prices to objects. */
export function ImportReview({rows: planned, files, onCancel}: ImportReviewProps) {
  const db = useWorkspaceDb();
  const [rows, setRows] = useState(planned);
  const [warnings] = useState(() => templateWarnings(planned));
  const {offer, sheet} = useObjectPriceOffer(db);
  const save = useSave(
    () => db.transaction(tx => applyReviewTx(tx, rows, seedDeps)),
    outcome =>
      offer(outcome.updates, onObjects =>
        appAlert('Прайс обновлён', importSummary(outcome, onObjects), [
          {text: 'Готово', onPress: () => leave('/settings/prices')},
        ]),
      ),
  );
  return (
    <>
      <PriceReview
        rows={rows}
        onChange={setRows}
        onSave={save}
        onCancel={onCancel}
        files={files}
        saveTitle="Сохранить в прайс"
        cancelTitle="Загрузить другие файлы"
      >
        <Title>Проверьте, что изменится</Title>
        {warnings.length > 0 && (
          <Card>
            {warnings.map(warning => (
              <Muted key={warning}>{warning}</Muted>
            ))}
          </Card>
        )}
      </PriceReview>
      {sheet}
    </>
  );
}
