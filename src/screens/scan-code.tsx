import {useLocalSearchParams} from 'expo-router';
import {ScanCodeScreen} from '#/team/crews/joining/ScanCodeScreen';

export default function ScanCodeRoute() {
  const {mode} = useLocalSearchParams<{mode?: string}>();
  return <ScanCodeScreen mode={mode} />;
}
