/*
 * Puts the profile form, the device card and the AI consent row on one screen. Pulling to refresh
 * asks the server about the account, and a successful answer is handed to the device card along
 * with its time and epoch.
 */
import {useState} from 'react';
import {AiConsentRow, CONSENT_CARD_TITLE} from '#/account/consent/AiConsentRow';
import type {FreshDeviceView} from '#/account/DeviceCard';
import {DeviceCard} from '#/account/DeviceCard';
import {appDb, seedDeps} from '#/db/app-db';
import {keloClient} from '#/server/clients';
import {refreshAccount} from '#/server/identity/account-refresh';
import {authEpoch} from '#/server/identity/account-store';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Title} from '#/ui/kit/Text';
import {otaLabel} from '#/update/script/app-script';
import {ProfileCard} from './ProfileCard';

export function ProfileScreen() {
  const [fresh, setFresh] = useState<FreshDeviceView>();
  const askServer = async () => {
    // Taken before the request, so the time passed on is never later than the moment the server
    // answered.
    const startedAt = Date.now();
    const me = await refreshAccount(appDb, keloClient(), seedDeps);
    // Without an answer the previous view stays; before the first one the card gets undefined.
    if (me) setFresh({me, startedAt, epoch: authEpoch(appDb)});
  };
  const refresh = useScreenRefresh(askServer);
  return (
    <Screen onRefresh={refresh}>
      <ProfileCard />
      <DeviceCard fresh={fresh} scriptLabel={otaLabel()} />
      <Card>
        <Title>{CONSENT_CARD_TITLE}</Title>
        <AiConsentRow />
      </Card>
    </Screen>
  );
}
