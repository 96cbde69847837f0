import {useEffect, useRef} from 'react';
import {holdBack} from '#/platform/page-history';

/** A browser's Back closes what lies on top, as a phone's does, and not the screen below it. */
export function useBackCloses(close: () => void): void {
  const latest = useRef(close);
  useEffect(() => {
    latest.current = close;
  });
  useEffect(() => holdBack(() => latest.current()), []);
}
