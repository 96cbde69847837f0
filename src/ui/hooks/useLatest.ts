import type {RefObject} from 'react';
import {useEffect, useRef} from 'react';

/** The value of the last drawing, for what runs later. */
export function useLatest<T>(value: T): RefObject<T> {
  const latest = useRef(value);
  useEffect(() => {
    latest.current = value;
  });
  return latest;
}
