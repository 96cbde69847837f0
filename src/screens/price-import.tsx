import {useLocalSearchParams} from 'expo-router';
import {PriceImportScreen} from '#/recognition/prices/PriceImportScreen';

export default function PriceImportRoute() {
  const {shared} = useLocalSearchParams<{shared?: string}>();
  return <PriceImportScreen shared={shared === '1'} />;
}
