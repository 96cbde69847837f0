/*
 * Shared moves for walks with an owner, a crew and its worker, each played on a page of its own.
 * The usual order is openOwner and openWorker, then inviteCrew, whose code goes to joinByLink,
 * then giveShare; openCrewAtWork runs them in one call. After that the worker enters work and
 * sends reports, which the owner accepts. Most helpers leave the page on a particular screen, and
 * the next one may count on that.
 */
import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';
import {expectReady, openTabs, shown} from './opening';
import {signIn} from './signing-in';
import {answer, button} from './steps';

export const WORKER = '+79005550001';
const CREW = 'Электрики';

/**
 * Two groups of six characters from the base32 alphabet. The anchors make it match an element that
 * holds the code and nothing else.
 */
const CODE = /^[A-Z2-7]{6}-[A-Z2-7]{6}$/;

/** A signed-in owner of "Дом" and "Гараж", with "Штроба" at 90 ₽ a metre and "Кабель" in the house. */
export async function openOwner(page: Page, standIn: ControlledStandIn): Promise<void> {
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // Prices are in hundredths: 9000 is 90 ₽. The work type is created before the objects, and the
    // wait at the end expects it in both of them.
    ledger.createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 9000}, deps);
    const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
    ledger.createObject(db, {name: 'Гараж'}, deps);
    const cable = ledger.createMaterial(
      db,
      {name: 'Кабель', unit: 'м', is_consumable: false},
      deps,
    );
    const items = [{material_id: cable, qty: 100, price: 4700}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-09', object_id, items}, deps);
  });
  await signIn(page, standIn);
  // Signing in sends what was entered before it. Waiting for two object_works records, one work in
  // each of two objects, lets the caller invite a crew to objects the server already knows.
  const pushed = () => standIn.spaces().flatMap(space => standIn.spaceRecords(space.id));
  await expect
    .poll(() => pushed().filter(record => record.entity === 'object_works'))
    .toHaveLength(2);
}

export async function openWorker(page: Page, standIn: ControlledStandIn, phone = WORKER) {
  await openTabs(page);
  await signIn(page, standIn, phone);
}

/** From wherever the app stands; the hub then loads its crews afresh. */
export async function openHub(page: Page): Promise<void> {
  // Goes back within the running app, with no reload, so what the app holds in memory stays.
  await page.evaluate(() => app.router.dismissTo('/'));
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('button', {name: /Совместный доступ/}).click();
  await expect(button(page, 'Обновить')).toBeVisible();
}

/**
 * The row's text goes on after the name, for example with 'ждут: 2', so just its beginning is
 * matched. The name enters the pattern as it is and must hold no characters special to a regular
 * expression.
 */
export function crewRow(owner: Page, name = CREW) {
  return owner.getByRole('button', {name: new RegExp(`^${name}`)}).filter({visible: true});
}

export async function openCrew(owner: Page, name = CREW): Promise<void> {
  await openHub(owner);
  await crewRow(owner, name).click();
}

/** Gives the code, and leaves the owner on the invite's card. */
export async function inviteCrew(owner: Page, name = CREW, objects = ['Дом']): Promise<string> {
  // Creating the crew copies the invite's text, so access to the clipboard is granted beforehand;
  // the dialog 'Текст скопирован' is awaited below.
  await owner.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await openHub(owner);
  await button(owner, '+ Создать бригаду').click();
  await owner.getByLabel('Как назвать бригаду').fill(name);
  for (const object of objects) await owner.getByRole('switch', {name: object}).click();
  await button(owner, 'Создать и отправить код').click();
  await answer(owner, 'Текст скопирован');
  return shown(owner, CODE).innerText();
}

/** A signed-in worker opens the invite's link and joins, which leads him to the crew's object. */
export async function joinByLink(worker: Page, code: string): Promise<void> {
  await worker.goto(`/j/${code}`);
  await expectReady(worker);
  await button(worker, 'Присоединиться').click();
  // Accepts both the list, /objects, and a single object, /object/ with an id.
  await expect(worker).toHaveURL(/\/object(s$|\/)/);
}

