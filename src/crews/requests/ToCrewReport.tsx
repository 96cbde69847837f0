import {router} from 'expo-router';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {Button} from '#/ui/kit/Button';

/** In the place of "Принять" on a record whose report decides about it. */
export function ToCrewReport({req}: {req: OwnerRequest}) {
  const object = req.object_id ?? undefined;
  return (
    <Button
      title="К отчёту бригады"
      onPress={() => router.push({pathname: '/team/reports', params: {object}})}
    />
  );
}
