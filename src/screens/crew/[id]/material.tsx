/*
 * Takes the crew id from the address and draws the crew's material screen inside ScreenOf, which
 * gets the same id.
 */
import {useLocalSearchParams} from 'expo-router';
import {CrewMaterialScreen} from '#/crews/material/CrewMaterialScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function CrewMaterialRoute() {
  const params = useLocalSearchParams<{id: string}>();
  return (
    <ScreenOf ids={[params.id]}>
      <CrewMaterialScreen {...params} />
    </ScreenOf>
  );
}
