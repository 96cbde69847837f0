import type {Href} from 'expo-router';
import {router} from 'expo-router';
import {useEffect} from 'react';
import {whenIdle} from '#/platform/idle';

const TABS: readonly Href[] = ['/output', '/objects', '/warehouse'];
/** The first screen and the first tap go first. */
const START_MS = 1000;
const LONGEST_WAIT_MS = 5000;

/** Opens the tabs with long lists out of sight, one at a time, so that changing to them is instant. */
export function TabsPrepared() {
  useEffect(() => {
    let callOff = () => {};
    const prepare = ([next, ...rest]: readonly Href[]) => {
      if (!next) return;
      callOff = whenIdle(() => {
        router.prefetch(next);
        prepare(rest);
      }, LONGEST_WAIT_MS);
    };
    const timer = setTimeout(() => prepare(TABS), START_MS);
    return () => {
      clearTimeout(timer);
      callOff();
    };
  }, []);
  return null;
}
