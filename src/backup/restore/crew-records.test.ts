import {describe, expect, it, test} from 'vitest';
import {queryArchive, withEntries} from '../../../tests/backup/archives';
import {insertRow} from '../../../tests/backup/books';
import {BackupPhone} from '../../../tests/backup/phone';
import type {ControlledStandIn} from '../../../tests/server/controls';
import {crewOwner, joinCrew, MEMBER} from '../../../tests/server/crew';
import type {Contents} from '../../../tests/server/phone';
import {testPhone} from '../../../tests/server/phone';
import {JPEG} from '../../../tests/server/pictures';
import {testStandIn} from '../../../tests/server/stand-in';
import {connectionOf, snapshotOf} from '../../../tests/sqlite';
import {memoryDb} from '../../../tests/support';
import {DB_ENTRY} from '#/backup/archive/entries';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {listObjects} from '#/ledger/objects/objects';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {passContext} from '#/team/member/pass/pass-context';
import {refreshMemberObjects} from '#/team/member/pass/refresh-objects';
import {syncMember} from '#/team/member/pass/sync-member';

async function signedIn(standIn: ControlledStandIn, phone: BackupPhone) {
  const {db, deps} = phone;
  const files = phone.contents as Contents['files'];
  const {client} = await testPhone(standIn, {signedInAs: MEMBER, contents: {db, deps, files}});
  const context = passContext(deps, uri => files.has(uri));

  // Takes the first object and finds the work by name in its price list, so the phone must have
  // got the house by a pass or a restore before anything is entered or corrected.
  function chasing(qty: number, photo_uris: string[] = []) {
    const object_id = listObjects(db)[0]!.id;
    const {object_work_id} = listObjectPrice(db, object_id).find(({name}) => name === 'Штроба')!;
    const items = [{object_work_id, qty}];
    return {object_id, work_date: '2026-03-10', items, writeoffs: [], photo_uris};
  }
  return {
    enter: (qty: number, photos?: string[]) => createOutput(db, chasing(qty, photos), deps),
    // Returns the id to go on with: a second correction is made to the id that the first one gave.
    correct: (id: string, qty: number) => updateOutput(db, id, chasing(qty), deps),
    remove: (id: string) => deleteOutput(db, id, deps),
    pass: () => syncMember(db, client.team, context),
    readObjects: () => refreshMemberObjects(db, client.team, context.now),
    /** The one live output: its id, and its total with the status on its chip. */
    record() {
      const [live] = phone.sql.all<{id: string; total: number}>(
        'SELECT id, total FROM outputs WHERE deleted_at IS NULL',
      );
      // An error takes the place of the status, so a test that expects 'pending' fails on an error
      // too.
      const chip = brigadeRecordChipState(db, 'outputs', live!.id)!;
      return {id: live!.id, shown: [live!.total, chip.error ?? chip.status]};
    },
  };
}

/** A crew member with the owner's house on his phone, and a second phone of his that is still empty. */
async function twoPhones() {
  // The documents folders differ, so a file address from the lost phone doesn't fit the next one
  // as it stands.
  const [lost, next] = [new BackupPhone({documents: 'file:///lost/'}), new BackupPhone()];
  const standIn = testStandIn();
  await joinCrew(await crewOwner(standIn));
  const [onLost, onNext] = [await signedIn(standIn, lost), await signedIn(standIn, next)];
  await onLost.pass();
  // Cancelled requests are listed too, so one that was sent twice shows as an extra line.
  const onServer = () =>
    standIn.crews.requests().map(({rev, status, items}) => [items[0]!.qty, rev, status]);
  return {standIn, lost, next, onLost, onNext, onServer};
}

const draftIds = (phone: BackupPhone) =>
  phone.sql.all('SELECT id FROM _team_drafts ORDER BY id').map(({id}) => id);

test('on a second phone a member’s records go on with their requests', async () => {
  const {standIn, lost, next, onLost, onNext, onServer} = await twoPhones();
  const [waiting, accepted] = [onLost.enter(10), onLost.enter(20)];
  await onLost.pass();
  // Entered after the pass, so the copy carries this record and its photo unsent, and the next
  // phone has to send both.
  onLost.enter(30, [lost.keep('photos/wall.jpg', JPEG)]);
  // The lost phone makes no pass after this, so the next one has to learn of the acceptance from
  // its own.
  standIn.crews.accept(standIn.crews.requests()[1]!.id);

  await next.restore(await lost.copy());
  await onNext.pass();
  onNext.correct(waiting, 12);
  expect(() => onNext.correct(accepted, 22)).toThrow('Заказчик уже принял эту запись');
  await onNext.pass();

  // The 10 and the 12 are one record: the correction cancels the first request and makes another
  // with rev 2.
  expect(onServer()).toEqual([
    [10, 1, 'cancelled'],
    [20, 1, 'approved'],
    [30, 1, 'pending'],
    [12, 2, 'pending'],
  ]);
  expect(standIn.spaceFiles(standIn.spaces()[0]!.id)).toMatchObject([{bytes: JPEG}]);
});

