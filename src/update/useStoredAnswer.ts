import {useCallback, useEffect, useState} from 'react';
import {onUpdateInfo} from './check';

/** What `read` makes of the server's last answer, anew after each further one, and a way to read again. */
export function useStoredAnswer<T>(read: () => T): [value: T, reload: () => void] {
  const [value, setValue] = useState(read);
  const reload = useCallback(() => setValue(read()), [read]);
  useEffect(() => {
    // An answer may have come since the first drawing.
    reload();
    return onUpdateInfo(reload);
  }, [reload]);
  return [value, reload];
}
