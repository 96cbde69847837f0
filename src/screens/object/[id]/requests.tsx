import {useLocalSearchParams} from 'expo-router';
import {ObjectRequestsScreen} from '#/crews/requests/ObjectRequestsScreen';

export default function ObjectRequestsRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  return <ObjectRequestsScreen key={id} id={id} />;
}
