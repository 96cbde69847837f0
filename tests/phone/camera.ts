/*
 * Sets the mocked picker to grant the camera and to hand over the same small file at every launch,
 * until a test sets another answer.
 */
import {jest} from '@jest/globals';
import {File, Paths} from 'expo-file-system';
import {launchCameraAsync, requestCameraPermissionsAsync} from 'expo-image-picker';
import {writePhoto} from './camera-photos';

/** Each photo is taken at once. For tests that mock `expo-image-picker`. */
export function answerCamera(): void {
  // The picker's answer and the written file share these measures.
  const size = {width: 4, height: 3};
  const uri = writePhoto(new File(Paths.cache, 'ImagePicker', 'a.jpg'), {...size, detail: 100});
  jest.mocked(requestCameraPermissionsAsync).mockResolvedValue({granted: true} as never);
  jest
    .mocked(launchCameraAsync)
    .mockResolvedValue({canceled: false, assets: [{uri, ...size}]} as never);
}
