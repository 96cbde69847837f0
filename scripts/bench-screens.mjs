/** How fast the screens are in Chromium over large books; part of `npm run bench`. */
import {withBooksInChromium} from './bench-books.mjs';

const ROUNDS = 5;
/** Each tab with a text that stands on it. */
const TABS = {
  Объекты: 'Выручка',
  Работы: 'Выработка за месяц',
  Склад: 'На складе',
  Главная: 'выручка',
};

/** `connection` holds the books, `now` is the moment at which they end. */
export function measureScreens(connection, now) {
  return withBooksInChromium(connection, async ({page, url, signIn}) => {
    await page.clock.setFixedTime(now);
    console.log(`home with its figures: ${await homeShownAfter(page, url)} ms (aim: 1000)`);

    // The other tabs are prepared meanwhile.
    await page.waitForTimeout(5000);
    const changes = {};
    for (let round = 0; round < ROUNDS; round++) {
      for (const [tab, text] of Object.entries(TABS)) {
        (changes[tab] ??= []).push(await page.evaluate(changeTab, [tab, text]));
        await page.waitForTimeout(700);
      }
    }
    for (const [tab, times] of Object.entries(changes)) {
      console.log(
        `change to «${tab}»: ${median(times)} ms, at most ${Math.max(...times)} (aim: 100)`,
      );
    }

    await signIn(page, url);
    console.log(`home, signed in: ${await homeShownAfter(page, url)} ms (aim: 1000)`);
  });
}

async function homeShownAfter(page, url) {
  const times = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await page.goto(url, {waitUntil: 'commit'});
    // Asked at every frame: a locator looks again only after pauses of up to half a second.
    await page.waitForFunction(
      text => document.querySelector('#root')?.textContent.includes(text),
      TABS.Главная,
    );
    times.push(performance.now() - start);
  }
  return median(times);
}

/** Runs in the page: from the press to the frame that shows the tab with the text. */
async function changeTab([name, text]) {
  const frame = () => new Promise(resolve => requestAnimationFrame(resolve));
  const isShown = () =>
    [...document.querySelectorAll('#root div')].some(
      element => element.firstChild?.nodeValue === text && element.checkVisibility(),
    );
  const start = performance.now();
  document.querySelector(`[role=tab][aria-label="${name}"]`).click();
  do await frame();
  while (!isShown());
  return Math.round(performance.now() - start);
}

export function median(times) {
  return Math.round(times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]);
}
