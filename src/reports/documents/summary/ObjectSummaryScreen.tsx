/*
 * Shows what the full summary of an object contains and offers it as PDF or Excel. Both buttons go
 * through the same `share`, which supplies `busy`; while it is set, neither can be pressed.
 */
import {nowIso} from '#/db/app-db';
import {useSharing} from '#/reports/documents/useSharing';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {ObjectSummary} from './object-summary';
import {buildObjectSummary} from './object-summary';
import {shareObjectSummaryPdf, shareObjectSummaryXlsx} from './summary-files';

export function ObjectSummaryScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  const {busy, share} = useSharing();
  // Returns the press handler for one format. The summary is built inside the callback, so the
  // database is read on the press and not on render, and each export gets the records and the time
  // of that moment. Both formats start from the same buildObjectSummary and differ only in `way`.
  const shareBy = (way: (summary: ObjectSummary) => Promise<void>) => () =>
    share(() => way(buildObjectSummary(db, id, nowIso())));
  return (
    <Screen>
      <Card>
        <Title>Весь объект в одном документе</Title>
        <Muted>
          За всё время: финансы, работы итогом и по датам, приход и списание материалов, остатки,
          перемещения, многоразовое, движения денег и все отчёты, включая черновики.
        </Muted>
        <Muted>
          Внутренняя сводка для себя: содержит себестоимость и маржу. Перед передачей заказчику
          проверьте состав данных.
        </Muted>
        <Muted>
          PDF и Excel формируются на телефоне без интернета. Учёт и статусы отчётов при выгрузке не
          меняются.
        </Muted>
      </Card>
      <Button
        title={busy ? 'Формирование…' : 'Выгрузить PDF'}
        disabled={busy}
        onPress={shareBy(shareObjectSummaryPdf)}
      />
      <Button
        title="Выгрузить Excel"
        kind="secondary"
        disabled={busy}
        onPress={shareBy(shareObjectSummaryXlsx)}
      />
    </Screen>
  );
}
