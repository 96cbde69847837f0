import {beforeEach, describe, expect, test, vi} from 'vitest';
import {setSetting} from '#/db/settings';
import {currentAccount} from '#/server/identity/account-store';
import {testPhone} from '../../../tests/server/phone';
import {ConnectionLost} from '../../../tests/server/faults';
import {PNG} from '../../../tests/server/pictures';
import {testStandIn} from '../../../tests/server/stand-in';
import {
  FEEDBACK_DRAFT_MESSAGE,
  FEEDBACK_GAVE_UP_MESSAGE,
  FEEDBACK_OFFLINE_MESSAGE,
  getFeedbackDraft,
} from './draft';
import type {LetterForm, LetterOpening} from './letter-form';
import {FEEDBACK_IMAGE_MISSING, keepLetter, openLetter, sendLetter} from './letter-form';
import {FEEDBACK_IMAGE_FORMAT_MESSAGE, flushFeedbackDraft} from './sending';

const SHOT = 'file:///cache/shot.png';
const UNDER_WAY = 'Отзыв уже отправляется, подождите несколько секунд.';

// `void` matters: Vitest calls a function returned from `beforeEach` as cleanup, and a spy is a
// function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

async function writer(signedInAs?: string) {
  const standIn = testStandIn();
  const {db, deps, client, files} = await testPhone(standIn, {signedInAs});
  files.set(SHOT, PNG);
  // Looks into the same map that the tests clear, so `files.clear()` makes a screenshot vanish for
  // the form and for the pass alike.
  const exists = (uri: string) => files.has(uri);
  const open = (opening: LetterOpening = {}) => openLetter(db, opening, exists);
  const send = (form: LetterForm) => sendLetter(db, client, form, deps, exists);
  return {
    db,
    deps,
    files,
    standIn,
    open,
    send,
    // Does what the screen does on a change: every call with text in it stores a draft under a new
    // client id, not queued.
    type: (form: LetterForm, changed: Partial<LetterForm>) =>
      keepLetter(db, {...form, ...changed}, deps),
    faults: standIn.faults,
    pass: () => flushFeedbackDraft(db, client, deps, exists),
    texts: () => standIn.letters().map(letter => letter.text),
    /** The form after a letter with a screenshot found no connection. */
    sendOffline: () => {
      // One request is dropped, so the next pass gets through.
      standIn.faults.dropRequest('/feedback');
      return send({...open({text: 'Ошибка'}), imageUri: SHOT});
    },
  };
}

