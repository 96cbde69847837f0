import {useMemo, useState} from 'react';

interface Button {
  title: string;
  disabled?: boolean;
}

/** The photos and documents of a form that are still being copied. */
export interface ComingPhotos {
  count: number;
  /** Counts the file until it is there, or has failed. */
  add: <File>(file: Promise<File>) => Promise<File>;
  /** The button that writes the form waits for them, or the record would lack a photo. */
  hold: <Waiting extends Button>(button: Waiting) => Waiting;
}

export const PHOTO_COMING = 'Фото добавляется…';

export function useComingPhotos(): ComingPhotos {
  const [count, setCount] = useState(0);
  return useMemo(
    () => ({
      count,
      async add(file) {
        setCount(old => old + 1);
        try {
          return await file;
        } finally {
          setCount(old => old - 1);
        }
      },
      hold: button => (count > 0 ? {...button, title: PHOTO_COMING, disabled: true} : button),
    }),
    [count],
  );
}
