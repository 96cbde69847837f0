import {useEffect} from 'react';
import {holdBack} from '#/platform/page-history';
import {useLatest} from './useLatest';

/** A browser's Back closes what lies on top, as a phone's does, and not the screen below it. */
export function useBackCloses(close: () => void): void {
  const latest = useLatest(close);
  useEffect(() => holdBack(() => latest.current()), [latest]);
}
