import {useEffect, useState} from 'react';
import {isStillComing} from '#/domain/file-reference';
import {displayUri} from './files.web';

/** The address under which an image can be drawn; undefined until the browser has found the file. */
export function useDisplayUri(uri: string): string | undefined {
  const [found, setFound] = useState<{uri: string; address: string}>();
  useEffect(() => {
    let current = true;
    if (isStillComing(uri)) return;
    displayUri(uri)
      .then(address => current && setFound({uri, address}))
      .catch((error: unknown) => console.warn(`${uri} can't be shown`, error));
    return () => {
      current = false;
    };
  }, [uri]);
  return found?.uri === uri ? found.address : undefined;
}
