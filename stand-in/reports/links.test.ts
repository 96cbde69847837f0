import {describe, expect, it} from 'vitest';
import {jsonBytes} from '#/domain';
import {SAMPLE_REPORT} from '../../tests/books/sample-report';
import {testPhone} from '../../tests/server/phone';
import {PDF, PNG} from '../../tests/server/pictures';
import {testStandIn} from '../../tests/server/stand-in';

const PHONE = '+79001234567';
/**
 * Exactly the life of a link. A link is active only while its expiry is later than the clock, so a
 * move by this much is just enough to end it.
 */
const MONTH = 30 * 24 * 60 * 60;
/**
 * Closes an attribute and a textarea, the two places where typed text is put back, before it opens
 * a script.
 */
const MARKUP = '"></textarea><script>alert(1)</script>';

async function open(model = SAMPLE_REPORT) {
  const standIn = testStandIn();
  const {client, files} = await testPhone(standIn, {signedInAs: PHONE});
  // Both are sent as image/jpeg, but the server looks at the bytes: the PDF is dropped, and the
  // PNG becomes photo 1.
  files.set('scan', PDF).set('wall', PNG);
  const photos = [...files.keys()].map(uri => ({uri, name: 'photo.jpg', type: 'image/jpeg'}));
  const link = await client.createReportLink(model, photos);
  // Functions rather than values, so that each call asks the server again after what the test has
  // done.
  const read = async () => (await standIn.fetch(link.url)).text();
  return {standIn, client, ...link, read, status: () => client.reportLinkStatus(link.id)};
}

describe('a link', () => {
  it('tells the phone the newest comments that a synced record can hold, and its page has all', async () => {
    const {standIn, url, read, status} = await open();
    // Four signs 480 times are 1920, which with the number stays under the 2000 allowed. The signs
    // are costly ones: two take two bytes each in UTF-8, and the quote and the backslash are
    // escaped, again when JSON is put into JSON.
    const texts = Array.from({length: 40}, (_, n) => `${n}: ${'«"\\я'.repeat(480)}`);
    for (const text of texts) await standIn.commentOnLink(url, 'Анна', text);
    const {comments} = await status();
    expect(comments.length).toBeGreaterThan(5);
    // The tail of the list, so the newest are kept and still come with the oldest first.
    expect(comments.map(({text}) => text)).toEqual(texts.slice(-comments.length));
    expect(jsonBytes({comments_json: JSON.stringify(comments)})).toBeLessThan(62_000);
    expect((await read()).match(/<article>/g)).toHaveLength(40);
  });

  it("is its device's and its account's, and nobody else's", async () => {
    const {standIn, client, id, url} = await open();
    expect(url).toMatch(/^http:\/\/localhost\/r\/[0-9a-f]{32}$/);
    const {client: stranger} = await testPhone(standIn);
    await expect(stranger.reportLinkStatus(id)).rejects.toMatchObject({status: 404});
    await expect(stranger.revokeReportLink(id)).rejects.toMatchObject({status: 403});
    const own = await stranger.createReportLink(SAMPLE_REPORT, []);
    // Neither this phone nor the stranger is given an account. If two missing accounts counted as
    // equal, this phone would get the other's status.
    const {client: another} = await testPhone(standIn);
    await expect(another.reportLinkStatus(own.id)).rejects.toMatchObject({status: 404});
    await stranger.revokeReportLink(own.id);

    standIn.moveClock(60);
    // A second device of the same account may revoke the link, though another device made it.
    await (await testPhone(standIn, {signedInAs: PHONE})).client.revokeReportLink(id);
    expect(await client.reportLinkStatus(id)).toMatchObject({status: 'revoked'});
    // The stranger got a 403 for this link while it was active. Now that it is closed the same
    // call succeeds, as it does for 99, which no link has.
    await Promise.all([id, 99].map(closed => stranger.revokeReportLink(closed)));
  });

  it.each<[string, (opened: Awaited<ReturnType<typeof open>>) => unknown, string]>([
    ['revoked', ({client, id}) => client.revokeReportLink(id), 'revoked'],
    ['a month old', ({standIn}) => standIn.moveClock(MONTH), 'expired'],
    ['of a deleted account', ({client}) => client.authDeleteAccount('УДАЛИТЬ'), 'revoked'],
  ])('that is %s shows and takes nothing more', async (_, end, expected) => {
    const opened = await open();
    const {standIn, url, status} = opened;
    await standIn.commentOnLink(url, 'Анна', 'Вопрос');
    await end(opened);
    for (const reply of [
      await standIn.fetch(url),
      await standIn.fetch(`${url}/photos/1`),
      await standIn.acceptLink(url, 'Анна'),
      await standIn.commentOnLink(url, 'Анна', 'Ещё вопрос'),
    ]) {
      const page = await reply.text();
      expect([reply.status, page.includes('Квартира')]).toEqual([404, false]);
      expect(page).toContain('Ссылка больше не действует');
    }
    const comments = [{text: 'Вопрос'}];
    // The phone still learns how the link ended and keeps the earlier comment, while the later
    // acceptance and comment left no trace. After the account is deleted, the link is still found
    // as the device's own.
    expect(await status()).toMatchObject({status: expected, accepted_at: null, comments});
  });
});

