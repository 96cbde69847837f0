import type {ReactNode} from 'react';
import {useEffect, useState} from 'react';
import {finishHandoff} from '#/assistant/handoffs/handoffs';
import {TickSheet} from '#/assistant/prices/TickSheet';
import {seedDeps} from '#/db/app-db';
import {pricePerUnit} from '#/domain';
import {missingObjectWorks, syncObjectPrice} from '#/ledger/prices/object-price-list';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {Body, Muted} from '#/ui/kit/Text';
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
  const offered = () =>
    missingObjectWorks(db, objectId).map(work => ({...work, key: work.work_type_id, on: true}));
  const [lines, setLines] = useState(() => (proposal ? offered() : null));
  const isNothingNew = lines?.length === 0;
  useEffect(() => {
    if (!isNothingNew) return;
    setLines(null);
    appAlert('Прайс', 'Новых работ в прайсе по умолчанию нет - всё уже есть в объекте.');
  }, [isNothingNew]);

  const pull = (only?: ReadonlySet<string>) =>
    attempt(() => {
      const count = syncObjectPrice(db, objectId, seedDeps, only);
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
    pullAll: () => pull(),
    sheet: lines && lines.length > 0 && (
      <TickSheet
        title="Подтянуть из прайса по умолчанию"
        note="Цены - как в прайсе по умолчанию, потом можно поправить. Уже заведённые и убранные работы не трогаю."
        saveTitle="Добавить"
        lines={lines}
        labelOf={work => `${work.name}: ${pricePerUnit(work)}`}
        textsOf={work => (
          <>
            <Body>{work.name}</Body>
            <Muted>{pricePerUnit(work)}</Muted>
          </>
        )}
        onChange={setLines}
        onSave={() => pull(new Set(lines.filter(line => line.on).map(line => line.key)))}
        onClose={() => setLines(null)}
      />
    ),
  };
}
