import {router} from 'expo-router';
import {HeaderButton} from '#/ui/tabs/HeaderButton';
import {useWorkspace} from '#/ui/workspace/context';
import {useBrigadeMap} from './useBrigadeMap';

/** Leads to the crews, and tells whether any work on the owner's objects; only when signed in. */
export function WorkspaceChip() {
  const {account} = useWorkspace();
  const crewsWork = [...useBrigadeMap().values()].some(crews => crews.length > 0);
  if (account === null) return null;
  return (
    <HeaderButton
      icon={crewsWork ? 'users' : 'user'}
      tinted={crewsWork}
      label={crewsWork ? 'На объектах работают бригады. Открыть «Бригада»' : 'Открыть «Бригада»'}
      onPress={() => router.push('/brigade')}
    />
  );
}
