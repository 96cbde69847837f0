/*
 * Takes one object through three states: nothing waiting, a record only the server knows of, and a
 * record the phone has heard of. The first two are up to assertNoneUnheard, the last to
 * deleteObject.
 */
import {expect, test} from 'vitest';
import {deleteObject} from '#/ledger/trash/deletion';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {describeError} from '#/ui/errors/error-texts';
import {withTwoCrews} from '../../../../tests/server/crew';
import {assertNoneUnheard} from './unheard-requests';

test('an object on which a crew’s record waits can’t be deleted, whether the phone has heard of it or not', async () => {
  const {owner, member, second, standIn, space} = await withTwoCrews();
  const {db, deps, client, garage} = owner;
  const ask = () => assertNoneUnheard({db, client, space}, garage.id);
  const hear = () => refreshInbox(db, client.team, space, deps.now());
  await member.post();
  await hear();
  await ask();

  // No hear() follows, so only the question to the server can find this record.
  await second.post({object_id: garage.id, items: [{ref: garage.chasing, qty: 10}]});
  await expect(ask()).rejects.toThrow('На объекте ждут решения записи бригад: 1.');
  // Without an answer the check must fail too, and say that the object was not deleted.
  standIn.faults.loseAnswer(/\/requests/);
  const offline = describeError(await ask().catch((error: unknown) => error));
  expect(offline.title).toBe('Нет связи с сервером');
  expect(offline.message).toContain('Объект не удалён');

  await hear();
  expect(() => deleteObject(db, garage.id, deps)).toThrow('На объекте есть записи');
});
