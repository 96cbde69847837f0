/*
 * Opens the voice overlay with the optional object id and mode from the address, and hands it the
 * team's object choices and voice job.
 */
import {useLocalSearchParams} from 'expo-router';
import {VoiceOverlay} from '#/recognition/voice/VoiceOverlay';
import {teamObjectChoices, teamVoiceJob} from '#/team/member/routing/targets';

export default function VoiceRoute() {
  return (
    <VoiceOverlay
      {...useLocalSearchParams<{objectId?: string; mode?: string}>()}
      crewChoices={teamObjectChoices}
      crewJob={teamVoiceJob}
    />
  );
}
