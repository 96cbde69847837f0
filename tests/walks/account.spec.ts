import type {Page} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';
import {MESSENGER_ORIGIN} from '../server/controls';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';
import {provePhone, signIn} from './signing-in';
import {button, field} from './steps';

const PHONE = '+79001234567';
const NEW_PHONE = '+79007654321';
const EMAIL = 'ivan@example.com';

async function openProfile(page: Page): Promise<void> {
  await openTabs(page);
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await shown(page, 'вход в аккаунт').click();
}

async function openSignIn(page: Page): Promise<void> {
  await openProfile(page);
  await button(page, 'Войти по SMS').click();
}

async function proveEmail(page: Page, standIn: ControlledStandIn, confirm: string) {
  // Typed with a space and capitals, while the code is looked up under the plain address, so this
  // passes only if the address is tidied on the way.
  await field(page, 'Почта').fill(' Ivan@Example.com');
  await button(page, 'Получить код на почту').click();
  await expect(shown(page, 'Отправили письмо с кодом из 6 цифр.')).toBeVisible();
  await field(page, 'Код из письма').fill(standIn.lastCode(EMAIL));
  await button(page, confirm).click();
}

async function openSignedIn(page: Page, standIn: ControlledStandIn): Promise<void> {
  await openTabs(page);
  await signIn(page, standIn, PHONE);
  // Opened by its address, so the page loads anew and has to find the session in what was stored.
  await page.goto('/account');
}

async function expectSignedIn(page: Page, address: string): Promise<void> {
  await expect(shown(page, 'Способы входа')).toBeVisible();
  await expect(shown(page, address, {exact: true})).toBeVisible();
}

/**
 * Also closes the dialog, so that the walk can go on with the screen behind it.
 */
async function expectDialog(page: Page, text: string | RegExp): Promise<void> {
  await expect(shown(page, text)).toBeVisible();
  await button(page, 'Понятно').click();
}

test('signs in by phone after a wrong code, and logs out only through the server', async ({
  page,
  standIn,
}) => {
  await openSignIn(page);
  // Nine digits are one short of a number; the tenth enables the button.
  await field(page, 'Номер телефона').fill('(900) 123-45-6');
  await expect(button(page, 'Получить код звонком')).toBeDisabled();
  await field(page, 'Номер телефона').fill('(900) 123-45-67');
  // A double click must still send one request, or the user would get two calls.
  await button(page, 'Получить код звонком').dblclick();
  await expect(shown(page, 'введите 4 последние цифры номера')).toBeVisible();
  expect(standIn.requests('/auth/request')).toHaveLength(1);
  await button(page, 'Продиктовать код').click();
  await expect(shown(page, 'продиктуем код из 4 цифр')).toBeVisible();
  await expect(button(page, 'Продиктовать код')).toBeHidden();

  const code = standIn.lastCode(PHONE);
  // Some code that is surely not the right one: 0000, or 1111 if 0000 was sent.
  const wrong = code === '0000' ? '1111' : '0000';
  // Four characters but three digits, so the space must not count towards the code.
  await field(page, 'Код').fill(' 123');
  await expect(button(page, 'Подтвердить')).toBeDisabled();
  await field(page, 'Код').fill(wrong);
  await button(page, 'Подтвердить').click();
  await expectDialog(page, 'Неверный код.');
  // The wrong code stays in the field for the user to correct.
  await expect(field(page, 'Код')).toHaveValue(wrong);
  await field(page, 'Код').fill(code);
  await button(page, 'Подтвердить').click();
  await expectSignedIn(page, PHONE);
  await expect(shown(page, /^[A-Z]{2} \d{3}-\d{3}$/)).toBeVisible();

  const logOut = async () => {
    await button(page, /^Выйти\. /).click();
    await button(page, 'Выйти').click();
  };
  // While the server hasn't confirmed the logout, the phone has to stay signed in, after a reload
  // too. The fault is used up by the first try, so the second one gets through.
  standIn.faults.answer('/auth/logout', 503);
  await logOut();
  await expectDialog(page, 'сервер ответил 503');
  await page.reload();
  await expectSignedIn(page, PHONE);
  await logOut();
  await expect(shown(page, 'Вход по номеру')).toBeVisible();
});

test('keeps the typed name of the profile when the user goes on to sign in', async ({page}) => {
  // A locator is looked up anew at each use, so this one works before the profile is open and
  // after the reload.
  const name = field(page, 'Имя (в шапку отчёта)');
  await openProfile(page);
  await name.fill('Иван');
  await button(page, 'Войти по SMS').click();
  await expect(shown(page, 'Вход по номеру')).toBeVisible();
  // Drops what the page held in memory, so the name can only come from storage.
  await page.reload();
  await page.goto('/menu/profile');
  await expect(name).toHaveValue('Иван');

  // Left at once by the back button, with no step that saves: the name has to be kept all the
  // same.
  await name.fill('Иван Петров');
  await button(page, 'Назад').click();
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await expect(shown(page, 'Иван Петров')).toBeVisible();
});

