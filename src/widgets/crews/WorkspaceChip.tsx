import {router} from 'expo-router';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {HeaderButton} from '#/ui/tabs/HeaderButton';
import {useWorkspace} from '#/ui/workspace/context';

/** Leads to the crews, and tells whether any work on the owner's objects; only when signed in. */
export function WorkspaceChip() {
  const {db, account} = useWorkspace();
  const [crewsWork] = useDbQuery(() => {
    try {
      return [...readBrigadeMap(db).values()].some(crews => crews.length > 0);
    } catch {
      return false;
    }
  }, [db]);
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
