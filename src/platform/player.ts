import {createAudioPlayer, setAudioModeAsync} from 'expo-audio';
import {documents} from './files';
import {currentAddress} from './moved-documents';

/** Plays the file aloud; `onEnd` follows its end. Gives the way to stop, which ends every playing. */
export function playSound(uri: string, onEnd: () => void): () => void {
  const player = createAudioPlayer({uri: currentAddress(uri, documents)});
  const following = player.addListener('playbackStatusUpdate', ({didJustFinish}) => {
    if (didJustFinish) onEnd();
  });
  // Else an iPhone whose ringer is off says nothing.
  void setAudioModeAsync({playsInSilentMode: true}).catch(console.warn);
  player.play();
  return () => {
    following.remove();
    player.remove();
  };
}
