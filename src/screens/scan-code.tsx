/*
 * Passes the optional mode to the code scanner as a plain string, not checked here.
 */
import {useLocalSearchParams} from 'expo-router';
import {ScanCodeScreen} from '#/crews/joining/ScanCodeScreen';

export default function ScanCodeRoute() {
  const {mode} = useLocalSearchParams<{mode?: string}>();
  return <ScanCodeScreen mode={mode} />;
}
