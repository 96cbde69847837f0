/*
 * Opens the form for a new template; the key starts it afresh when another replaceId comes.
 */
import {useLocalSearchParams} from 'expo-router';
import {NewTemplateScreen} from '#/reports/blanks/NewTemplateScreen';

export default function NewTemplateRoute() {
  const {replaceId} = useLocalSearchParams<{replaceId?: string}>();
  return <NewTemplateScreen key={replaceId} replaceId={replaceId} />;
}
