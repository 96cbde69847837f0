/*
 * Takes the id from the address and draws the brigade's inbox of requests inside ScreenOf, which
 * gets the same id.
 */
import {useLocalSearchParams} from 'expo-router';
import {BrigadeInboxScreen} from '#/crews/requests/BrigadeInboxScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function BrigadeInboxRoute() {
  const params = useLocalSearchParams<{id: string}>();
  return (
    <ScreenOf ids={[params.id]}>
      <BrigadeInboxScreen {...params} />
    </ScreenOf>
  );
}
