/*
 * Connects the account screen to the current workspace, whose database and account serve its
 * callbacks, and passes the route's via and back parameters through.
 */
import {useLocalSearchParams} from 'expo-router';
import {AccountScreen} from '#/account/AccountScreen';
import {forgetCloudLocal} from '#/backup/cloud/cloud-backup';
import {onlyHereText} from '#/backup/only-here';
import {seedDeps} from '#/db/app-db';
import {forgetTeamAccount} from '#/team/hosts/deleted-account';
import {OthersBooksCard} from '#/team/hosts/OthersBooksCard';
import {openAllForCabinet} from '#/team/hosts/open-for-cabinet';
import {useWorkspace} from '#/ui/workspace/context';

export default function AccountRoute() {
  const {via, back} = useLocalSearchParams<{via?: string; back?: string}>();
  const {db, account} = useWorkspace();
  // Runs on deletion. The team part needs an account to work on, so it is skipped when the
  // workspace has none.
  const forget = () => {
    forgetCloudLocal();
    if (account !== null) forgetTeamAccount(db, account, seedDeps);
  };
  return (
    <AccountScreen
      via={via}
      back={back}
      othersBooks={<OthersBooksCard />}
      onDeleted={forget}
      onlyHere={() => onlyHereText(db)}
      onComputerApproved={openAllForCabinet}
    />
  );
}
