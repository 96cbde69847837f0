/*
 * Shows one object of a team space to a member. Both ids from the address go to ScreenOf as well
 * as to the screen.
 */
import {useLocalSearchParams} from 'expo-router';
import {MemberObjectScreen} from '#/crews/records/MemberObjectScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function MemberObjectRoute() {
  const params = useLocalSearchParams<{space: string; object: string}>();
  return (
    <ScreenOf ids={[params.space, params.object]}>
      <MemberObjectScreen {...params} />
    </ScreenOf>
  );
}
