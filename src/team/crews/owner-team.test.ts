import {eq} from 'drizzle-orm';
import {expect, it, test, vi} from 'vitest';
import {objects} from '#/db/schema/ledger';
import {brigadeGiven} from '#/db/schema/team';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {unbilledWork} from '#/team/owner/payouts/unbilled-work';
import {describeError} from '#/ui/errors/error-texts';
import type {CrewOwner} from '../../../tests/server/crew';
import {joinCrew, withCrew} from '../../../tests/server/crew';
import {inviteLink} from './codes';
import type {InviteRow} from './crew-rows';
import type {OwnerPhone} from './owner-team';
import {OwnerTeam, teamObjects} from './owner-team';

/**
 * The closing `$` keeps out requests whose path goes on after `/invites`, so a fault hits only the
 * making of an invite.
 */
const POST_INVITE = /^POST .*\/invites$/;
const GET_MEMBERS = /^GET .*\/members$/;

/** The owner's screen, and all that it has put before him. */
async function openScreen(owner: CrewOwner, own: Partial<OwnerPhone> = {}) {
  const {db, deps, client} = owner;
  const {account_id: account} = await client.team.sharedSpaces();
  const errors: string[] = [];
  const shared: string[] = [];
  const appAlert = vi.fn<OwnerPhone['appAlert']>();
  const team = new OwnerTeam({
    db,
    deps,
    session: {account, client},
    showError: error => errors.push(describeError(error).title),
    share: text => shared.push(text),
    appAlert,
    unbilledWork: (crews, objects) => unbilledWork(db, crews, objects),
    ...own,
  });
  // A failure here goes to `loadError`, not to `showError`, so `errors` still starts empty.
  await team.loadOnFocus();
  // Read anew at each call, because every change replaces the state object and rows taken earlier
  // go stale.
  const rows = () => team.getSnapshot().rows;
  const invites = () => rows().filter((row): row is InviteRow => row.kind === 'invite');
  return {team, rows, invites, errors, shared, appAlert};
}

it("hands out an invite in the owner's name, and marks its objects", async () => {
  const {owner} = await withCrew();
  const {team, invites, shared} = await openScreen(owner);
  expect(team.getSnapshot()).toMatchObject({space: owner.space, ownerName: null, loaded: true});
  const created = vi.fn();
  // Saved before the invite is made, since the shared text takes the name from the state.
  // `OwnerTeam` sends it with its stray spaces and keeps the server's answer; the text must read
  // "ИП Орлов".
  await team.saveOwnerName(' ИП  Орлов ');
  await team.createInvite(' Север ', [owner.garage.id], created, 4);

  const {id, code} = invites()[0]!;
  expect(created).toHaveBeenCalledExactlyOnceWith(id);
  expect(shared).toEqual([expect.stringContaining(inviteLink(code))]);
  expect(shared[0]).toContain('от ИП Орлов в бригаду «Север»');
  expect(readBrigadeMap(owner.db).get(owner.garage.id)).toEqual([
    {id, name: 'Север', color: 4, invite: true},
  ]);
});

it('names objects of one name by their customers, or a crew would get the wrong one', async () => {
  const {owner} = await withCrew();
  const {db} = owner;
  for (const [{id}, customer_name] of [
    [owner.house, 'Иванов'],
    [owner.garage, 'Петров'],
  ] as const) {
    // Both objects now differ by customer alone, so only the suffix can tell them apart.
    db.update(objects).set({name: 'Квартира', customer_name}).where(eq(objects.id, id)).run();
  }
  const names = teamObjects(db).map(({name}) => name);
  expect(names).toEqual(['Квартира · Иванов', 'Квартира · Петров']);
});

test.each([
  ['the same colour', 1, 1],
  ['another colour', 2, 2],
])('an invite whose answer was lost, asked for again in %s', async (_, color, made) => {
  const {owner, standIn} = await withCrew();
  const {team, invites, errors} = await openScreen(owner);
  const objects = [owner.house.id, owner.garage.id];
  standIn.faults.loseAnswer(POST_INVITE);
  await team.createInvite('Север', objects, () => {}, 1);
  // The key is made of sorted ids, trimmed name and colour. With colour 1, "Север " and the
  // reversed ids give the first key again, so the same id is sent and one invite exists. Colour 2
  // changes the key and the id, which makes a second invite beside the one whose answer was lost.
  await team.createInvite('Север ', [...objects].reverse(), () => {}, color);
  expect(errors).toEqual(['Нет связи с сервером']);
  expect(invites()).toHaveLength(made);
});

