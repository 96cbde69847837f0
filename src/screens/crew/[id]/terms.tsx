import {useLocalSearchParams} from 'expo-router';
import {TermsScreen} from '#/crews/rates/TermsScreen';

export default function TermsRoute() {
  return <TermsScreen {...useLocalSearchParams<{id: string}>()} />;
}
