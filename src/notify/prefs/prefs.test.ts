import {beforeEach, describe, expect, it, test, vi} from 'vitest';
import {getSetting, setSetting} from '#/db/settings';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {sanitizePatch} from './patch';
import {loadView, ownerOf, readPending, setChoice} from './stored-prefs';
import {OFFLINE_TEXT, syncPrefs} from './sync-prefs';
import {buildView} from './view';

const SAVE = 'PUT /notify/prefs';

// `void` matters: Vitest runs a function returned from `beforeEach` as a clean-up, and a spy is a
// function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/**
 * The default holds only when the argument is left out, so `openPhone({})` gives a phone that
 * isn't signed in.
 */
async function openPhone(options: {signedInAs?: string} = {signedInAs: '+79001234567'}) {
  const standIn = testStandIn();
  const phone = await testPhone(standIn, options);
  const {db, deps, client} = phone;
  return {
    ...phone,
    faults: standIn.faults,
    mailNews: (on: boolean) => setChoice(db, 'news', 'email', on, deps),
    sync: () => syncPrefs(db, client.notify, deps),
    serverMailsNews: async () => (await client.notify.prefs()).groups[2]?.email,
  };
}

test('the owner is the hash of the stamp, in which an emptied setting differs from none', () => {
  const db = memoryDb();
  expect(ownerOf(db)).toBe('7a135a58');
  // The hashes are pinned because a changed stamp or hash would make the records already on a
  // phone read as nothing.
  const owners = ['', 'https://стенд.example'].map(endpoint => {
    setSetting(db, 'llm_endpoint', endpoint, fixedDeps());
    return ownerOf(db);
  });
  expect(owners).toEqual(['8c06753b', '74ab0da1']);
});

// In the third row each entry fails for one reason: a capital letter, 33 characters where 32 are
// allowed, no choices at all, and a number instead of a boolean. In the last row only `email` is
// both a known channel and a boolean.
test.each([
  [null, {}],
  [[{phone: true}], {}],
  [{News: {max: true}, ['a'.repeat(33)]: {max: true}, news: null, brigade: {max: 1}}, {}],
  [{news: {email: false, sms: true, phone: 'yes'}}, {news: {email: false}}],
])('of the stored patch %j there stays %j', (stored, patch) => {
  expect(sanitizePatch(stored)).toEqual(patch);
});

test('the view lays the choices over the groups that the server lists', () => {
  const off = {phone: false, max: false, email: false};
  const groups = [
    {id: 'news', title: '', ...off},
    {id: 'bills', title: 'Счета', ...off},
    {id: 'other', title: '', ...off},
  ];
  // The choice for `news` equals the server's value, so it isn't unsaved; `bills` alone makes
  // `hasPending` true; `brigade` isn't listed by the server and gets no row.
  const patch = {news: {max: false}, bills: {max: true}, brigade: {max: true}};
  expect(buildView({groups, channels: {max: true, email: false}}, patch)).toMatchObject({
    groups: [
      {title: 'Новости', hint: 'Объявления Zurade Doda - редко и по делу', unsaved: false},
      {title: 'Счета', hint: null, max: true, unsaved: true},
      {title: 'other'},
    ],
    hasPending: true,
    push: null,
  });
});

test('a choice for a group that can have none is refused', () => {
  const db = memoryDb();
  const choose = () => setChoice(db, 'News', 'max', true, fixedDeps());
  expect(choose).toThrow('Неизвестная группа уведомлений');
  expect(getSetting(db, 'notify_pending')).toBeNull();
});

describe('a sync', () => {
  it('sends a choice that was taken back, since a lost answer may hide the first', async () => {
    const {db, faults, mailNews, sync, serverMailsNews} = await openPhone();
    expect(mailNews(true).hasPending).toBe(true);
    faults.loseAnswer(SAVE);
    expect(await sync()).toMatchObject({status: 'offline', message: OFFLINE_TEXT});
    // Nothing looks pending, since `false` equals the last value known here, but the stored patch
    // still holds it and the next sync sends it.
    expect(mailNews(false).hasPending).toBe(false);
    expect(await sync()).toMatchObject({status: 'ok', view: {channels: {max: false}}});
    expect([await serverMailsNews(), readPending(db)]).toEqual([false, {}]);
  });

  it('waits for the one before it, so that the later choice wins', async () => {
    const {db, faults, mailNews, sync, serverMailsNews} = await openPhone();
    mailNews(true);
    let second: Promise<unknown> | undefined;
    faults.add(SAVE, async (request, pass) => {
      mailNews(false);
      // Not awaited on its own: the second sync waits for the first, which waits for this handler,
      // so the two would hang. The race lets go after 50 ms.
      second = sync();
      // Time enough for a request that didn't wait to overtake this one.
      await Promise.race([second, new Promise(resolve => setTimeout(resolve, 50))]);
      return pass(request);
    });
    // The first answer says `true`, but the pending `false` differs from what was sent, so it
    // stays and lies over the answer.
    expect((await sync()).view.groups[2]).toMatchObject({email: false, unsaved: true});
    await second;
    expect([await serverMailsNews(), readPending(db)]).toEqual([false, {}]);
  });

  // The last column tells whether the choice is still pending: only a 422 drops it.
  it.each([
    [503, '', 'offline', OFFLINE_TEXT, true],
    [401, '', 'error', 'Сервер не узнал телефон. Откройте «Ещё → Профиль и план»', true],
    [403, {detail: 'Нельзя'}, 'error', 'Сервер не сохранил настройки: Нельзя', true],
    [200, {groups: 1}, 'error', 'Не удалось прочитать ответ сервера.', true],
    [422, '', 'error', 'Сервер не принял настройки - похоже, приложение устарело.', false],
  ])('that is answered with %i says so', async (code, body, status, text, isKept) => {
    const {db, deps, faults, mailNews, sessionClient} = await openPhone();
    mailNews(true);
    faults.answer(SAVE, code, body);
    expect(await syncPrefs(db, sessionClient().notify, deps)).toMatchObject({
      status,
      message: expect.stringContaining(text) as string,
      view: {hasPending: isKept},
    });
  });

  it.each([200, 422])("leaves the next account's records alone after a %i", async code => {
    const {db, faults, mailNews, sync, signIn} = await openPhone();
    await sync();
    mailNews(true);
    faults.add(SAVE, async (request, pass) => {
      const answer = await pass(request);
      await signIn('+79007654321');
      expect(loadView(db)).toEqual(buildView(null, {}));
      // The new account makes the very choice that was sent, so comparing values would drop it;
      // only the owner check in `exchange` keeps it.
      mailNews(true);
      return code === 200 ? answer : new Response(null, {status: code});
    });
    expect((await sync()).view).toEqual(buildView(null, {news: {email: true}}));
  });

  it('that registers the phone drops the answer, which was asked for under no identity', async () => {
    const {sync} = await openPhone({});
    expect(await sync()).toEqual({status: 'ok', view: buildView(null, {})});
    // `push` is no longer null, which shows that the second answer was stored: the identity stayed
    // the same throughout that request.
    expect((await sync()).view.push).toBe(false);
  });
});
