import {useSyncExternalStore} from 'react';
import {onTableChange} from '#/db/connection';
import {TableVersions} from './table-versions';

export const versions = new TableVersions(onTableChange);

/** Rises shortly after any of the tables was written to: for what is read outside a `useDbQuery`. */
export function useTableVersion(tables: readonly string[]): number {
  return useSyncExternalStore(versions.subscribe, () => versions.of(tables));
}
