import {useLocalSearchParams} from 'expo-router';
import type {MemberDraftParams} from '#/team/member/screens/MemberDraftScreen';
import {MemberDraftScreen} from '#/team/member/screens/MemberDraftScreen';

export default function MemberDraftRoute() {
  return (
    <MemberDraftScreen
      {...useLocalSearchParams<Partial<Record<keyof MemberDraftParams, string>>>()}
    />
  );
}
