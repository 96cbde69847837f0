/*
 * Draws the brigade's reports, narrowed by optional params from the address. ScreenOf gets the
 * object and the crew, and either may be undefined when the address leaves it out.
 */
import {useLocalSearchParams} from 'expo-router';
import type {ReportsParams} from '#/crews/money/BrigadeReportsScreen';
import {BrigadeReportsScreen} from '#/crews/money/BrigadeReportsScreen';
import {ScreenOf} from '#/shell/routes/ScreenOf';

export default function BrigadeReportsRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof ReportsParams, string>>>();
  return (
    <ScreenOf ids={[params.object, params.crew]}>
      <BrigadeReportsScreen {...params} />
    </ScreenOf>
  );
}
