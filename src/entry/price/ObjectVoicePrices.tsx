/*
 * Adapts the shared voice entry of prices to one object and adds a toggle that decides whether new
 * works also go to the default price list. The parent supplies save, which is given the write as a
 * callback and reports whether it succeeded.
 */
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {isForOneCustomer} from '#/domain';
import {applyObjectPriceChanges, listObjectPrice} from '#/ledger/prices/object-price-list';
import type {PriceChange} from '#/ledger/prices/work-types';
import {buildObjectPricesContext} from '#/recognition/contexts';
import type {VoicePricesHost} from '#/recognition/prices/VoicePrices';
import {VoicePrices} from '#/recognition/prices/VoicePrices';
import {Toggle} from '#/ui/kit/Toggle';
import {useWorkspaceDb} from '#/ui/workspace/context';

type ObjectVoicePricesProps = {
  id: string;
  /** Tells whether it could be written. */
  save: (write: () => void) => boolean;
  children: VoicePricesHost;
};

/** Dictated prices that hold for one object. */
export function ObjectVoicePrices({id, save, children}: ObjectVoicePricesProps) {
  const db = useWorkspaceDb();
  // Undefined means that the toggle was not touched; a chosen false is kept by the ?? below.
  const [chosen, setChosen] = useState<boolean>();
  // Until a choice is made, one added work that is not for one customer turns this on for all of
  // them. With no added works, every gives true and the result is false.
  const isForDefault = (added: readonly {name: string; unit: string}[]) =>
    chosen ?? !added.every(isForOneCustomer);
  const inObject = () => new Set(listObjectPrice(db, id).map(line => line.work_type_id));
  const saveDictated = (changes: readonly PriceChange[]) => {
    // Changes without a work_type_id are the new works. They go through the same function as the
    // toggle, so the saved outcome follows the rule that is on display.
    const alsoDefault = isForDefault(changes.filter(({work_type_id}) => !work_type_id));
    return save(() => applyObjectPriceChanges(db, id, changes, {alsoDefault}, seedDeps));
  };
  return (
    <VoicePrices
      hint="Цены только для этого объекта. Знакомые работы получат новую цену, новые - добавятся в объект."
      buildContext={() => buildObjectPricesContext(db, id)}
      inObject={inObject}
      onSave={saveDictated}
      footer={added => (
        <Toggle
          label="Новые работы - и в прайс по умолчанию"
          hint="Для следующих объектов. Цены по умолчанию у знакомых работ не меняются."
          value={isForDefault(added)}
          onChange={setChosen}
        />
      )}
    >
      {children}
    </VoicePrices>
  );
}
