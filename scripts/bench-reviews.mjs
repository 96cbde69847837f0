/** How fast long recognised lists are in Chromium over large books; part of `npm run bench`. */
import {withBooksInChromium} from './bench-books.mjs';
import {printTimes, timeUntilShown} from './bench-screens.mjs';

const ROUNDS = 5;
const KEYS = '1234567';

/** `connection` holds the books. */
export function measureReviews(connection) {
  return withBooksInChromium(connection, async ({page, url}) => {
    const jobId = await page.evaluate(storeReceipt, 60);
    await page.goto(url);
    await page.getByRole('tab', {name: 'Главная'}).waitFor();
    // The other tabs are prepared meanwhile.
    await page.waitForTimeout(5000);

    // A route and a text, as timeUntilShown takes them. The text must equal a whole text node, so
    // 'Товар № 10' doesn't pass for 'Товар № 1'.
    const receipt = [`/confirm/receipt/${jobId}`, 'Товар № 1'];
    printTimes('a receipt of 60 lines opens', await opening(page, receipt), 500);
    // The rounds of `opening` end with a step back, so the receipt is opened once more for typing
    // and left again afterwards.
    await page.evaluate(timeUntilShown, receipt);
    printTimes(
      'a key typed in it',
      await typing(page, page.getByLabel('Цена за ед., ₽').first()),
      50,
    );
    await goBack(page);

    const day = [`/confirm/voice/${await page.evaluate(storeDay, 10)}`, 'Итого выработка'];
    await page.evaluate(timeUntilShown, day);
    const volumes = await typing(page, page.getByLabel(/^Объём/).first());
    printTimes('a key typed in a dictated day', volumes, 33);
    await goBack(page);

    // The answer must be in place before the review is first opened, since the list comes from
    // this request and not from the database.
    await page.route('**/import/pending', route => route.fulfill({json: priceList(1000)}));
    const review = ['/price-import?pending=1', 'Монтаж узла № 1'];
    printTimes('a review of 1000 prices opens', await opening(page, review), 1000);
  });
}

/**
 * Each round steps back to the screen it began on, so every push starts from the same place and
 * the history doesn't grow.
 */
async function opening(page, screen) {
  const times = [];
  for (let round = 0; round < ROUNDS; round++) {
    times.push(await page.evaluate(timeUntilShown, screen));
    await goBack(page);
  }
  return times;
}

/**
 * Both pauses fall outside the measured times, which keeps the change of screens from running into
 * the next measurement.
 */
async function goBack(page) {
  await page.waitForTimeout(700);
  await page.evaluate(() => globalThis.app.router.back());
  await page.waitForTimeout(700);
}

/**
 * The field is emptied before the listener is set, and at the end it must hold exactly KEYS. A
 * field that drops or reformats a key, or a time not yet noted, ends the benchmark with an error
 * instead of a median over fewer keys.
 */
async function typing(page, field) {
  await field.fill('');
  await field.evaluate(noteKeys);
  await field.pressSequentially(KEYS, {delay: 200});
  const times = await page.evaluate(() => globalThis.keyTimes);
  const typed = await field.inputValue();
  if (times.length !== KEYS.length || typed !== KEYS) {
    throw new Error(`${times.length} of ${KEYS.length} keys timed, the field holds «${typed}»`);
  }
  return times;
}

/** What the server holds for the phone after an upload from a computer. */
function priceList(count) {
  // Numbers begin at 1, so the first work bears the name that the review is waited for by; of 1000
  // works the last costs 100000.
  const works = Array.from({length: count}, (_, index) => ({
    name: `Монтаж узла № ${index + 1}`,
    work_match: null,
    unit: 'шт',
    price: (index + 1) * 100,
    confidence: 0.9,
  }));
  const result = {works, materials: [], norms: [], warnings: []};
  return {results: [{id: 1, created_at: new Date().toISOString(), result}]};
}

/** Runs in the page: a recognised receipt, every second line of which names a known material. */
function storeReceipt(count) {
  const {appDb, expoDb, ledger, seedDeps} = globalThis.app;
  const known = expoDb.getAllSync('SELECT id FROM materials WHERE deleted_at IS NULL');
  // Odd indexes take a material: of 60 lines, 30 are matched, the last to known[59]. The books
  // must therefore hold at least 60 materials that aren't deleted, or reading `id` throws.
  const items = Array.from({length: count}, (_, index) => ({
    name: `Товар № ${index + 1}`,
    material_match: index % 2 ? known[index].id : null,
    qty: 10,
    unit: 'шт',
    price: 200,
    amount: 2000,
    confidence: 0.9,
  }));
  const result = {supplier: 'База', doc_date: null, total: null, items, warnings: []};
  const context = {kind: 'receipt', object_id: null, ctx: {materials: []}};
  // The job enters the queue through the ledger, as the app's own do, and is then marked done with
  // a ready result, so the screen has something to confirm without any recognition.
  const id = ledger.enqueueJob(appDb, {payload_uri: null, context}, seedDeps);
  expoDb.getAllSync(`UPDATE llm_jobs SET status = 'done', result_json = ? WHERE id = ?`, [
    JSON.stringify(result),
    id,
  ]);
  return id;
}

/** Runs in the page: a dictated day of known works, on the object with the longest price list. */
function storeDay(count) {
  const {appDb, expoDb, ledger, seedDeps} = globalThis.app;
  // The destructuring needs at least one row, so books without a priced work on an object fail
  // here.
  const [{id: object_id}] = expoDb.getAllSync(
    `SELECT object_id AS id FROM object_works WHERE deleted_at IS NULL
     GROUP BY object_id ORDER BY count(*) DESC LIMIT 1`,
  );
  // A price list shorter than `count` gives a shorter day.
  const lines = ledger.listObjectPrice(appDb, object_id).slice(0, count);
  const items = lines.map(({object_work_id, name, unit}) => ({
    work_name: name,
    work_match: object_work_id,
    qty: 10,
    unit,
    price: 0,
    amount: 0,
    confidence: 0.9,
    spoken_price: null,
  }));
  const result = {transcript: 'день', items, writeoffs: [], buys: [], warnings: []};
  const context = {kind: 'voice_output', object_id, ctx: {}};
  const id = ledger.enqueueJob(appDb, {payload_uri: null, context}, seedDeps);
  expoDb.getAllSync(`UPDATE llm_jobs SET status = 'done', result_json = ? WHERE id = ?`, [
    JSON.stringify(result),
    id,
  ]);
  return id;
}

/** Runs in the page: from each key to the end of the frame that follows it. */
function noteKeys(field) {
  // A fresh list for each field, so the keys of the one before aren't counted again.
  globalThis.keyTimes = [];
  // A frame callback runs before the browser paints, and the timer set in it fires after that, so
  // the work of drawing is included. The event's timeStamp and performance.now() share one clock:
  // a key at 1000 ms whose timer fires at 1024 ms counts as 24 ms.
  field.addEventListener('keydown', ({timeStamp}) =>
    requestAnimationFrame(() =>
      setTimeout(() => globalThis.keyTimes.push(performance.now() - timeStamp)),
    ),
  );
}
