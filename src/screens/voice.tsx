import {useLocalSearchParams} from 'expo-router';
import {VoiceOverlay} from '#/recognition/voice/VoiceOverlay';

export default function VoiceRoute() {
  return <VoiceOverlay {...useLocalSearchParams<{objectId?: string; mode?: string}>()} />;
}