it('shares the code of a new invite although the list fails to load', async () => {
  const {owner, standIn} = await withCrew();
  const {team, errors, shared} = await openScreen(owner);
  const created = vi.fn();
  // Hits the reload inside `handOut`, after the invite is already made; that failure is swallowed
  // so that the code still reaches the owner.
  standIn.faults.dropRequest(GET_MEMBERS);
  await team.createInvite('Север', [owner.house.id], created);
  expect([errors.length, shared.length, created.mock.calls.length]).toEqual([0, 1, 1]);
});

it('changes crews and invites alike; a reissued invite has a new code and no colour', async () => {
  const {owner, member} = await withCrew();
  const {team, rows, invites, errors} = await openScreen(owner);
  await team.createInvite('Север', [owner.house.id], () => {});
  // The loop walks the array as it was at the start, although each change reloads the rows. The
  // label is therefore the old one, and "Электрики" becomes "Электрики 2".
  for (const row of rows()) {
    await team.rename(row, ` ${row.label} 2 `);
    await team.recolor(row, 7);
  }
  // Closing everything needs no dialog here: the crew has no unbilled work and holds no material,
  // so the change is sent at once.
  await team.setScope(
    rows().find(({id}) => id === member.id)!,
    [],
  );
  expect(rows()).toMatchObject([
    {label: 'Электрики 2', color: 7, objects: []},
    {label: 'Север 2', color: 7},
  ]);

  const old = invites()[0]!;
  // The name is carried over from the row, but no colour is passed to the new invite, hence the
  // null below.
  await team.reissueInvite(old, [owner.garage.id], () => {});
  expect(invites()).toMatchObject([{label: 'Север 2', color: null, objects: [owner.garage.id]}]);
  expect(invites()[0]!.code).not.toBe(old.code);
  await team.cancelInvite(invites()[0]!);
  expect([invites(), errors]).toEqual([[], []]);
});

it('closes objects to a crew only when told so, where it still holds material there', async () => {
  const {owner, member} = await withCrew();
  const {team, rows, appAlert} = await openScreen(owner);
  team.revoke(rows()[0]!);
  const given = {member_id: member.id, object_id: owner.house.id, qty: 3};
  const handed = {id: 'given', part: 'stock', source: 'handover', ref_id: 'handover'};
  owner.db
    .insert(brigadeGiven)
    .values({...given, material_id: owner.materials.cable, ...handed, created_at: owner.deps.now()})
    .run();
  // `revoke` returns nothing to wait for. Its `done` runs after the server call and the reload, so
  // this promise settles only once the button has been pressed and the list is fresh.
  const revoked = new Promise<void>(done => team.revoke(rows()[0]!, done));
  // Resolves as soon as the dialog is up, without waiting for a choice. Only the house closes,
  // which is where the material lies.
  await team.setScope(rows()[0]!, [owner.garage.id]);

  const [plain, warned, closing] = appAlert.mock.calls;
  expect(plain![1]).not.toContain('Забрать остаток');
  expect(warned![1]).toContain('Забрать остаток');
  expect(closing![1]).toContain(
    'После этого закройте его: «Материал у бригады» → «Забрать остаток»',
  );
  // All three dialogs are still unanswered, so the server must hold the crew as it was.
  const untouched = {revoked_at: null, objects: rows()[0]!.objects};
  expect(await owner.team.members(owner.space)).toMatchObject([untouched]);
  warned![2]!.find(button => button.text === 'Отозвать')!.onPress!();
  await revoked;
  expect(rows()).toMatchObject([{kind: 'revoked'}]);
  expect(readBrigadeMap(owner.db).size).toBe(0);
});

