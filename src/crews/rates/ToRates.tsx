import {router} from 'expo-router';
import {Button} from '#/ui/kit/Button';
import {Body} from '#/ui/kit/Text';

/** What a crew's missing rates mean, and the way to them. */
export function ToRates({crew, note}: {crew: string; note: string}) {
  return (
    <>
      <Body danger>{note}</Body>
      <Button
        title="Расценки бригады"
        kind="secondary"
        onPress={() => router.push({pathname: '/crew/[id]/rates', params: {id: crew}})}
      />
    </>
  );
}