/** The same share of the owner's price for all works of a crew that has joined. */
export async function giveShare(owner: Page, percent: number, name = CREW): Promise<void> {
  await openCrew(owner, name);
  await button(owner, 'Расценки бригады').click();
  await owner.getByLabel('Свой %').fill(String(percent));
  await button(owner, 'Всем свой %').click();
  // The label carries the number of changed prices, so it is matched by pattern. The wait that
  // follows keeps the caller from going on before the prices are saved.
  await owner.getByRole('button', {name: /^Сохранить \(изменено: \d+\)$/}).click();
  await expect(shown(owner, /^Сохранено: \d+$/)).toBeVisible();
}

/** The worker has joined the crew, which works on the house for 60 % of its prices. */
export async function openCrewAtWork(
  owner: Page,
  worker: Page,
  standIn: ControlledStandIn,
  objects?: string[],
): Promise<void> {
  await Promise.all([openOwner(owner, standIn), openWorker(worker, standIn)]);
  // The code must exist before the worker can use it, and the crew must have joined before it gets
  // its share. Left out, objects falls back to the house alone. With 60 % of 90 ₽ a metre brings
  // the crew 54 ₽.
  await joinByLink(worker, await inviteCrew(owner, CREW, objects));
  await giveShare(owner, 60);
}

export const volume = (page: Page) => page.getByRole('textbox', {name: /^Объём, м/});
export const output = (page: Page, metres: number) => shown(page, `Штроба: ${metres} м`);

/**
 * Reads the server once, not the phone's tables, so a record just entered may not be there yet;
 * callers poll it or retry.
 */
export async function waitingOf(worker: Page) {
  const requests = await worker.evaluate(() => app.keloClient().team.myRequests());
  return requests.filter(request => request.status === 'pending');
}

/** A new start runs a pass at once. */
export async function openHouse(page: Page): Promise<void> {
  await page.goto('/objects');
  await shown(page, 'Дом', {exact: true}).click();
}

/** A crew's first record, entered on its phone. */
export async function typeWork(worker: Page, metres: number): Promise<void> {
  await openHouse(worker);
  await button(worker, 'Выработка вручную').first().click();
  await volume(worker).fill(String(metres));
  await button(worker, 'Провести выработку').click();
  // Expects exactly one waiting request, so it suits a crew with nothing else waiting.
  await expect.poll(() => waitingOf(worker)).toHaveLength(1);
}

export async function addPhoto(worker: Page): Promise<void> {
  // The wait for the file chooser starts before the click and is awaited after it; begun later, it
  // could miss the event. A screenshot of the page serves as a real PNG.
  const chosen = worker.waitForEvent('filechooser');
  await button(worker, 'Из галереи').click();
  const photo = {name: 'стена.png', mimeType: 'image/png', buffer: await worker.screenshot()};
  await (await chosen).setFiles(photo);
  await expect(button(worker, 'Открыть фото')).toBeVisible();
}

/**
 * The worker must be on the report's screen. Without a network pass 'ждёт связи' as the status,
 * since the report is then kept but not delivered.
 */
export async function sendReport(
  worker: Page,
  total: RegExp,
  status = 'отправлен заказчику',
): Promise<void> {
  await button(worker, 'Отправить заказчику').click();
  await answer(worker, total, 'Отправить');
  await expect(shown(worker, `Статус: ${status}`)).toBeVisible();
}

export async function acceptReport(owner: Page, total: RegExp): Promise<void> {
  // Changing the tab and returning brings in reports that arrived after the list was opened. The
  // last check wants an empty list, so the accepted report must be the only one waiting.
  await button(owner, 'Приняты').click();
  await button(owner, 'Ждут').click();
  await button(owner, 'Принять').click();
  await answer(owner, total, 'Принять');
  await expect(shown(owner, 'Отчётов, которые ждут приёмки, нет.')).toBeVisible();
}
