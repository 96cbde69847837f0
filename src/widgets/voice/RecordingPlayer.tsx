import {useFocusEffect} from 'expo-router';
import {useCallback, useRef, useState} from 'react';
import {DomainError} from '#/db/domain-error';
import {fileExists} from '#/platform/kept-files';
import {playSound} from '#/platform/player';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';

/** Two recordings at once can't be understood: the next one ends the one before. */
let endCurrent = () => {};

/** Lets the user hear again what he has said. */
export function RecordingPlayer({uri}: {uri: string}) {
  const [isPlaying, setPlaying] = useState(false);
  const stop = useRef<(() => void) | null>(null);
  const end = useCallback(() => {
    stop.current?.();
    stop.current = null;
    setPlaying(false);
  }, []);
  useFocusEffect(useCallback(() => end, [end]));

  const play = () => {
    if (!fileExists(uri)) throw new DomainError('Файл записи не найден');
    endCurrent();
    endCurrent = end;
    stop.current = playSound(uri, end);
    setPlaying(true);
  };
  return (
    <Button
      title={isPlaying ? 'Остановить' : 'Прослушать запись'}
      icon={isPlaying ? 'square' : 'play'}
      kind="secondary"
      onPress={isPlaying ? end : () => void attempt(play)}
    />
  );
}
