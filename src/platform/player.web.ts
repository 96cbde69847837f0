/*
 * Plays a sound in the browser, where finding the file's address takes time, so a stop may come
 * before playback starts.
 */
import {displayUri} from './files.web';

export function playSound(uri: string, onEnd: () => void): () => void {
  const audio = new Audio();
  let isStopped = false;
  audio.onended = onEnd;
  displayUri(uri)
    .then(address => {
      if (isStopped) return;
      audio.src = address;
      return audio.play();
    })
    .catch((error: unknown) => {
      // Pausing rejects a `play()` still pending; that is no failure to report through `onEnd`.
      if (isStopped) return;
      console.warn(`${uri} can't be played`, error);
      onEnd();
    });
  return () => {
    isStopped = true;
    audio.pause();
  };
}