describe("the customer's page", () => {
  it('lets nothing from outside become markup, and shows only uploaded pictures', async () => {
    const model = {...SAMPLE_REPORT, intro: MARKUP, photos: ['https://elsewhere.example/a.jpg']};
    const {standIn, url, read} = await open(model);
    // Three times 38 characters make 114, over the 100 allowed for a name, so the refused page has
    // to echo both fields.
    const refused = await standIn.commentOnLink(url, MARKUP.repeat(3), MARKUP);
    expect(await refused.text()).not.toContain('<script');
    await standIn.acceptLink(url, MARKUP);
    await standIn.commentOnLink(url, MARKUP, MARKUP);
    const page = await read();
    expect(page).not.toContain('<script');
    // The whole page has one src: the foreign address in the model is gone.
    expect(page.match(/src="[^"]*"/g)).toEqual([`src="${new URL(url).pathname}/photos/1"`]);

    const photo = await standIn.fetch(`${url}/photos/1`);
    expect(photo.headers.get('Content-Type')).toBe('image/png');
    for (const {headers} of [refused, photo, await standIn.fetch(url)]) {
      expect(Object.fromEntries(headers)).toMatchObject({
        'content-security-policy': expect.stringMatching(/^default-src 'none';/) as string,
        'x-content-type-options': 'nosniff',
        'cache-control': 'no-store',
        'referrer-policy': 'no-referrer',
      });
    }
  });

  it('keeps the first acceptance', async () => {
    const {standIn, url, read, status} = await open();
    // Trimming leaves nothing of this name, so it is refused; the next one is stored without its
    // spaces.
    expect((await standIn.acceptLink(url, ' ')).status).toBe(422);
    expect((await standIn.acceptLink(url, ' Анна ')).status).toBe(303);
    await standIn.acceptLink(url, 'Борис');
    expect(await status()).toMatchObject({accepted_by: 'Анна'});
    expect(await read()).toContain('Работы приняты: Анна');
    expect(await read()).not.toContain('Принять работы');
  });

  it.each([
    ['', 'Вопрос', 'Укажите своё имя.'],
    ['я'.repeat(101), 'Вопрос', 'Имя - не длиннее 100 знаков.'],
    ['Анна', '', 'Напишите комментарий.'],
    ['Анна', 'я'.repeat(2001), 'Комментарий - не длиннее 2000 знаков.'],
  ])('refuses a comment and keeps what was typed (%#)', async (name, text, refusal) => {
    const {standIn, url, status} = await open();
    const page = await (await standIn.commentOnLink(url, name, text)).text();
    for (const part of [refusal, `value="${name}"`, `>${text}</textarea>`]) {
      expect(page).toContain(part);
    }
    expect(await status()).toMatchObject({comments: []});
  });

  it('takes 200 comments, each at a time of its own', async () => {
    const {standIn, url, status} = await open();
    for (let count = 0; count < 200; count++) await standIn.commentOnLink(url, 'Анна', 'Да');
    expect((await standIn.commentOnLink(url, 'Анна', 'Да')).status).toBe(422);
    const {comments} = await status();
    // Comments may arrive within one millisecond, yet each is put at least one after the last.
    // Equal times would also break the table's primary key.
    expect(new Set(comments.map(comment => comment.created_at)).size).toBe(200);
  });
});