it('names accepted work that closing would leave without a report, also what the crew did before it joined again', async () => {
  const {owner, member, space} = await withCrew();
  const {house, garage} = owner;
  // Of three posts, one is accepted and unreported, one is accepted and then submitted in a
  // report, and the third is never accepted. Only the first may count, which gives the 540 below.
  const [accepted, billed] = [await member.post(), await member.post()];
  for (const {id} of [accepted, billed]) await owner.team.approve(space, id);
  await member.post();
  await member.submit([billed.id]);
  // Puts that work under a membership that has ended. `unbilledOf` still finds it, because it
  // gathers the ids of all rows with the same account.
  await owner.team.revoke(space, member.id);
  await joinCrew(owner, {name: 'Снова', objects: [house.id, garage.id]});
  // `unbilledWork` reads the owner's database, so the requests have to be stored there first.
  await refreshInbox(owner.db, owner.team, space, owner.deps.now());

  const {team, rows, appAlert} = await openScreen(owner);
  const [crew] = rows();
  // Closes the garage alone, where nothing is unbilled, so it is saved without a question. Closing
  // the house next must ask.
  await team.setScope(crew!, [house.id]);
  expect(appAlert).not.toHaveBeenCalled();
  await team.setScope(crew!, [garage.id]);
  team.revoke(crew!);
  // `\s` also matches a non-breaking space between the sum and the sign.
  const warning = expect.stringMatching(/без отчёта: 540\s₽.*дождитесь/) as string;
  expect(appAlert.mock.calls.map(([, text]) => text)).toEqual([warning, warning]);
  expect(await owner.team.members(space)).toMatchObject([
    {},
    {objects: [house.id], revoked_at: null},
  ]);
  const [, , buttons] = appAlert.mock.calls[0]!;
  buttons!.find(button => button.text === 'Закрыть')!.onPress!();
  // `onPress` doesn't hand back its promise, so the test polls until the reload has changed the
  // row.
  await expect.poll(() => rows()[0]!.objects).toEqual([garage.id]);
});

it('keeps its list through a failed load, which a line tells on focus and a dialog by hand', async () => {
  const {owner, standIn} = await withCrew();
  const {team, rows, errors} = await openScreen(owner);
  // Two drops: one for the load by hand, one for the load on focus. The third load gets through
  // and clears `loadError`.
  standIn.faults.dropRequest(GET_MEMBERS, 2);
  await team.load();
  expect(team.getSnapshot()).toMatchObject({loadError: null, busy: false});
  await team.loadOnFocus();
  expect(team.getSnapshot().loadError).toBe('Проверьте связь.');
  expect([errors, rows().length]).toEqual([['Нет связи с сервером'], 1]);
  await team.load();
  expect(team.getSnapshot().loadError).toBeNull();
});

it('ignores a second action, and the answer to the first once the screen is gone', async () => {
  const {owner, standIn} = await withCrew();
  const {team, errors, shared, invites} = await openScreen(owner);
  const created = vi.fn();
  const post = standIn.faults.hold(POST_INVITE);
  const first = team.createInvite('Север', [owner.house.id], created);
  // `task` sets `busy` before its first wait, so this call returns at once and sends nothing.
  await team.createInvite('Юг', [owner.house.id], created);
  await post.arrived;
  expect(team.getSnapshot().busy).toBe(true);
  team.setShown(false);
  post.release();
  await first;

  // The server did make the invite. Only its answer is dropped, so nothing is shared, reported or
  // listed.
  expect(await owner.team.invites(owner.space)).toMatchObject([{name: 'Север'}]);
  expect([errors, shared, invites(), created.mock.calls]).toEqual([[], [], [], []]);
});

it("holds nothing of the books' space for another account", async () => {
  const {owner, member} = await withCrew();
  // The member's session over the owner's books: the account doesn't match the one that the space
  // belongs to.
  const {team} = await openScreen(owner, {session: member});
  expect(team.getSnapshot()).toMatchObject({space: null, rows: []});
  expect(team.getSnapshot().loadError).toContain(
    'принадлежит другому аккаунту. Войдите в тот аккаунт',
  );
  // Called directly, not through `task`, so the error reaches the caller instead of a dialog.
  await expect(team.ensureSpace()).rejects.toThrow('принадлежит другому аккаунту');
});
