import {router, useFocusEffect} from 'expo-router';
import {useCallback, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import type {ObjectInput} from '#/ledger/objects/objects';
import {createObject} from '#/ledger/objects/objects';
import {isOnboarded} from '#/ledger/trades/onboarding';
import {useSave} from '#/ui/hooks/useSave';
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
  const finish = useSave(
    (object: ObjectInput | null) => object && createObject(appDb, object, seedDeps),
    id => {
      toTabs();
      if (!id) return;
      const card = {pathname: '/object/[id]', params: {id}} as const;
      // Only after that step: a browser's history would take both for one, with the wizard behind it.
      setTimeout(() => router.push(card), 0);
    },
  );
  // The trade is chosen once, and a reload or the history can lead here again.
  useFocusEffect(
    useCallback(() => {
      if (page === 'specialty' && isOnboarded(appDb)) toTabs();
    }, [page]),
  );
  switch (page) {
    case 'specialty':
      if (isOnboarded(appDb)) return null;
      return (
        <TradesPage
          onPicked={() => setPage('prices')}
          onSkipped={() => setPage('object')}
          onChosenBefore={toTabs}
        />
      );
    case 'prices':
      return <PricesPage onDone={() => setPage('object')} />;
    case 'object':
      return <FirstObjectPage onDone={finish} />;
  }
}
