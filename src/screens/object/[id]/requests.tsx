/*
 * Draws an object's requests inside ScreenOf with the same id. The key starts the screen afresh
 * when the id changes.
 */
import {useLocalSearchParams} from 'expo-router';
import {ObjectRequestsScreen} from '#/crews/requests/ObjectRequestsScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function ObjectRequestsRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  return (
    <ScreenOf ids={[id]}>
      <ObjectRequestsScreen key={id} id={id} />
    </ScreenOf>
  );
}