test('signs in by e-mail, binds a number and deletes the account', async ({page, standIn}) => {
  await openSignIn(page);
  await button(page, 'Войти по почте').click();
  // Puts the phone's clock a day ahead of the server's; the sign-in has to work in spite of it.
  await page.clock.setSystemTime(Date.now() + 86_400_000);
  await proveEmail(page, standIn, 'Войти');
  await expectSignedIn(page, EMAIL);
  // Its clock was wrong.
  await page.clock.setSystemTime(Date.now());
  await page.goBack();
  await expect(shown(page, EMAIL)).toBeVisible();
  await button(page, 'Аккаунт').click();

  await button(page, 'Привязать номер').click();
  await provePhone(page, standIn, PHONE, 'Привязать номер');
  await expectDialog(page, 'Номер привязан');
  await expectSignedIn(page, PHONE);
  await expect(shown(page, 'Привяжите и номер, и почту')).toBeHidden();

  await button(page, /^Удалить аккаунт/).click();
  await expect(button(page, 'Удалить навсегда')).toBeDisabled();
  // Small letters and spaces around the word are accepted.
  await field(page, 'Чтобы подтвердить, введите УДАЛИТЬ').fill(' удалить ');
  await button(page, 'Удалить навсегда').click();
  await expectDialog(page, 'Аккаунт удалён');
  await expect(shown(page, 'Вход по номеру')).toBeVisible();
  // With `/me` out of reach the profile can't tell whether there is an account, so it has to say
  // that it is waiting for the network.
  standIn.faults.dropRequest('/me', Infinity);
  await page.goBack();
  await expect(shown(page, 'Данные появятся, когда будет сеть.')).toBeVisible();
  standIn.faults.clear();
  await page.reload();
  await expect(shown(page, 'не подключён')).toBeVisible();
});

test('signs in through MAX, which a logout does not start again', async ({page, standIn}) => {
  // Set on the context and not on the page, because the messenger opens in a window of its own.
  await page.context().route(`${MESSENGER_ORIGIN}/**`, route => route.fulfill({body: 'MAX'}));
  await openProfile(page);
  // Waiting starts before the click, or the window could open unnoticed.
  const opening = page.waitForEvent('popup');
  await button(page, 'Войти через MAX').click();
  const messenger = await opening;
  await expect(messenger).toHaveURL(new RegExp(`^${MESSENGER_ORIGIN}`));
  await messenger.close();

  const code = await page.getByRole('heading', {name: /^\d{3}$/}).innerText();
  expect(standIn.confirmMax(code, PHONE)).toBe(true);
  await expectSignedIn(page, PHONE);

  await button(page, /^Выйти\. /).click();
  await button(page, 'Выйти').click();
  await expect(button(page, 'Войти через MAX')).toBeVisible();
  // Still the one request from the first sign-in: the logout came back to the button without
  // starting another.
  expect(standIn.requests('/auth/max/start')).toHaveLength(1);

  // A link that would run a script must not be opened: the user gets the dialog, and the context
  // still has a single page.
  const script = {token: 'a'.repeat(32), link: 'javascript:alert(1)', confirm_code: '123'};
  standIn.faults.answer('/auth/max/start', 200, {...script, expires_in: 300});
  // Pending for as long as it is asked, so the attempt ends by the cancel button and not by an
  // answer.
  standIn.faults.answer('/auth/max/status', 200, {state: 'pending'}, Infinity);
  await button(page, 'Войти через MAX').click();
  await expectDialog(page, 'Не открылся MAX');
  expect(page.context().pages()).toHaveLength(1);
  await button(page, 'Отмена').click();
  await expect(button(page, 'Войти через MAX')).toBeVisible();
});

test('binds an e-mail and changes the number, which signs the other phone out', async ({
  page,
  standIn,
  anotherPhone,
}) => {
  await openSignedIn(page, standIn);
  await button(page, 'Привязать почту').click();
  await proveEmail(page, standIn, 'Привязать почту');
  await expectDialog(page, 'Почта привязана');
  await expectSignedIn(page, EMAIL);

  const other = await anotherPhone();
  // Same number, so the same account: the other phone sees the e-mail that was bound on the first.
  await openSignedIn(other, standIn);
  await expectSignedIn(other, EMAIL);

  await button(page, 'Сменить номер').click();
  await provePhone(page, standIn, NEW_PHONE, 'Сменить номер');
  await expectDialog(page, 'Номер изменён');
  await expectSignedIn(page, NEW_PHONE);

  // The other phone was told nothing; it finds out that its session is over when it opens the
  // profile.
  await other.goto('/menu/profile');
  await expect(shown(other, 'не подключён')).toBeVisible();
  await button(other, 'Войти по SMS').click();
  await expect(shown(other, 'Вход по номеру')).toBeVisible();
});

