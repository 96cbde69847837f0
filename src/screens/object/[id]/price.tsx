/*
 * Passes the object id and the optional pull, still a string, to the price screen.
 */
import {useLocalSearchParams} from 'expo-router';
import {ObjectPriceScreen} from '#/entry/price/ObjectPriceScreen';

export default function ObjectPriceRoute() {
  return <ObjectPriceScreen {...useLocalSearchParams<{id: string; pull?: string}>()} />;
}