describe('sending', () => {
  test('a letter arrives trimmed, with its screenshot and the support number', async () => {
    const {db, standIn, open, send} = await writer('+79001234567');
    const form = {
      ...open({screen: 'report_comment', text: ' Ошибка\n'}),
      imageUri: SHOT,
      canReply: false,
    };
    expect(await send(form)).toMatchObject({text: '', imageUri: null, sent: {id: 1}});
    expect(standIn.letters()).toMatchObject([
      {
        text: 'Ошибка',
        screen: 'report_comment',
        can_reply: false,
        support_id: currentAccount(db)!.support_id,
      },
    ]);
    expect([...standIn.letters()[0]!.screenshot!]).toEqual([...PNG]);
    expect(getFeedbackDraft(db)).toBeNull();
  });

  test('blanks are neither sent nor stored', async () => {
    const {db, standIn, open, send} = await writer();
    expect((await send(open({text: ' \n'}))).failure).toBe(
      'Напишите, что случилось или чего не хватает.',
    );
    // Blank text is refused before anything is saved or requested.
    expect([standIn.requests(), getFeedbackDraft(db)]).toEqual([[], null]);
  });

  // The last column is what `willPass` decides: only the 500 leaves the draft queued. The two bad
  // 200 answers differ in their message because the generic one is for errors that are not a
  // `KeloError`.
  test.each([
    [500, {}, FEEDBACK_OFFLINE_MESSAGE, true],
    [415, {}, FEEDBACK_IMAGE_FORMAT_MESSAGE, false],
    [429, {detail: 'Не так часто'}, 'Не так часто', false],
    [200, {}, 'ответ сервера не по контракту', false],
    [200, '<html>', 'Не удалось отправить, черновик сохранили.', false],
  ])('after %i with %j the draft stays', async (status, body, failure, goesByItself) => {
    const {faults, open, send, pass, texts} = await writer();
    faults.answer('/feedback', status, body);
    expect(await send(open({text: 'Ошибка'}))).toMatchObject({
      ...{text: 'Ошибка', failure, isTried: true, sent: null},
    });
    // A reopened form takes its message from the draft alone, so the server's own words, as for
    // the 429, are not repeated.
    expect(open()).toMatchObject({
      text: 'Ошибка',
      failure: goesByItself ? FEEDBACK_OFFLINE_MESSAGE : FEEDBACK_DRAFT_MESSAGE,
      isTried: goesByItself,
    });
    await pass();
    expect(texts()).toEqual(goesByItself ? ['Ошибка'] : []);
  });

  test('a letter is stored while its answer is awaited, and the pass leaves it alone', async () => {
    const {db, faults, open, send, pass} = await writer();
    const answer = faults.hold('/feedback');
    const sending = send(open({text: 'Ошибка'}));
    await answer.arrived;
    expect(getFeedbackDraft(db)).toMatchObject({text: 'Ошибка', queued: true});
    // The draft is queued with no attempts made, so it is the `underWay` flag that turns the pass
    // away.
    expect(await pass()).toBeNull();
    answer.release();
    // `underWay` belongs to the module, not to one phone: left set, it would make the following
    // tests' letters be refused.
    await sending;
  });

  test('one whose answer was lost arrives once', async () => {
    const {faults, open, send, pass, texts} = await writer();
    faults.loseAnswer('/feedback', 2);
    // Both presses lose their answer. The second reuses the client id of the waiting draft, as
    // does the pass, so the server answers with number 1 again instead of taking a new letter.
    await send(await send(open({text: 'Ошибка'})));
    expect(await pass()).toMatchObject({ok: true, id: 1});
    expect(await pass()).toBeNull();
    expect(texts()).toEqual(['Ошибка']);
  });

  test('the pass gives up after five tries, and a press starts the count again', async () => {
    const {db, faults, standIn, open, send, pass} = await writer();
    faults.dropRequest('/feedback', Infinity);
    await send(open({text: 'Ошибка'}));
    for (let count = 0; count < 7; count++) await pass();
    // One press and five passes make six requests; the last two of the seven passes find
    // `attempts` at 5 and return null.
    expect(standIn.requests('/feedback')).toHaveLength(6);
    expect(open().failure).toBe(FEEDBACK_GAVE_UP_MESSAGE);

    expect((await send(open())).failure).toBe(FEEDBACK_OFFLINE_MESSAGE);
    expect(getFeedbackDraft(db)).toMatchObject({queued: true, attempts: 0});
  });

  test('a damaged draft is read as far as it goes, and sent once', async () => {
    const {db, deps, pass, texts} = await writer();
    const damaged = {
      client_id: 'x',
      text: 'Ошибка',
      image_uri: '',
      screen: 1,
      queued: true,
      attempts: -1,
    };
    setSetting(db, 'feedback_draft', JSON.stringify(damaged), deps);
    expect(getFeedbackDraft(db)).toEqual({
      client_id: '',
      text: 'Ошибка',
      image_uri: null,
      can_reply: true,
      screen: 'menu',
      queued: true,
      attempts: 0,
    });
    // The empty id is replaced by a new one for sending. A draft without an id doesn't count as
    // another letter, so success clears it and the second pass finds nothing.
    await pass();
    await pass();
    expect(texts()).toEqual(['Ошибка']);
  });
});

describe('a letter that was typed and left', () => {
  test('is there again, until it is sent or taken out', async () => {
    const {db, open, type, send, pass, texts} = await writer();
    type(type(open(), {text: 'Оши'}), {text: 'Ошибка', imageUri: SHOT});
    // A typed draft is not queued, so the pass doesn't send it.
    await pass();
    expect(open()).toMatchObject({
      ...{text: 'Ошибка', imageUri: SHOT, failure: FEEDBACK_DRAFT_MESSAGE},
    });
    await send(open());
    expect([texts(), getFeedbackDraft(db)]).toEqual([['Ошибка'], null]);

    type(type(open(), {text: 'И ещё'}), {text: ' '});
    expect(getFeedbackDraft(db)).toBeNull();
  });

  test.each([
    ['arrives', false],
    ['fails', true],
  ])('keeps what was added while the pass was sending it, if that %s', async (_, fails) => {
    const {faults, open, type, sendOffline, pass} = await writer();
    await sendOffline();
    faults.add('/feedback', (request, deliver) => {
      // Typing here happens while the request is under way and stores a draft with another client
      // id. Success then doesn't clear it, and failure doesn't write the old letter over it.
      type(open(), {text: 'Ошибка. И ещё'});
      return fails ? Promise.reject(new ConnectionLost()) : deliver(request);
    });
    await pass();
    expect(open().text).toBe('Ошибка. И ещё');
  });
});

