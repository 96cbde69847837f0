import type {ReactNode} from 'react';
import {useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {OfferGroup} from '#/ledger/prices/object-offer';
import {
  applyObjectOffer,
  buildObjectOffer,
  keepObjectPrices,
  setAllOffer,
  workInOffer,
} from '#/ledger/prices/object-offer';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {attempt} from '#/ui/errors/show-error';
import {OfferSheet} from './OfferSheet';

/** Gets the number of object prices that were updated. */
type OfferDone = (count: number) => void;

type ObjectPriceOffer = {
  /** Asks nothing when no object could take over any of the new prices. */
  offer: (updates: readonly PriceUpdate[], done?: OfferDone, ticked?: boolean) => void;
  sheet: ReactNode;
};

/** After default prices have changed: offers to carry them to objects. */
export function useObjectPriceOffer(db: Database): ObjectPriceOffer {
  const [groups, setGroups] = useState<readonly OfferGroup[]>([]);
  const waiting = useRef<OfferDone>(undefined);

  const finish = (count: number) => {
    const done = waiting.current;
    // A second press can come before the sheet is gone.
    waiting.current = undefined;
    setGroups([]);
    done?.(count);
  };
  const apply = ({withRecorded}: {withRecorded: boolean}) => {
    let count = 0;
    const isApplied = attempt(() => {
      count = applyObjectOffer(db, groups, seedDeps, {withRecorded});
      keepObjectPrices(db, groups, seedDeps);
    });
    if (isApplied) finish(count);
  };
  const decline = () => {
    attempt(() => keepObjectPrices(db, setAllOffer(groups, false), seedDeps));
    finish(0);
  };
  return {
    offer: (updates, done, ticked = true) => {
      waiting.current = done;
      let offered: OfferGroup[] = [];
      attempt(() => {
        offered = buildObjectOffer(db, updates);
      });
      if (offered.length > 0) setGroups(ticked ? offered : setAllOffer(offered, false));
      else finish(0);
    },
    sheet: groups.length > 0 && (
      <OfferSheet
        groups={groups}
        recorded={workInOffer(db, groups)}
        onChange={setGroups}
        onApply={apply}
        onClose={decline}
      />
    ),
  };
}
