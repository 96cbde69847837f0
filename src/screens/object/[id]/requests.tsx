import {useLocalSearchParams} from 'expo-router';
import {ObjectRequestsScreen} from '#/team/owner/screens/ObjectRequestsScreen';

export default function ObjectRequestsRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  return <ObjectRequestsScreen key={id} id={id} />;
}
