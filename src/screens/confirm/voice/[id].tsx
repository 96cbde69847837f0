/*
 * Takes the job id from the address and gives the voice confirmation screen both that id and the
 * guarded way to propose work. The key remounts the screen for another id, so its state does not
 * carry over.
 */
import {useLocalSearchParams} from 'expo-router';
import {MemberVoiceConfirm} from '#/crews/records/MemberVoiceConfirm';
import {ConfirmVoiceScreen} from '#/recognition/voice/ConfirmVoiceScreen';
import {proposeWorkGuarded} from '#/team/proposals/propose';

export default function ConfirmVoiceRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  return (
    <ConfirmVoiceScreen
      key={id}
      id={id}
      proposeWork={proposeWorkGuarded}
      forOwner={<MemberVoiceConfirm jobId={id} />}
    />
  );
}
