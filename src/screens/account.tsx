import {useLocalSearchParams} from 'expo-router';
import {AccountScreen} from '#/account/AccountScreen';

export default function AccountRoute() {
  const {via} = useLocalSearchParams<{via?: string}>();
  return <AccountScreen via={via} />;
}
