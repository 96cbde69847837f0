import {useLocalSearchParams} from 'expo-router';
import {syncEveningReminder} from '#/notify/evening-sync';
import {ConfirmVoiceScreen} from '#/recognition/voice/ConfirmVoiceScreen';

export default function ConfirmVoiceRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  return <ConfirmVoiceScreen key={id} id={id} onPosted={() => void syncEveningReminder()} />;
}
