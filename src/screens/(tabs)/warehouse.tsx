/*
 * Hands the route's view and at parameters to the warehouse screen.
 */
import {useLocalSearchParams} from 'expo-router';
import {WarehouseScreen} from '#/shell/warehouse/WarehouseScreen';

export default function WarehouseRoute() {
  return <WarehouseScreen {...useLocalSearchParams<{view?: string; at?: string}>()} />;
}
