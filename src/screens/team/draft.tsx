/*
 * Opens a member's draft with params from the address. Partial makes each of them optional, and
 * each arrives as a string.
 */
import {useLocalSearchParams} from 'expo-router';
import type {MemberDraftParams} from '#/crews/records/MemberDraftScreen';
import {MemberDraftScreen} from '#/crews/records/MemberDraftScreen';

export default function MemberDraftRoute() {
  return (
    <MemberDraftScreen
      {...useLocalSearchParams<Partial<Record<keyof MemberDraftParams, string>>>()}
    />
  );
}
