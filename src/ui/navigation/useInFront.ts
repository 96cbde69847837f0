import {useNavigation} from 'expo-router';
import {useWorkspaceActions} from '#/ui/workspace/context';

/** For what follows a wait: whether the screen is still the one that the user has before him. */
export function useInFront(): () => boolean {
  const {isCurrent} = useWorkspaceActions();
  const navigation = useNavigation();
  return () => isCurrent() && navigation.isFocused();
}