test('a number that has an account of its own is refused with the way to go over to it', async ({
  page,
  standIn,
  anotherPhone,
}) => {
  // The other phone signs in first, so that the new number already has an account when this one
  // asks for it.
  const other = await anotherPhone();
  await openTabs(other);
  await signIn(other, standIn, NEW_PHONE);
  await openSignedIn(page, standIn);
  await button(page, 'Сменить номер').click();
  await provePhone(page, standIn, NEW_PHONE, 'Сменить номер');
  await expectDialog(page, /войдите этим номером.*«Перенести в этот аккаунт»/);
  // The refusal leaves the old number in place.
  await expectSignedIn(page, PHONE);
});

test('screens that were opened without a network fill once it is back', async ({page, context}) => {
  const offline = shown(page, 'Нет связи с сервером');
  const byEmail = button(page, 'Войти по почте');
  await openTabs(page);
  await page.getByRole('tab', {name: 'Ещё'}).click();
  // Cut off once the tabs are open, since the page itself has to be loaded over the network.
  await context.setOffline(true);
  await button(page, /^Уведомления/).click();
  await expect(offline).toBeVisible();
  await context.setOffline(false);
  await expect(offline).toBeHidden();
  await page.goBack();

  await context.setOffline(true);
  await shown(page, 'вход в аккаунт').click();
  await expect(offline).toBeVisible();
  await context.setOffline(false);
  await expect(byEmail).toBeVisible();

  // Here the screen opens with the SMS button and without the way in by e-mail, which shows up by
  // itself when the network is back.
  await context.setOffline(true);
  await button(page, 'Войти по SMS').click();
  await expect(button(page, 'Прислать SMS')).toBeVisible();
  await expect(byEmail).toBeHidden();
  await context.setOffline(false);
  await expect(byEmail).toBeVisible();
});

test('gives the consent without a server, and takes it back', async ({page, standIn}) => {
  // An event whose answer a reload cuts off is sent again.
  const events = () => [...new Set(standIn.consentEvents().map(({event}) => event))];
  await openProfile(page);
  await button(page, 'Согласие на распознавание').click();
  await expect(button(page, 'Продолжить')).toBeDisabled();
  await page.getByRole('checkbox').click();
  // Going on by hand must not count as consent, even with the box ticked.
  await button(page, 'Не сейчас - ввожу вручную').click();
  await expect(shown(page, 'нет согласия')).toBeVisible();

  // The pattern matches any address, so nothing reaches the server and the consent has to be kept
  // on the phone.
  standIn.faults.dropRequest(/^/, Infinity);
  await button(page, 'Согласие на распознавание').click();
  await page.getByRole('checkbox').click();
  await button(page, 'Продолжить').click();
  await expect(shown(page, 'согласие дано')).toBeVisible();
  expect(events()).toEqual([]);

  standIn.faults.clear();
  await page.goto('/ai-consent');
  await expect(shown(page, 'Согласие уже дано.')).toBeVisible();
  await expect(page.getByRole('checkbox')).toBeHidden();
  // Polled, because the stored event is sent in the background after the page has opened.
  await expect.poll(events).toEqual(['given']);

  await page.goto('/menu/profile');
  await button(page, 'Отозвать').click();
  // The confirmation has a button with the same name, and it comes last on the page.
  await button(page, 'Отозвать').last().click();
  await expect(shown(page, 'нет согласия')).toBeVisible();
  await expect.poll(events).toEqual(['given', 'revoked']);
});

test('asks on a tab where the user heard of the app, and keeps his note through a failure', async ({
  page,
  standIn,
}) => {
  // Set before the sign-in, so that the question is already waiting when the tab opens.
  standIn.askSource();
  await openTabs(page);
  await signIn(page, standIn);
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await expect(shown(page, 'Откуда узнали о Varnek?')).toBeVisible();
  await button(page, 'Другое').click();
  await field(page, 'Где именно? (необязательно)').fill('  на   выставке ');

  // Fails once, so the second press sends the same answer without the user typing it again.
  standIn.faults.answer('POST /account/source', 500);
  await button(page, 'Отправить').click();
  await expect(shown(page, 'Не получилось отправить - нет связи.')).toBeVisible();
  await button(page, 'Отправить').click();
  await expect(page.getByRole('tab', {name: 'Ещё', selected: true})).toBeVisible();
  // One answer in all: the failed try left none, and the note lost its outer and repeated spaces.
  expect(standIn.sourceAnswers()).toEqual([{heard: 'other', note: 'на выставке'}]);
});
