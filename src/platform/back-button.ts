import {BackHandler} from 'react-native';

/** While it is listened to, the phone's back button does this and goes no further. */
export function onBackButton(act: () => void): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', () => {
    act();
    return true;
  });
  return () => subscription.remove();
}
