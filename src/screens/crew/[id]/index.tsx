/*
 * Takes the crew id from the address and draws the crew's card inside ScreenOf, which gets the
 * same id.
 */
import {useLocalSearchParams} from 'expo-router';
import {CrewScreen} from '#/crews/card/CrewScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function CrewRoute() {
  const params = useLocalSearchParams<{id: string}>();
  return (
    <ScreenOf ids={[params.id]}>
      <CrewScreen {...params} />
    </ScreenOf>
  );
}
