/** A copy and its restore in Chromium, over large books with photos; part of `npm run bench`. */
import {readdir, readFile, writeFile} from 'node:fs/promises';
import path from 'node:path';
import {withBooksInChromium} from './bench-books.mjs';

const PHOTO_BYTES = 300_000;
const SAMPLE_MS = 1000;

/** Each runs in the page, after the one before it. */
const STEPS = {
  copy: async () => {
    globalThis.archive = await globalThis.app.backups.buildBackupZip('bench.zip');
  },
  open: async () => {
    globalThis.picked = await globalThis.app.backups.openBackupZip(globalThis.archive);
  },
  restore: async () => {
    await globalThis.app.backups.restoreBackup(globalThis.picked);
  },
  // These two give the milliseconds that went into the transfer alone.
  'copy and send': async () => {
    const {cloud} = globalThis.app;
    globalThis.recoveryKey = cloud.enableCloud();
    // The screens read the new settings meanwhile.
    await new Promise(resolve => setTimeout(resolve, 1000));
    performance.clearResourceTimings();
    await cloud.runCloudBackup(true);
    const requests = performance.getEntriesByType('resource');
    return performance.now() - requests.find(({name}) => name.endsWith('/backups/start')).startTime;
  },
  'fetch and open': async () => {
    const {backups, cloud} = globalThis.app;
    const start = performance.now();
    let end;
    const noteChunk = () => (end = performance.now());
    const {picked} = await cloud.downloadCloudBackup(globalThis.recoveryKey, noteChunk);
    await backups.discardPicked(picked);
    await cloud.disableCloud();
    return end - start;
  },
};

export function measureBackup(connection) {
  return withBooksInChromium(connection, async ({page, url, folder}) => {
    const workerPeak = await watchWorkerMemory(page, folder);
    for (const photos of [50, 500]) {
      await page.evaluate(keepPhotos, [photos, PHOTO_BYTES]);
      await page.goto(url);
      await page.getByRole('tab', {name: 'Главная'}).waitFor();
      // With it, every chunk that is sent would pass through this process.
      await page.unrouteAll();
      // The other tabs are prepared meanwhile.
      await page.waitForTimeout(5000);
      console.log(`with ${photos} photos:`);
      if (photos === 500) await printTimes(page);
      await printMemory(page, workerPeak);
    }
    console.log(
      'aims: the copy, and open with restore, 30 s each; 50 MB; 100 ms but for the restore itself',
    );
  });
}

const seconds = ms => `${(ms / 1000).toFixed(1)} s`;

async function printTimes(page) {
  for (const [name, step] of Object.entries(STEPS)) {
    await page.evaluate(watchPauses);
    const start = performance.now();
    const transfer = await page.evaluate(step);
    const time = seconds(performance.now() - start);
    const part = transfer ? ` (the transfer ${seconds(transfer)})` : '';
    const pause = await page.evaluate(() => globalThis.longestPause());
    console.log(`  ${name}: ${time}${part}, longest pause ${pause} ms`);
  }
}

/** In a run of its own: only a collection tells what is held from garbage, and it takes time. */
async function printMemory(page, workerPeak) {
  const session = await page.context().newCDPSession(page);
  const held = async () => {
    await session.send('HeapProfiler.collectGarbage');
    const {usedSize, backingStorageSize} = await session.send('Runtime.getHeapUsage');
    return usedSize + backingStorageSize;
  };
  const atRest = await held();
  for (const [name, step] of Object.entries(STEPS)) {
    let isRunning = true;
    let peak = atRest;
    const running = page.evaluate(step).finally(() => (isRunning = false));
    while (isRunning) {
      await Promise.race([running, page.waitForTimeout(SAMPLE_MS)]);
      peak = Math.max(peak, await held());
    }
    const [more, worker] = [peak - atRest, workerPeak()].map(bytes => Math.round(bytes / 1e6));
    console.log(
      `  ${name}: the page holds ${more} MB more than at rest; worker's peak ${worker} MB`,
    );
  }
}

/** The worker sleeps and can't be asked, so it tells whenever its memory, which never shrinks, grows. */
async function watchWorkerMemory(page, folder) {
  const scripts = path.join(folder, '_expo/static/js/web');
  const name = (await readdir(scripts)).find(file => file.startsWith('worker-'));
  const worker = path.join(scripts, name);
  await writeFile(worker, `(${tellGrowth})();\n${await readFile(worker, 'utf8')}`);
  // Switches the browser's cache off, which holds the worker as it was.
  await page.route('**/worker-*.js', route => route.continue());
  let peak = 0;
  page.on('console', message => {
    const bytes = /^memory (\d+)$/.exec(message.text())?.[1];
    if (bytes) peak = Number(bytes);
  });
  return () => peak;
}

/** Runs in the worker. */
function tellGrowth() {
  const {grow} = WebAssembly.Memory.prototype;
  WebAssembly.Memory.prototype.grow = function (pages) {
    const before = grow.call(this, pages);
    console.log(`memory ${this.buffer.byteLength}`);
    return before;
  };
}

/** Runs in the page: so many outputs have a photo afterwards, and no other row names a file. */
async function keepPhotos([count, size]) {
  const {expoDb, files, seedDeps} = globalThis.app;
  expoDb.execSync(`DELETE FROM output_photos; DELETE FROM purchase_photos;
    UPDATE purchases SET photo_uri = NULL WHERE photo_uri IS NOT NULL`);
  const bytes = new Uint8Array(size);
  for (const {id} of expoDb.getAllSync('SELECT id FROM outputs LIMIT ?', [count])) {
    for (let at = 0; at < size; at += 65_536)
      crypto.getRandomValues(bytes.subarray(at, at + 65_536));
    const uri = files.fileIn(files.documents, 'photos', `${id}.jpg`);
    await files.writeBytes(uri, bytes);
    expoDb.getAllSync(
      `INSERT INTO output_photos (id, created_at, updated_at, output_id, uri) VALUES (?, '', '', ?, ?)`,
      [seedDeps.newId(), id, uri],
    );
  }
}

/** Runs in the page. */
function watchPauses() {
  let last = performance.now();
  let longest = 0;
  const note = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const timer = setInterval(note, 5);
  globalThis.longestPause = () => {
    clearInterval(timer);
    note();
    return Math.round(longest);
  };
}
