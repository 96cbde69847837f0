import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';

const TABLES = ['_team_member_objects', '_team_drafts'];

/** `useDbQuery` for a crew member's objects and drafts, which his pass changes at any moment. */
export function useMemberData<T>(query: () => T, dependencies: readonly unknown[]) {
  return useDbQuery(query, [...dependencies, useTableVersion(TABLES)]);
}