test('what left after the copy is not sent twice, and can still be corrected or deleted', async () => {
  const {lost, next, onLost, onNext, onServer} = await twoPhones();
  const [, corrected, deleted] = [onLost.enter(10), onLost.enter(20), onLost.enter(30)];
  const archive = await lost.copy();
  await onLost.pass();

  await next.restore(archive);
  await onNext.readObjects();
  onNext.correct(corrected, 22);
  onNext.remove(deleted);
  await onNext.pass();

  // Sending the copied records again would add lines with rev 1. The correction adds the 22 with
  // rev 2, and the deletion just cancels the 30.
  expect(onServer()).toEqual([
    [10, 1, 'pending'],
    [20, 1, 'cancelled'],
    [30, 1, 'cancelled'],
    [22, 2, 'pending'],
  ]);
});

describe.each([
  ['had been sent', true],
  ['had not left yet', false],
])('a record that %s when it was copied, and was corrected since,', (_, wasSent) => {
  /** The copy says 10 m at 54 ₽, the server 12 m. */
  async function restored() {
    const phones = await twoPhones();
    const {lost, next, onLost, standIn} = phones;
    // When wasSent, the 10, 11 and 12 leave one after the other; otherwise the last pass sends the
    // 12 alone. The copy says 10 either way.
    const id = onLost.enter(10);
    if (wasSent) await onLost.pass();
    const archive = await lost.copy();
    const corrected = onLost.correct(id, 11);
    if (wasSent) await onLost.pass();
    onLost.correct(corrected, 12);
    await onLost.pass();
    await next.restore(archive);
    const waiting = () => standIn.crews.waiting().map(({items}) => items[0]!.qty);
    return {...phones, waiting};
  }

  it('says what the owner has, and takes his decision', async () => {
    const {standIn, onNext, waiting} = await restored();
    await onNext.pass();
    // 12 m at 54 ₽ make 648_00, so the record has taken over the server's quantity, and the 10 m
    // of the copy have not gone out beside it.
    expect([onNext.record().shown, waiting()]).toEqual([[648_00, 'pending'], [12]]);
    standIn.crews.accept(standIn.crews.waiting()[0]!.id);
    await onNext.pass();
    expect(onNext.record().shown).toEqual([648_00, 'approved']);
  });

  it('is corrected again only once the server has told of it', async () => {
    const {standIn, onNext, waiting} = await restored();
    // While the read fails, a correction is refused, as it would start from the outdated 10 m.
    // Once it succeeds, 14 m at 54 ₽ give 756_00.
    standIn.faults.dropRequest('/razu/shared/requests');
    await expect(onNext.readObjects()).rejects.toThrow();
    expect(() => onNext.correct(onNext.record().id, 14)).toThrow('Войдите в аккаунт');
    await onNext.readObjects();
    onNext.correct(onNext.record().id, 14);
    await onNext.pass();
    expect([onNext.record().shown, waiting()]).toEqual([[756_00, 'pending'], [14]]);
  });

  it('leaves nothing waiting when it is deleted', async () => {
    const {onNext, waiting} = await restored();
    await onNext.readObjects();
    // The copy's 10 m and the server's 12 m are one record, so deleting it has to cancel the
    // request for 12.
    onNext.remove(onNext.record().id);
    await onNext.pass();
    expect(waiting()).toEqual([]);
  });
});

test('a correction that left the lost phone and arrives after the restore is taken over', async () => {
  const {standIn, lost, next, onLost, onNext} = await twoPhones();
  const id = onLost.enter(10);
  await onLost.pass();
  await next.restore(await lost.copy());
  onLost.correct(id, 12);
  // The lost phone's pass fails, yet its request reaches the server when arrive is called, between
  // the two passes of the next phone.
  const arrive = standIn.faults.deliverLate(/^POST .*\/requests$/);
  await expect(onLost.pass()).rejects.toThrow();
  await onNext.pass();
  await arrive();
  await onNext.pass();
  expect(onNext.record().shown).toEqual([648_00, 'pending']);
});

test('only drafts of records travel, with a restore and with its undo, whatever file they name', async () => {
  const [lost, phone] = [new BackupPhone(), new BackupPhone()];
  const body = JSON.stringify({files: [{uri: 'file:///documents/photos/gone.jpg'}]});
  // A draft with a record_id is replaced together with the books. One without stays on its phone,
  // so 'free' outlasts both the restore and the undo.
  insertRow(lost, '_team_drafts', {id: 'copied', record_id: 'a', body});
  insertRow(lost, '_team_drafts', {id: 'free on the lost phone'});
  insertRow(phone, '_team_drafts', {id: 'replaced', record_id: 'b'});
  insertRow(phone, '_team_drafts', {id: 'free'});

  const archive = await lost.copy();
  expect(queryArchive(archive, 'SELECT id FROM _team_drafts')).toEqual([{id: 'copied'}]);
  await phone.restore(archive);
  expect(draftIds(phone)).toEqual(['copied', 'free']);
  await phone.keeper.undoRestore();
  expect(draftIds(phone)).toEqual(['free', 'replaced']);

  // A database from before drafts of records has none to bring, but the phone's own record drafts
  // still go and 'free' stays.
  const beforeRecordDrafts = snapshotOf(connectionOf(memoryDb(24)));
  await phone.restore(withEntries(archive, {[DB_ENTRY]: beforeRecordDrafts}));
  expect(draftIds(phone)).toEqual(['free']);
});
