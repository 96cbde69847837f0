import {describe, expect, it, vi} from 'vitest';
import {getSetting} from '#/db/settings';
import {currentAccount} from '#/server/identity/account-store';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import type {SourceAnswer} from './source-survey';
import {
  answerSource,
  askingOnce,
  cleanNote,
  needsSourceCheck,
  shouldAskSource,
} from './source-survey';

const STATUS = 'GET /account/source';

async function survey(signedInAs = '+79001234567') {
  const standIn = testStandIn();
  const {db, client, deps, signIn} = await testPhone(standIn, {signedInAs});
  return {
    standIn,
    db,
    signIn,
    shouldAsk: () => shouldAskSource(db, client, deps),
    answer: (key: SourceAnswer, note?: string) => answerSource(db, client, deps, key, note),
  };
}

// A run of spaces and control characters becomes one space, and a note with nothing else becomes
// null. The last row is trimmed before it is cut, so its leading spaces take none of the 100
// characters.
it.each([
  [' на\nвыставке\u0000 \u007fв Москве ', 'на выставке в Москве'],
  [' \t\u0001 ', null],
  [undefined, null],
  [`  ${'я'.repeat(101)}`, 'я'.repeat(100)],
])('cleans the note %j', (typed, note) => {
  expect(cleanNote(typed)).toBe(note);
});

describe('the question', () => {
  it('costs no request without an account', async () => {
    const {standIn, shouldAsk} = await survey('');
    expect(await shouldAsk()).toBe(false);
    expect(standIn.requests()).toEqual([]);
  });

  it('is settled for one account when the server does not want it', async () => {
    const {standIn, db, signIn, shouldAsk} = await survey();
    // The first call stores the server's refusal; the second finds it on the phone and sends
    // nothing, hence one request for two answers.
    expect([await shouldAsk(), await shouldAsk()]).toEqual([false, false]);
    expect(standIn.requests(STATUS)).toHaveLength(1);
    expect(getSetting(db, 'source_asked')).toBe(currentAccount(db)?.support_id);

    standIn.askSource();
    await signIn('+79007654321');
    // The stored mark names the first account, so it doesn't close the question for the second.
    expect(await shouldAsk()).toBe(true);
  });

  it('is not settled by what the server said of the account before', async () => {
    const {standIn, db, signIn, shouldAsk} = await survey();
    // Holds the answer back so that the account can change while the request is out.
    const status = standIn.faults.hold(STATUS);
    const asking = shouldAsk();
    await status.arrived;
    await signIn('+79007654321');
    status.release();
    expect(await asking).toBe(false);
    // Had the late answer been recorded, it would have been stored under the new account, which
    // was never asked about.
    expect(needsSourceCheck(db)).toBe(true);
  });

  it('stays open when the server fails', async () => {
    const {standIn, db, shouldAsk, answer} = await survey();
    standIn.faults.answer(/account\/source/, 500, '', 2);
    // The same failure is swallowed by the check but thrown by the answer, since the sheet has to
    // show it. Neither marks the question as asked.
    expect(await shouldAsk()).toBe(false);
    await expect(answer('vk')).rejects.toMatchObject({kind: 'server'});
    expect(needsSourceCheck(db)).toBe(true);
  });

  it.each<[SourceAnswer, string, string | null]>([
    ['other', 'на\nвыставке', 'на выставке'],
    ['other', ' ', null],
    ['vk', 'на выставке', null],
    ['skip', '', null],
  ])('is settled by the answer %s with the note %j', async (heard, typed, note) => {
    const {standIn, db, answer} = await survey();
    await answer(heard, typed);
    // A note is kept with 'other' alone, and a blank one arrives as null.
    expect(standIn.sourceAnswers()).toEqual([{heard, note}]);
    expect(needsSourceCheck(db)).toBe(false);
  });
});

it('opens only over a tab, after one check at a time, and never a second time', async () => {
  let onTab = false;
  const shouldAsk = vi.fn(() => Promise.resolve(true));
  const open = vi.fn();
  const ask = askingOnce({onTabRoot: () => onTab, shouldAsk, open});
  await ask();
  expect(shouldAsk).not.toHaveBeenCalled();

  onTab = true;
  // The first call sets its pending flag before it waits, so the second returns at once without a
  // check.
  const checks = [ask(), ask()];
  // Leaving the tab during the check stops the opening but doesn't use up the one showing, so a
  // later call may ask again.
  onTab = false;
  await Promise.all(checks);
  expect(shouldAsk).toHaveBeenCalledOnce();
  expect(open).not.toHaveBeenCalled();

  onTab = true;
  await ask();
  await ask();
  // One check from the pair above and one from the call that opened the sheet; the last call stops
  // at the "shown" flag.
  expect(shouldAsk).toHaveBeenCalledTimes(2);
  expect(open).toHaveBeenCalledOnce();
});
