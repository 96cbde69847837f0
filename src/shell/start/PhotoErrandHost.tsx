import {router} from 'expo-router';
import {useEffect} from 'react';
import {showError} from '#/ui/errors/show-error';
import {finishErrand} from '#/widgets/photos/photo-errand';

/** Brings a photo to the screen that asked for it when the phone ended the app behind the camera. */
export function PhotoErrandHost() {
  useEffect(() => {
    finishErrand(route => router.navigate(route)).catch(showError);
  }, []);
  return null;
}
