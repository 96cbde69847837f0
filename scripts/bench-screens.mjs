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
    printTimes('home with its figures', await homeShownAfter(page, url), 1000);

    // The other tabs are prepared meanwhile.
    await page.waitForTimeout(5000);
    const changes = {};
    for (let round = 0; round < ROUNDS; round++) {
      for (const [tab, text] of Object.entries(TABS)) {
        (changes[tab] ??= []).push(await page.evaluate(timeUntilShown, [tab, text]));
        await page.waitForTimeout(700);
      }
    }
    for (const [tab, times] of Object.entries(changes))
      printTimes(`change to «${tab}»`, times, 100);

    await signIn(page, url);
    printTimes('home, signed in', await homeShownAfter(page, url), 1000);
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
  return times;
}

/** Runs in the page: from the press on a tab, or the step to a route, to the frame that shows the text. */
export async function timeUntilShown([target, text]) {
  const frame = () => new Promise(resolve => requestAnimationFrame(resolve));
  const isShown = () =>
    [...document.querySelectorAll('#root div')].some(
      element => element.firstChild?.nodeValue === text && element.checkVisibility(),
    );
  const start = performance.now();
  if (target.startsWith('/')) globalThis.app.router.push(target);
  else document.querySelector(`[role=tab][aria-label="${target}"]`).click();
  do await frame();
  while (!isShown());
  return performance.now() - start;
}

/** The median, and what the times lie between: on a busy machine the quickest tells most. */
export function printTimes(name, times, aim) {
  const sorted = times.map(Math.round).sort((a, b) => a - b);
  const median = sorted[Math.floor(sorted.length / 2)];
  console.log(`${name}: ${median} ms, ${sorted[0]} to ${sorted.at(-1)} (aim: ${aim})`);
}
