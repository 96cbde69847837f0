import {router} from 'expo-router';
import {useClosing} from '#/ui/hooks/useClosing';

/** Opens a crew's card in the place of the screen on which its code was made. */
export function useWayToCrew(): (id: string) => void {
  const closing = useClosing();
  return id => {
    closing.begin();
    router.replace({pathname: '/crew/[id]', params: {id}});
  };
}
