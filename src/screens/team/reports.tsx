import {useLocalSearchParams} from 'expo-router';
import {BrigadeReportsScreen} from '#/crews/money/BrigadeReportsScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function BrigadeReportsRoute() {
  const params = useLocalSearchParams<{object?: string}>();
  return (
    <ScreenOf ids={[params.object]}>
      <BrigadeReportsScreen {...params} />
    </ScreenOf>
  );
}
