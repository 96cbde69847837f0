import {router} from 'expo-router';
import type {Job} from '#/ledger/jobs/jobs';
import {Button} from '#/ui/kit/Button';
import {Body} from '#/ui/kit/Text';
import {confirmationOf} from './confirmation-route';

/** What he speaks of may be in there, and has to be booked before it can be corrected or used. */
export function EarlierTelling({earlier}: {earlier: Job}) {
  const told =
    earlier.kind === 'receipt'
      ? 'добавили чек, который ещё не проведён'
      : 'рассказали ещё не разобранное';
  return (
    <>
      <Body>{`Раньше вы ${told}: возможно, речь о нём.`}</Body>
      <Button
        title="Сначала разобрать то"
        kind="secondary"
        onPress={() => router.push(earlier.status === 'done' ? confirmationOf(earlier) : '/jobs')}
      />
    </>
  );
}
