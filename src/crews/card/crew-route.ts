import {router} from 'expo-router';

/** The card of a new invite takes the place of the screen that made it. */
export function giveWayToCrew(id: string): void {
  router.replace({pathname: '/crew/[id]', params: {id}});
}
