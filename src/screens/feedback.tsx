/*
 * Hands the feedback screen the optional screen and text from the address; either may be
 * undefined.
 */
import {useLocalSearchParams} from 'expo-router';
import {FeedbackScreen} from '#/account/feedback/FeedbackScreen';

export default function FeedbackRoute() {
  const {screen, text} = useLocalSearchParams<{screen?: string; text?: string}>();
  return <FeedbackScreen screen={screen} text={text} />;
}
