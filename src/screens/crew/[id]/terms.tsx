/*
 * Takes the crew id from the address and draws the crew's terms inside ScreenOf, which gets the
 * same id.
 */
import {useLocalSearchParams} from 'expo-router';
import {TermsScreen} from '#/crews/rates/TermsScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function TermsRoute() {
  const params = useLocalSearchParams<{id: string}>();
  return (
    <ScreenOf ids={[params.id]}>
      <TermsScreen {...params} />
    </ScreenOf>
  );
}
