import {useColorScheme} from 'react-native';

/** The phone's own colour scheme, followed live; null when the phone reports none. */
export function useSystemScheme(): 'light' | 'dark' | null {
  const scheme = useColorScheme();
  return scheme === 'light' || scheme === 'dark' ? scheme : null;
}
