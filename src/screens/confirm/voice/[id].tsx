import {useLocalSearchParams} from 'expo-router';
import {syncEveningReminder} from '#/notify/evening-sync';
import {ConfirmVoiceScreen} from '#/recognition/voice/ConfirmVoiceScreen';
import {MemberVoiceConfirm} from '#/team/member/screens/MemberVoiceConfirm';
import {proposeWorkGuarded} from '#/team/proposals/propose';

export default function ConfirmVoiceRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  return (
    <ConfirmVoiceScreen
      key={id}
      id={id}
      onPosted={() => void syncEveningReminder()}
      proposeWork={proposeWorkGuarded}
      forOwner={<MemberVoiceConfirm jobId={id} />}
    />
  );
}
