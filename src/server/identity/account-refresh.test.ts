import {describe, expect, it} from 'vitest';
import {getSetting, setSetting} from '#/db/settings';
import {SIGNED_OUT_TEXT, teamNotice} from '#/server/attention/team-notice';
import type {TestPhone} from '../../../tests/server/phone';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {claimDataId, refreshAccount} from './account-refresh';
import {authEpoch, currentAccount, dataIdToClaim, rememberAccount} from './account-store';

const PHONE = '+79001234567';

const refresh = ({db, client, deps}: TestPhone) => refreshAccount(db, client, deps);
const claim = ({db, client, deps}: TestPhone) => claimDataId(db, client, deps);

/**
 * Signs out on both sides. rememberAccount is forced by default, so the epoch is renewed too. With
 * authLogout alone the phone still holds its account until a refresh brings the news.
 */
async function logOut({db, client, deps}: TestPhone): Promise<void> {
  await client.authLogout();
  rememberAccount(db, null, deps);
}

async function signedIn() {
  const standIn = testStandIn();
  return {standIn, phone: await testPhone(standIn, {signedInAs: PHONE})};
}

describe('refreshAccount', () => {
  it('keeps the account through a failure, and loses it when the server says so', async () => {
    const {standIn, phone} = await signedIn();
    await phone.client.authLogout();
    // The fault serves one answer: the first refresh meets the 500, the second gets through.
    standIn.faults.answer('/me', 500);
    expect(await refresh(phone)).toBeNull();
    expect(currentAccount(phone.db)?.phone).toBe(PHONE);
    // A null result means that no answer was used; an object whose account is null is the server's
    // word that nobody is signed in, and only this clears the account.
    expect(await refresh(phone)).toMatchObject({account: null});
    expect(currentAccount(phone.db)).toBeNull();
  });

  it('tells whoever was signed out without his doing, until he is back', async () => {
    const {phone} = await signedIn();
    const {db, client} = phone;
    await logOut(phone);
    await refresh(phone);
    // The refresh found no account stored, so nothing was lost behind the user's back and no
    // notice is due.
    expect(teamNotice(db)).toBeNull();

    await phone.signIn(PHONE);
    await client.authLogout();
    // The second pass finds the phone signed out already. It must neither need a new notice nor
    // clear the one from the first pass.
    for (let times = 0; times < 2; times++) await refresh(phone);
    expect(teamNotice(db)).toBe(SIGNED_OUT_TEXT);
    await phone.signIn(PHONE);
    expect(teamNotice(db)).toBeNull();
  });

  it('does not undo a sign-in that its answer has crossed', async () => {
    const standIn = testStandIn();
    const phone = await testPhone(standIn);
    const answer = standIn.faults.hold('/me');
    const refreshing = refresh(phone);
    // The epoch has been read and the request is out; the sign-in now renews the epoch, so the
    // held answer is dropped.
    await answer.arrived;
    await phone.signIn(PHONE);
    answer.release();
    expect(await refreshing).toBeNull();
    expect(currentAccount(phone.db)?.phone).toBe(PHONE);
  });
});

describe('claimDataId', () => {
  const RESTORED = 'b'.repeat(32);

  async function restored() {
    const {standIn, phone} = await signedIn();
    // Written directly, as a restore would leave it: the id differs from the claimed one, so
    // dataIdToClaim returns it.
    setSetting(phone.db, 'data_id', RESTORED, phone.deps);
    return {standIn, phone};
  }

  it('makes a data id and no request while nobody is signed in', async () => {
    const standIn = testStandIn();
    const phone = await testPhone(standIn);
    await claim(phone);
    // ensureDataId runs before the account is looked at, so the id is made even though the pass
    // then ends without a claim.
    expect(getSetting(phone.db, 'data_id')).toHaveLength(32);
    expect(standIn.requests()).toEqual([]);
  });

  it('claims restored books until the answer has come, under a new epoch', async () => {
    const {standIn, phone} = await restored();
    const epoch = authEpoch(phone.db);
    standIn.faults.loseAnswer('/auth/claim-data');
    await claim(phone);
    expect(dataIdToClaim(phone.db)).toBe(RESTORED);
    await claim(phone);
    await claim(phone);
    expect(getSetting(phone.db, 'data_id_claimed')).toBe(RESTORED);
    expect(authEpoch(phone.db)).not.toBe(epoch);
    // Three passes, two claims: the first loses its answer and ends in the catch, the second
    // succeeds and goes on to the single /me, the third finds the id claimed and sends nothing.
    expect(standIn.requests('/auth/claim-data')).toHaveLength(2);
    expect(standIn.requests('/me')).toHaveLength(1);
  });

  it('does not undo a logout that its answer has crossed', async () => {
    const {standIn, phone} = await restored();
    const answer = standIn.faults.hold('/auth/claim-data');
    const claiming = claim(phone);
    await answer.arrived;
    await logOut(phone);
    // Read after the logout, which has renewed the epoch itself; if it is still the same at the
    // end, the late answer has stored no sign-in.
    const epoch = authEpoch(phone.db);
    answer.release();
    await claiming;
    expect(currentAccount(phone.db)).toBeNull();
    expect(authEpoch(phone.db)).toBe(epoch);
    expect(getSetting(phone.db, 'data_id_claimed')).not.toBe(RESTORED);
  });
});
