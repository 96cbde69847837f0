/*
 * Copies works from the default price list to an object, either all that are lacking or those
 * ticked in a sheet. The sheet opens only for a proposal; both ways end in `pull`, which reports
 * how many works were added.
 */
import type {ReactNode} from 'react';
import {useEffect, useState} from 'react';
import {finishHandoff} from '#/assistant/handoffs/handoffs';
import type {CheckLine} from '#/assistant/prices/CheckListSheet';
import {CheckListSheet} from '#/assistant/prices/CheckListSheet';
import {seedDeps} from '#/db/app-db';
import {pricePerUnit} from '#/domain';
import {missingObjectWorks, syncObjectPrice} from '#/ledger/prices/object-price-list';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';

type WorkPullProps = {
  objectId: string;
  /** The assistant's proposal to take works over, when it opened the price list. */
  proposal?: string;
};

type WorkPull = {
  /** Takes over all that the object lacks. */
  pullAll: () => void;
  /** Lets the user choose from what was proposed. */
  sheet: ReactNode;
};

/** Brings works of the default price list to an object. */
export function useWorkPull({objectId, proposal}: WorkPullProps): WorkPull {
  const db = useWorkspaceDb();
  // Null means no sheet, and an empty array means the proposal has nothing new. The initialiser
  // runs on the first render only, so a later `proposal` doesn't refill the list.
  const [lines, setLines] = useState<CheckLine[] | null>(() =>
    proposal
      ? missingObjectWorks(db, objectId).map(work => ({
          key: work.work_type_id,
          title: work.name,
          sub: pricePerUnit(work),
          on: true,
        }))
      : null,
  );
  // Ticking a line makes a new array but leaves this boolean as it was, so the effect doesn't run
  // again. Setting null turns it false, and the alert is shown once.
  const isNothingNew = lines?.length === 0;
  useEffect(() => {
    if (!isNothingNew) return;
    setLines(null);
    appAlert('Прайс', 'Новых работ в прайсе по умолчанию нет - всё уже есть в объекте.');
  }, [isNothingNew]);

  const pull = (only?: ReadonlySet<string>) =>
    attempt(() => {
      const count = syncObjectPrice(db, objectId, seedDeps, only);
      // An empty set is truthy, so saving with nothing ticked closes the sheet and finishes the
      // proposal too. If the sync throws, neither happens.
      if (only && proposal) {
        setLines(null);
        finishHandoff(proposal, `добавлено ${count}`);
      }
      appAlert(
        'Прайс',
        count > 0 ? `Добавлено работ: ${count}` : 'Новых работ в прайсе по умолчанию нет',
      );
    });
  return {
    // The wrapper drops its arguments, so a press event can't be taken for `only`.
    pullAll: () => pull(),
    sheet: lines && lines.length > 0 && (
      <CheckListSheet
        title="Подтянуть из прайса по умолчанию"
        note="Цены - как в прайсе по умолчанию, потом можно поправить. Уже заведённые и убранные работы не трогаю."
        saveTitle="Добавить"
        lines={lines}
        onChange={setLines}
        onSave={() => pull(new Set(lines.filter(line => line.on).map(line => line.key)))}
        onClose={() => setLines(null)}
      />
    ),
  };
}
