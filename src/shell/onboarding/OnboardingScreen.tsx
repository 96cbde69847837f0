import {router} from 'expo-router';
import {useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import type {ObjectInput} from '#/ledger/objects/objects';
import {createObject} from '#/ledger/objects/objects';
import {useSave} from '#/ui/hooks/useSave';
import {FirstObjectPage} from './FirstObjectPage';
import {PricesPage} from './PricesPage';
import {TradesPage} from './TradesPage';

/** Leads a new user to the first object in three pages. */
export function OnboardingScreen() {
  const [page, setPage] = useState<'specialty' | 'prices' | 'object'>('specialty');
  const finish = useSave(
    (object: ObjectInput | null) => object && createObject(appDb, object, seedDeps),
    id => {
      // The tabs take the wizard's place, so that Back never returns to it.
      router.dismissTo('/');
      if (!id) return;
      const card = {pathname: '/object/[id]', params: {id}} as const;
      // Only after that step: a browser's history would take both for one, with the wizard behind it.
      setTimeout(() => router.push(card), 0);
    },
  );
  switch (page) {
    case 'specialty':
      return <TradesPage onPicked={() => setPage('prices')} onSkipped={() => setPage('object')} />;
    case 'prices':
      return <PricesPage onDone={() => setPage('object')} />;
    case 'object':
      return <FirstObjectPage onDone={finish} />;
  }
}
