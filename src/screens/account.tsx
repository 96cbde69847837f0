import {useLocalSearchParams} from 'expo-router';
import {AccountScreen} from '#/account/AccountScreen';
import {forgetCloudLocal} from '#/backup/cloud/cloud-backup';
import {openAllForCabinet} from '#/team/hosts/open-for-cabinet';

export default function AccountRoute() {
  const {via} = useLocalSearchParams<{via?: string}>();
  return (
    <AccountScreen via={via} onDeleted={forgetCloudLocal} onComputerApproved={openAllForCabinet} />
  );
}
