import {useLocalSearchParams} from 'expo-router';
import {ConfirmVoiceScreen} from '#/recognition/voice/ConfirmVoiceScreen';

export default function ConfirmVoiceRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  return <ConfirmVoiceScreen key={id} id={id} />;
}
