/*
 * Draws a crew's rates, with an optional object from the address. ScreenOf gets both ids, the
 * second undefined without an object.
 */
import {useLocalSearchParams} from 'expo-router';
import {RatesScreen} from '#/crews/rates/RatesScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function RatesRoute() {
  const params = useLocalSearchParams<{id: string; object?: string}>();
  return (
    <ScreenOf ids={[params.id, params.object]}>
      <RatesScreen {...params} />
    </ScreenOf>
  );
}
