import {useLocalSearchParams} from 'expo-router';
import {VoiceByHand} from '#/recognition/ByHand';

export default function VoiceRoute() {
  return <VoiceByHand {...useLocalSearchParams<{objectId?: string; mode?: string}>()} />;
}
