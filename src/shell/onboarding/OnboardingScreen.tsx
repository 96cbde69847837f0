import {router, useFocusEffect} from 'expo-router';
import {useCallback, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {hasLive} from '#/db/has-rows';
import {objects} from '#/db/schema/ledger';
import type {ObjectInput} from '#/ledger/objects/objects';
import {createObject} from '#/ledger/objects/objects';
import {isOnboarded} from '#/ledger/trades/onboarding';
import {useSave} from '#/ui/hooks/useSave';
import {openOverTabs} from '#/ui/navigation/over-tabs';
import {useInFront} from '#/ui/navigation/useInFront';
import {FirstObjectPage} from './FirstObjectPage';
import {PricesPage} from './PricesPage';
import {TradesPage} from './TradesPage';

/** The tabs take the wizard's place, so that Back never returns to it. */
function toTabs(): void {
  router.dismissTo('/');
}

/** Leads a new user to the first object in three pages. */
export function OnboardingScreen() {
  const [page, setPage] = useState<'specialty' | 'prices' | 'object'>('specialty');
  const isInFront = useInFront();
  const finish = useSave(
    (object: ObjectInput | null) => object && createObject(appDb, object, seedDeps),
    id => {
      if (!id) return toTabs();
      openOverTabs({pathname: '/object/[id]', params: {id}});
    },
  );
  // The trade is chosen once, and a reload or the history can lead here again.
  useFocusEffect(
    useCallback(() => {
      if (page === 'specialty' && isOnboarded(appDb)) toTabs();
    }, [page]),
  );
  // The account or a crew may have brought some meanwhile.
  const askForObject = () => (hasLive(appDb, objects) ? toTabs() : setPage('object'));
  switch (page) {
    case 'specialty':
      if (isOnboarded(appDb)) return null;
      return (
        <TradesPage
          onPicked={() => setPage('prices')}
          onSkipped={askForObject}
          onBegun={() => isInFront() && toTabs()}
        />
      );
    case 'prices':
      return <PricesPage onDone={askForObject} />;
    case 'object':
      return <FirstObjectPage onDone={finish} />;
  }
}
