import {activateKeepAwakeAsync, deactivateKeepAwake} from 'expo-keep-awake';

/** The screen doesn't go dark by itself until the function given back is called. */
export function keepScreenOn(): () => void {
  const kept = activateKeepAwakeAsync().catch(console.warn);
  return () => void kept.then(() => deactivateKeepAwake()).catch(console.warn);
}
