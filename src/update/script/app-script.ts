import {useEffect} from 'react';
import {isAppActive, onForeground} from '#/platform/app-state';
import {scriptUpdates} from '#/platform/script-updates';
import {startScriptChecks} from './checks';
import {scriptLabel} from './texts';

export function useOtaChecks(): void {
  useEffect(() => startScriptChecks(scriptUpdates, {onForeground, isAppActive}), []);
}

/** Names the running script; null in a build whose script is never replaced. */
export function otaLabel(): string | null {
  return scriptLabel(scriptUpdates);
}