describe('a screenshot whose file is gone', () => {
  test('is left out, and the user is told', async () => {
    const {faults, files, open, send} = await writer();
    files.clear();
    const form = {...open({text: 'Ошибка'}), imageUri: SHOT};
    expect((await send(form)).sent).toEqual({id: 1, note: FEEDBACK_IMAGE_MISSING});

    faults.dropRequest('/feedback');
    expect(await send(form)).toMatchObject({
      imageUri: null,
      failure: `${FEEDBACK_OFFLINE_MESSAGE} Скриншот не найден, уберём его из отзыва.`,
    });
  });

  test('is no change by the user', async () => {
    const {files, open, send, sendOffline, pass, texts} = await writer();
    await sendOffline();
    files.clear();
    // The missing file is null both in the form and in its `stored`, so the two still match and
    // the press below reports the letter as sent, without a second request.
    const form = open();
    expect(form).toMatchObject({
      imageUri: null,
      failure: `${FEEDBACK_OFFLINE_MESSAGE} Скриншот из черновика не найден, отправим без него.`,
    });
    await pass();
    expect((await send(form)).sent).toEqual({});
    expect(texts()).toEqual(['Ошибка']);
  });
});

describe('when the pass sends the draft behind the open form', () => {
  test.each<[string, Partial<LetterForm>, string[]]>([
    ['the same letter is not sent again', {text: 'Ошибка '}, ['Ошибка']],
    ['a longer text is a new letter', {text: 'Ошибка. И ещё'}, ['Ошибка', 'Ошибка. И ещё']],
    ['so is one with another screenshot', {imageUri: null}, ['Ошибка', 'Ошибка']],
  ])('%s', async (_, change, arrived) => {
    const {send, sendOffline, pass, texts} = await writer();
    const form = await sendOffline();
    await pass();
    // Only a new letter gets a number, here 2. For the same one `sent` is empty: the trailing
    // blank of the first row is trimmed before comparing.
    expect((await send({...form, ...change})).sent?.id).toBe(arrived.length === 2 ? 2 : undefined);
    expect(texts()).toEqual(arrived);
  });

  test.each([
    ['an addition', true],
    ['a letter that was never stored', false],
  ])('%s, pressed meanwhile, goes with the next press', async (_, opensOnDraft) => {
    const {faults, open, send, sendOffline, pass, texts} = await writer();
    const blank = open();
    await sendOffline();
    // The first case knows the stored draft and its id, the second has `stored` null because it
    // was opened before there was one.
    const typed = {...(opensOnDraft ? open() : blank), text: 'И ещё'};
    const answer = faults.hold('/feedback');
    const passing = pass();
    // No need to wait for the request to arrive: `pass()` sets `underWay` before its first await.
    const refused = await send(typed);
    expect(refused).toMatchObject({text: 'И ещё', failure: UNDER_WAY});
    answer.release();
    await passing;

    // By now the pass has cleared the draft. The typed text differs from what was stored, so it
    // goes out as a new letter.
    expect((await send(refused)).sent?.id).toBe(2);
    expect(texts()).toEqual(['Ошибка', 'И ещё']);
  });
});

describe('a given text', () => {
  test('is cut to the length of a letter', async () => {
    const {open} = await writer();
    expect(open({text: 'а'.repeat(4100)}).text).toHaveLength(4000);
  });

  test("follows the draft's, once", async () => {
    const {faults, open, send, sendOffline} = await writer();
    await sendOffline();
    const complaint = {screen: 'report_comment', text: 'Жалоба. Причина: '};
    // The draft's own screen wins over that of the complaint.
    expect(open(complaint)).toMatchObject({text: 'Ошибка\n\nЖалоба. Причина: ', screen: 'menu'});

    faults.dropRequest('/feedback');
    await send(open(complaint));
    // Sending stored the text trimmed. The complaint is trimmed too before it is looked for in the
    // draft, so its final blank doesn't cause it to be added twice.
    expect(open(complaint).text).toBe('Ошибка\n\nЖалоба. Причина:');
  });
});
